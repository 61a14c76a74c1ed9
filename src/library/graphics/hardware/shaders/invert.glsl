void main() {
    vec4 pixel = texelAt(pixelPlace());
    result = vec4(255.0 - pixel.rgb, pixel.a) / 255.0;
}
