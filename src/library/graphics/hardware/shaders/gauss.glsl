// One direction of the blur in a picture whose last pixel is `last`. 65536 is a weight of 1; those behind the last one
// are 0.
layout(std140) uniform Constants1 {
    FILTER;
    vec2 way, last;
    vec4 weights[4];
};
ivec4 at(ivec2 p) { return texelAt(clamp(p, ivec2(0), ivec2(last))); }

void main() {
    ivec2 center = pixelPlace(), along = ivec2(way);
    ivec4 sum = ivec4(0);
    for (int i = 1; i < 16; ++i) {
        int weight = int(weights[i / 4][i % 4]);
        if (weight == 0) break;
        ivec2 near = along * (2 * i - 1), far = along * (2 * i);
        sum += weight * (at(center - near) + at(center - far) + at(center + near) + at(center + far));
    }
    result = vec4((at(center) * int(weights[0][0]) + (sum >> 1)) >> 16) / 255.0;
}
