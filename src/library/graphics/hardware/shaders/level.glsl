// texture1: what each value becomes.
float change(float channel) { return pixel1(vec2(channel, 0.0)).r; }

void main() {
    vec4 pixel = texelAt(pixelPlace());
    result = vec4(change(pixel.r), change(pixel.g), change(pixel.b), pixel.a / 255.0);
}
