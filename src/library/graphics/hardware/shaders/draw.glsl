// Pictures and flat shapes. OPAQUE: the picture's alpha doesn't count; INVERTED, MULTIPLIED: what the blend mode asks
// for; RULE: the rule image decides how much is seen; MASKED: nothing where the mask isn't 0.
void main() {
#ifdef MASKED
    if (texelFetch(texture2, ivec2(gl_FragCoord.xy), 0).r > 0.0) discard;
#endif
    vec4 pixel = texture(texture0, place);
#ifdef OPAQUE
    pixel.a = 1.0;
#endif
#ifdef RULE
    float rule = dot(texture(texture1, place * value[0].xy + value[0].zw), value[1]);
    pixel.a *= clamp(clamp(rule + value[2].y, 0.0, 1.0) * value[2].x, 0.0, 1.0);
#endif
#ifdef INVERTED
    pixel.rgb = 1.0 - pixel.rgb;
#endif
    pixel *= color;
#ifdef MULTIPLIED
    if (pixel.a == 0.0) discard;
    pixel.rgb = mix(vec3(1.0), pixel.rgb, pixel.a);
#endif
    result = pixel;
}
