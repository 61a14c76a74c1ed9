// Averages blocks of 2 x 2 pixels, or 4 x 4 with FOUR, or 8 x 8 with EIGHT.
#if defined(EIGHT)
#define SIDE 8
#elif defined(FOUR)
#define SIDE 4
#else
#define SIDE 2
#endif

void main() {
    vec2 corner = pixelPosition() * float(SIDE);
    vec4 sum = vec4(0.0);
    for (int y = 0; y < SIDE; ++y)
        for (int x = 0; x < SIDE; ++x) sum += texelAt(corner + vec2(x, y));
    result = floor(sum / float(SIDE * SIDE)) / 255.0;
}
