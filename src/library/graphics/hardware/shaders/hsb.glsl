// Adjusts hue, saturation and brightness. Hues range from 0 to 1535, with red, yellow, green, cyan, blue and magenta
// 256 apart. STRETCHED selects the brightness scale filter instead, which preserves the hue.
#define hueWeight constants1[1].x  // weight of the original hue: 0 or 1
#define addedHue constants1[1].y
#define saturationScale constants1[1].z  // in units of 1/256
#define moreBrightness constants1[1].w   // -256 makes everything black, 256 white
#define lowest constants1[1].x           // with STRETCHED: the brightness that becomes black
#define stretch constants1[1].y          // with STRETCHED: the scale factor, in units of 1/4096
float high(vec3 p) { return max(max(p.r, p.g), p.b); }
float low(vec3 p) { return min(min(p.r, p.g), p.b); }
vec3 distances(vec3 p) { return quotient((high(p) - p) * 256.0, max(high(p) - low(p), 1.0)); }

float hueOf(vec3 p) {
    vec3 below = distances(p);
    float hue = p.r == high(p)   ? below.b - below.g
                : p.g == high(p) ? 512.0 + below.r - below.b
                                 : 1024.0 + below.g - below.r;
    return hue < 0.0 ? hue + 1536.0 : hue;
}
vec3 colorOf(float hue) {
    return clamp(vec3(max(511.0 - hue, hue - 1024.0), min(hue, 1023.0 - hue), min(hue - 512.0, 1535.0 - hue)), 0.0,
                 255.0);
}

void main() {
    vec4 pixel = toStraight(texelAt(pixelPosition()));
    vec3 p = pixel.rgb;
#ifndef STRETCHED
    p = floor(p * (256.0 + min(moreBrightness, 0.0)) / 256.0);
    p += floor((255.0 - p) * max(moreBrightness, 0.0) / 256.0);
#endif
    float sum = high(p) + low(p), light = floor(sum / 2.0);
    float saturation = quotient((high(p) - low(p)) * 256.0, max(light <= 128.0 ? sum : 512.0 - sum, 1.0));
#ifdef STRETCHED
    vec3 below = distances(p);
    vec3 c = vec3(255.0, clamp(below.b - below.g, 0.0, 255.0), clamp(below.g - below.b, 0.0, 255.0));
    if (p.r < high(p)) {
        c = vec3(clamp(below.b - below.r, 0.0, 255.0), 255.0, clamp(below.r - below.b, 0.0, 255.0));
        if (p.g < high(p))
            c = vec3(clamp(below.g - below.r, 0.0, 255.0), clamp(below.r - below.g, 0.0, 255.0), 255.0);
    }
    light = clamp(floor((light - lowest) * stretch / 4096.0), 0.0, 255.0);
#else
    float hue = addedHue + hueWeight * hueOf(p);
    hue += hue < 0.0 ? 1536.0 : hue >= 1536.0 ? -1536.0 : 0.0;
    vec3 c = colorOf(hue);
    saturation = min(256.0, floor(saturationScale * saturation / 256.0));
#endif
    c += floor((128.0 - c) * (256.0 - saturation) / 256.0);
    c = light <= 128.0 ? floor(2.0 * light * c / 256.0) : c + floor((255.0 - c) * (light - 128.0) * 2.0 / 256.0);
    result = fromStraight(vec4(c, pixel.a)) / 255.0;
}
