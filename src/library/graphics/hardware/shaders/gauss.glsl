// One direction of the blur, value[1].xy, in a picture whose last pixel is value[1].zw. value[2] to [5]: the weights,
// 65536 is 1; those behind the last one are 0.
ivec4 at(ivec2 pixel) { return texelAt(clamp(pixel, ivec2(0), ivec2(value[1].zw))); }

void main() {
    ivec2 pixel = pixelPlace(), way = ivec2(value[1].xy);
    ivec4 sum = ivec4(0);
    for (int i = 1; i < 16; ++i) {
        int weight = int(value[2 + i / 4][i % 4]);
        if (weight == 0) break;
        ivec2 near = way * (2 * i - 1), far = way * (2 * i);
        sum += weight * (at(pixel - near) + at(pixel - far) + at(pixel + near) + at(pixel + far));
    }
    result = vec4((at(pixel) * int(value[2][0]) + (sum >> 1)) >> 16) / 255.0;
}
