// One direction of a Gaussian blur. `last` is the position of the image's last pixel. There are 4 weights, or 8 with
// EIGHT, or 16 with SIXTEEN. A weight of 65536 means 1.
#define direction constants1[1].xy
#define last constants1[1].zw
#define weights(i) constants1[2 + (i)]
vec4 at(vec2 p) { return texelAt(clamp(p, vec2(0.0), last)); }

// Returns the weighted sum of the pixels at distances `near` and `near` + 1 on both sides.
vec4 pairs(vec2 p, float near, float weight) {
    vec2 a = direction * near, b = a + direction;
    return weight * (at(p - a) + at(p - b) + at(p + a) + at(p + b));
}
vec4 pairs(vec2 p, float near, vec4 four) {
    return pairs(p, near, four.x) + pairs(p, near + 2.0, four.y) + pairs(p, near + 4.0, four.z) +
           pairs(p, near + 6.0, four.w);
}

void main() {
    vec2 p = pixelPosition();
    vec4 first = weights(0), sum = pairs(p, 1.0, first.y) + pairs(p, 3.0, first.z) + pairs(p, 5.0, first.w);
#if defined(EIGHT) || defined(SIXTEEN)
    sum += pairs(p, 7.0, weights(1));
#endif
#ifdef SIXTEEN
    sum += pairs(p, 15.0, weights(2)) + pairs(p, 23.0, weights(3));
#endif
    result = floor((at(p) * first.x + floor(sum / 2.0)) / 65536.0) / 255.0;
}
