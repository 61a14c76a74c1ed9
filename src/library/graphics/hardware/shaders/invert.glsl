void main() {
    vec4 pixel = taken(texelAt(pixelPosition()));
    result = given(vec4(255.0 - pixel.rgb, pixel.a)) / 255.0;
}
