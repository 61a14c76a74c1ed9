// Applies a lookup table. Each channel of texture1 maps the values of that channel.
float look(float value, vec4 channel) { return dot(whole(pixel1(vec2(value, 0.0))), channel); }

void main() {
    vec4 p = clamp(taken(texelAt(pixelPosition())), 0.0, 255.0);
    result = given(vec4(look(p.r, vec4(1, 0, 0, 0)), look(p.g, vec4(0, 1, 0, 0)), look(p.b, vec4(0, 0, 1, 0)),
                        look(p.a, vec4(0, 0, 0, 1)))) /
             255.0;
}
