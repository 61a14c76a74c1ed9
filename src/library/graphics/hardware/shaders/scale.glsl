// One scaling pass, horizontal by default or vertical with DOWN. Each output pixel is a weighted sum of consecutive
// source pixels, whose number is selected by TAPS4, 8, 16, 32, 64 or 128. The first row of texture1 holds the index of
// the first source pixel, and the other rows hold four weights per texel. Between the two passes, alpha is
// premultiplied so that transparent pixels don't bleed into edges. With FLOATS, colours may be brighter than white.
#if defined(TAPS128)
#define TAPS 128
#elif defined(TAPS64)
#define TAPS 64
#elif defined(TAPS32)
#define TAPS 32
#elif defined(TAPS16)
#define TAPS 16
#elif defined(TAPS8)
#define TAPS 8
#else
#define TAPS 4
#endif
#ifdef DOWN
vec4 at(vec2 p, float along) { return pixel0(vec2(p.x, along) + source); }
#else
vec4 at(vec2 p, float along) {
    vec4 pixel = pixel0(vec2(along, p.y) + source);
#ifndef PREMULTIPLIED
    pixel.rgb *= pixel.a;
#endif
    return pixel;
}
#endif

void main() {
    vec2 p = pixelPosition();
#ifdef DOWN
    float outputPixel = p.y;
#else
    float outputPixel = p.x;
#endif
    float first = pixel1(vec2(outputPixel, 0.0)).x;
    vec4 sum = vec4(0.0);
    for (int i = 0; i < TAPS; i += 4) {
        vec4 weights = pixel1(vec2(outputPixel, float(i / 4 + 1)));
        float next = first + float(i);
        sum += weights.x * at(p, next) + weights.y * at(p, next + 1.0) + weights.z * at(p, next + 2.0) +
               weights.w * at(p, next + 3.0);
    }
#ifdef DOWN
    // Near an edge both the colour and alpha sums can overshoot, so divide by alpha before clamping.
    sum.rgb = max(sum.rgb / max(sum.a, 1.0 / 65536.0), 0.0);
    sum.a = clamp(sum.a, 0.0, 1.0);
#ifndef FLOATS
    sum.rgb = min(sum.rgb, 1.0);
#endif
#ifdef PREMULTIPLIED
    sum.rgb *= sum.a;
#endif
#endif
    result = sum;
}
