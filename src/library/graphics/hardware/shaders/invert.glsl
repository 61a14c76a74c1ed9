layout(std140) uniform Constants1 { FILTER; };

void main() {
    ivec4 pixel = texelAt(pixelPlace());
    result = vec4(255 - pixel.rgb, pixel.a) / 255.0;
}
