// One direction of a scale, along the rows or DOWN: each pixel is a sum of TAPS4, 8, 16, 32, 64 or 128 pixels that follow
// each other. texture1 tells in its first row which is the first one, in the others their weights, four in a pixel. Between
// the directions the colours stand multiplied by their alpha, so that what can't be seen doesn't bleed into the rim. With
// FLOATS colours may be brighter than white.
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
vec4 at(vec2 p, float place) { return pixel0(vec2(p.x, place) + source); }
#else
vec4 at(vec2 p, float place) {
    vec4 pixel = pixel0(vec2(place, p.y) + source);
#ifndef MULTIPLIED
    pixel.rgb *= pixel.a;
#endif
    return pixel;
}
#endif

void main() {
    vec2 p = pixelPlace();
#ifdef DOWN
    float own = p.y;
#else
    float own = p.x;
#endif
    float first = pixel1(vec2(own, 0.0)).x;
    vec4 sum = vec4(0.0);
    for (int i = 0; i < TAPS; i += 4) {
        vec4 weights = pixel1(vec2(own, float(i / 4 + 1)));
        float next = first + float(i);
        sum += weights.x * at(p, next) + weights.y * at(p, next + 1.0) + weights.z * at(p, next + 2.0) +
               weights.w * at(p, next + 3.0);
    }
#ifdef DOWN
    // Near an edge the sums go beyond the whole, colours and alpha alike: only their quotient is the colour.
    sum.rgb = max(sum.rgb / max(sum.a, 1.0 / 65536.0), 0.0);
    sum.a = clamp(sum.a, 0.0, 1.0);
#ifndef FLOATS
    sum.rgb = min(sum.rgb, 1.0);
#endif
#ifdef MULTIPLIED
    sum.rgb *= sum.a;
#endif
#endif
    result = sum;
}
