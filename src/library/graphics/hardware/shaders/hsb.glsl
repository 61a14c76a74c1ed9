// A hue runs from 0 to 1535: red, yellow, green, cyan, blue and magenta are 256 apart.
#define ownHue constants1[1].x  // how much of it stays: 0 or 1
#define addedHue constants1[1].y
#define moreSaturation constants1[1].z
#define moreBrightness constants1[1].w
float highest(vec3 p) { return max(max(p.r, p.g), p.b); }
float lowest(vec3 p) { return min(min(p.r, p.g), p.b); }

float hueOf(vec3 p) {
    float high = highest(p);
    vec3 below = quotient((high - p) * 256.0, max(high - lowest(p), 1.0));
    float hue = p.r == high ? below.b - below.g : p.g == high ? 512.0 + below.r - below.b : 1024.0 + below.g - below.r;
    return hue < 0.0 ? hue + 1536.0 : hue;
}

void main() {
    vec4 pixel = texelAt(pixelPlace());
    vec3 p = floor(pixel.rgb * (256.0 + min(moreBrightness, 0.0)) / 256.0);
    p += floor((255.0 - p) * max(moreBrightness, 0.0) / 256.0);

    float hue = addedHue + ownHue * hueOf(p);
    hue += hue < 0.0 ? 1536.0 : hue >= 1536.0 ? -1536.0 : 0.0;
    vec3 c = clamp(vec3(max(511.0 - hue, hue - 1024.0), min(hue, 1023.0 - hue), min(hue - 512.0, 1535.0 - hue)), 0.0,
                   255.0);

    float high = highest(p), low = lowest(p), sum = high + low, light = floor(sum / 2.0);
    float saturation = quotient((high - low) * 256.0, max(light <= 128.0 ? sum : 512.0 - sum, 1.0));
    c += floor((128.0 - c) * (256.0 - min(256.0, floor(moreSaturation * saturation / 256.0))) / 256.0);
    c = light <= 128.0 ? floor(2.0 * light * c / 256.0) : c + floor((255.0 - c) * (light - 128.0) * 2.0 / 256.0);
    result = vec4(c, pixel.a) / 255.0;
}
