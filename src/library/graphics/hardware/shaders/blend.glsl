// Blends texture1 over texture0. A macro selects the blend type. texture2 is the lookup table for SOFT_LIGHT.
#define secondOrigin constants1[1].xy
#define weight constants1[1].z  // 0 to 256

// BLEND computes one channel for a fully opaque upper pixel: a is from the lower image, b from the upper one.
float hardLight(float a, float b, float selector) {
    return selector < 128.0 ? floor(2.0 * a * b / 256.0)
                           : min(255.0, floor(2.0 * ((256.0 - b) * a + 256.0 * b) / 256.0) - 255.0);
}
#if defined(MULTIPLY)
#define BLEND(a, b) floor(a * b / 256.0)
#elif defined(DIFFERENCE)
#define BLEND(a, b) max(0.0, a - b)
#elif defined(ADD)
#define BLEND(a, b) min(255.0, a + b)
#elif defined(SCREEN)
#define BLEND(a, b) (255.0 - floor((255.0 - b) * (255.0 - a) / 256.0))
#elif defined(OVERLAY)
#define BLEND(a, b) hardLight(a, b, a)
#elif defined(HARD_LIGHT)
#define BLEND(a, b) hardLight(a, b, b)
#elif defined(DODGE)
#define BLEND(a, b) (b == 255.0 ? 255.0 : min(255.0, quotient(a * 256.0, max(255.0 - b, 1.0))))
#elif defined(BURN)
#define BLEND(a, b) max(0.0, 255.0 - quotient((255.0 - a) * 256.0, b + 1.0))
#elif defined(DARKEN)
#define BLEND(a, b) min(a, b)
#elif defined(LIGHTEN)
#define BLEND(a, b) max(a, b)
#elif defined(SOFT_LIGHT)
#define BLEND(a, b) floor(pixel2(vec2(b, a)).r * 255.0 + 0.5)
#elif defined(EXCLUSION)
#define BLEND(a, b) min(255.0, floor(2.0 * ((128.0 - b) * a + 128.0 * b) / 256.0))
#else
#define BLEND(a, b) b
#endif
float blend(float a, float b) { return BLEND(a, b); }

// Integer division for values too large for quotient(), which adds 0.5. Uses the remainder to correct any error.
vec3 largeQuotient(vec3 a, float b) {
    vec3 found = floor(a / b), rest = a - found * b;
    return found + step(b, rest) - step(0.5, -rest);
}

void main() {
    vec2 p = pixelPosition();
    vec4 a = toStraight(texelAt(p)), b = toStraight(toBytes(pixel1(p + secondOrigin)));
    float upperAlpha = floor(b.a * weight / 256.0), alphaSum = a.a * (256.0 - upperAlpha) + 256.0 * upperAlpha;
    float alpha = floor(alphaSum / 256.0);
#if defined(NORMAL_ALPHA)
    vec3 sum = a.rgb * a.a * (256.0 - upperAlpha) + b.rgb * upperAlpha * 256.0;
    vec4 pixel = vec4(largeQuotient(sum, max(alphaSum, 1.0)), alpha);
#elif defined(ADD_ALPHA)
    vec3 sum = b.rgb * upperAlpha + a.rgb * a.a;
    vec4 pixel = vec4(alpha > 0.0 ? min(quotient(sum, max(alpha, 1.0)), 255.0) : vec3(0.0), alpha);
#elif defined(MULTIPLY_ALPHA)
    float change = (floor(b.a * a.a / 256.0) - a.a) * weight * 255.0;
    vec4 pixel = vec4(a.rgb, floor((a.a * 65536.0 + change) / 65536.0));
#else
    vec3 target = vec3(blend(a.r, b.r), blend(a.g, b.g), blend(a.b, b.b));
    vec4 pixel = vec4(floor((a.rgb * 65536.0 + (target - a.rgb) * b.a * weight) / 65536.0), a.a);
#endif
    result = fromStraight(pixel) / 255.0;
}
