// texture1: what each value becomes.
layout(std140) uniform Constants1 { FILTER; };
float change(int channel) { return texelFetch(texture1, ivec2(channel, 0), 0).r; }

void main() {
    ivec4 pixel = texelAt(pixelPlace());
    result = vec4(change(pixel.r), change(pixel.g), change(pixel.b), float(pixel.a) / 255.0);
}
