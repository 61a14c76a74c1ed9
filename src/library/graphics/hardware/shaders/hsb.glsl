// A hue runs from 0 to 1535: red, yellow, green, cyan, blue and magenta are 256 apart.
layout(std140) uniform Constants1 {
    FILTER;
    float ownHue;  // how much of it stays: 0 or 1
    float addedHue, moreSaturation, moreBrightness;
};
int highest(ivec3 p) { return max(max(p.r, p.g), p.b); }
int lowest(ivec3 p) { return min(min(p.r, p.g), p.b); }

int hueOf(ivec3 p) {
    int high = highest(p);
    ivec3 below = (high - p) * 256 / max(high - lowest(p), 1);
    int hue = p.r == high ? below.b - below.g : p.g == high ? 512 + below.r - below.b : 1024 + below.g - below.r;
    return hue < 0 ? hue + 1536 : hue;
}

void main() {
    ivec4 pixel = texelAt(pixelPlace()), way = ivec4(ownHue, addedHue, moreSaturation, moreBrightness);
    ivec3 p = (pixel.rgb * (256 + min(way.w, 0))) >> 8;
    p += ((255 - p) * max(way.w, 0)) >> 8;

    int hue = way.y + way.x * hueOf(p);
    hue += hue < 0 ? 1536 : hue >= 1536 ? -1536 : 0;
    ivec3 c = clamp(ivec3(max(511 - hue, hue - 1024), min(hue, 1023 - hue), min(hue - 512, 1535 - hue)), 0, 255);

    int high = highest(p), low = lowest(p), sum = high + low, light = sum >> 1;
    int saturation = (high - low) * 256 / max(light <= 128 ? sum : 512 - sum, 1);
    c += ((128 - c) * (256 - min(256, (way.z * saturation) >> 8))) >> 8;
    c = light <= 128 ? (2 * light * c) >> 8 : c + (((255 - c) * (light - 128) * 2) >> 8);
    result = vec4(c, pixel.a) / 255.0;
}
