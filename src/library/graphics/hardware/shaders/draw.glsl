// Pictures and flat shapes. OPAQUE: the picture's alpha doesn't count; DARKENED: some have less than full brightness;
// RULE: the rule image decides how much is seen; MASKED: nothing where the mask isn't 0. The blend modes ask for one of
// these:
// MIXED   what is drawn over the target; the picture's inverse with INVERTED
// AMOUNT  what is added to the target; with EVEN, what is subtracted from it
// FACTOR  what the target is multiplied with
// FADED   the same as far as the opacity goes; the target then loses one step, since software rounds it down twice
//
// The numbers are the software renderer's, so that only the device's own rounding differs: colours are whole steps from
// 0 to 255, rounded down, and opacities below the whole count in 1/256.
#ifdef FADED
layout(location = 0, index = 1) out vec4 factorOfTarget;
#endif

void main() {
#ifdef MASKED
    if (texelFetch(texture2, ivec2(gl_FragCoord.xy) - ivec2(value[3].xy), 0).r > 0.0) discard;
#endif
    vec4 pixel = texture(texture0, place);
#ifdef OPAQUE
    pixel.a = 1.0;
#endif
#ifdef INVERTED
    pixel.rgb = 1.0 - pixel.rgb;
#endif
    pixel.rgb *= color.rgb;
#ifdef DARKENED
    pixel.rgb = floor(pixel.rgb * 255.0 + 0.002) / 255.0;
#endif

    float unit = value[5].w;  // makes 1/256 of 1/255
    float opacity = pixel.a < 1.0 ? pixel.a * unit : 1.0;
#ifdef RULE
    float rule = floor(dot(texture(texture1, place * value[0].xy + value[0].zw), value[1]) * 255.0 + 0.5);
    float seen = clamp(floor((rule * 256.0 + 0.5) / value[2].x) + value[2].y, 0.0, 255.0) / 255.0;
    opacity *= seen < 1.0 || opacity < 1.0 ? seen * unit : 1.0;
#endif
    float parameter = color.a;
#if defined(AMOUNT) || defined(INVERTED) || defined(FADED)
    if (opacity < 1.0) parameter = min(parameter, unit);  // 255 is the whole only for whole pixels
#endif
#ifdef AMOUNT
    if (opacity == 1.0) parameter = min(parameter / unit, 1.0);  // of which it takes 1/255
#endif
    opacity *= parameter;

#ifdef MIXED
    pixel.rgb = pixel.rgb * opacity - (opacity < 1.0 ? 0.5 / 255.0 : 0.0);
#endif
#ifdef AMOUNT
    vec3 amount = floor(floor(pixel.rgb * 255.0 + 0.5) * opacity + 0.0001);
#ifdef EVEN
    amount.rg -= mod(amount.rg, 2.0);  // the lowest bits of red and green are lost
#endif
    pixel.rgb = amount / 255.0;
#endif
#ifdef FADED
    if (opacity == 0.0) discard;
    factorOfTarget = vec4(mix(vec3(1.0), pixel.rgb * unit, opacity), opacity);
    pixel.rgb = vec3(1.0 / 255.0);
#endif
#ifdef FACTOR
    pixel.rgb *= unit;
#endif
    result = vec4(pixel.rgb, opacity);
}
