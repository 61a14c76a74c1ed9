// Applies a lookup table. Each channel of texture1 maps the values of that channel.
float lookUp(float value, vec4 channel) { return dot(toBytes(pixel1(vec2(value, 0.0))), channel); }

void main() {
    vec4 p = clamp(toStraight(texelAt(pixelPosition())), 0.0, 255.0);
    result = fromStraight(vec4(lookUp(p.r, vec4(1, 0, 0, 0)), lookUp(p.g, vec4(0, 1, 0, 0)),
                               lookUp(p.b, vec4(0, 0, 1, 0)), lookUp(p.a, vec4(0, 0, 0, 1)))) /
             255.0;
}
