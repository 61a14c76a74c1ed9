// Picks each channel from one of two images: channels 0 to 3 are from texture0, and 4 to 7 from texture1.
#define secondOrigin constants1[1].xy
#define from constants1[2]
float pick(float channel, vec4 a, vec4 b) {
    return dot(a, vec4(equal(vec4(channel), vec4(0, 1, 2, 3)))) + dot(b, vec4(equal(vec4(channel), vec4(4, 5, 6, 7))));
}

void main() {
    vec2 p = pixelPosition();
    vec4 a = texelAt(p), b = toBytes(pixel1(p + secondOrigin));
    result = vec4(pick(from.r, a, b), pick(from.g, a, b), pick(from.b, a, b), pick(from.a, a, b)) / 255.0;
}
