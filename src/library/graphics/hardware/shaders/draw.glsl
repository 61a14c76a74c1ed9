// Pictures and flat shapes. OPAQUE: the picture's alpha doesn't count; MASKED: nothing where the mask isn't 0; VARIED:
// some have less than full brightness, or are added to the target although the others are mixed; STANDING: what is
// wholly transparent hides nothing behind it; RUNNING: the colour runs from corner to corner; PLAIN: there is no picture,
// only the colour; ADJUSTED: a colour is added to each draw, and its alpha tested; COLOR_FIRST: the inverse is that of
// the coloured picture.
//
// Another picture takes part with WIPE: it decides how much is seen; CROSSFADE: it is seen in part; STENCIL: its alpha
// counts, too. With ON_SCREEN it lies on the target, else on the picture.
//
// The blend modes ask for one of these:
// MIXED   what is drawn over the target; the picture's inverse with INVERTED
// AMOUNT  what is added to the target; with EVEN, what is subtracted from it
// FACTOR  what the target is multiplied with
// FADED   the same as far as the opacity goes; the target then loses one step, since software rounds it down twice. Its
//         factor is a second colour with SECOND; else a second draw, with STEP, gives the step
// EXACT   a formula of the device alone. SKIPS: invisible pixels are left out; QUADRUPLE: four times as bright; STRONG:
//         the strength also counts for the colours, which stand multiplied by the alpha
//
// All others count as the software renderer, so that only the device's own rounding differs: colours are
// whole steps from 0 to 255, rounded down, and opacities below the whole count in 1/256.
#define secondScale constants1[0].xy  // from a place in texture0 to one in texture1
#define secondShift constants1[0].zw
#define secondChannel constants1[1]   // which of its channels counts
#define wipeEdge constants1[2].x      // how wide the soft edge is
#define wipeStart constants1[2].y     // how far the border is
#define secondRatio constants1[2].z
#define alphaReference constants1[2].w
#define secondBounds constants1[3]    // beyond them its outermost pixels go on
#define addedColor constants1[4].rgb
#define passes constants1[5].xyz    // whether alpha may be below the reference, equal, above
#ifdef SECOND
layout(location = 0, index = 1) out vec4 factorOfTarget;
#endif

void main() {
#ifdef MASKED
    if (pixel2(floor(gl_FragCoord.xy) - targetCorner).r > 0.0) discard;
#endif
#ifdef PLAIN
    vec4 pixel = vec4(color.rgb, 1.0);
#else
    vec4 pixel = texture2D(texture0, place);
#endif
#ifdef OPAQUE
    pixel.a = 1.0;
#endif
#if defined(WIPE) || defined(CROSSFADE) || defined(STENCIL)
#ifdef ON_SCREEN
    vec2 second = gl_FragCoord.xy - targetCorner;
#else
    vec2 second = place;
#endif
    vec4 other = texture2D(texture1, clamp(second * secondScale + secondShift, secondBounds.xy, secondBounds.zw));
#endif
#ifdef CROSSFADE
    pixel = whole(mix(pixel, other, secondRatio)) / 255.0;
#endif
#ifdef WIPE
    float wipe = floor(dot(other, secondChannel) * 255.0 + 0.5);
    float seen = clamp(floor((wipe * 256.0 + 0.5) / wipeEdge) + wipeStart, 0.0, 255.0) / 255.0;
#endif
#ifdef STENCIL
    float seen = dot(other, secondChannel);
#ifndef EXACT
    pixel.a = floor(pixel.a * seen * 255.0 + 0.5) / 255.0;
#endif
#endif
#if defined(INVERTED) && !defined(COLOR_FIRST)
    pixel.rgb = 1.0 - pixel.rgb;
#endif
#ifndef PLAIN
    pixel.rgb *= color.rgb;
#endif
#ifdef COLOR_FIRST
    pixel.rgb = 1.0 - pixel.rgb;
#endif
#ifdef ADJUSTED
    pixel.rgb = clamp(pixel.rgb + addedColor, 0.0, 1.0);
    float step = floor(pixel.a * (color.a < 1.0 ? color.a / unit : 1.0) * 255.0 + 0.5) - alphaReference;
    if ((step < 0.0 ? passes.x : step > 0.0 ? passes.z : passes.y) == 0.0) discard;
#endif
#ifdef EXACT
    float strength = color.a;
#if defined(WIPE) || defined(STENCIL)
    strength *= seen;
#endif
    pixel.a *= strength;
#ifdef SKIPS
    if (pixel.a == 0.0) discard;
#endif
#ifdef QUADRUPLE
    pixel.rgb = min(pixel.rgb * 4.0, 1.0);
#endif
#ifdef STRONG
    pixel.rgb *= strength;
#endif
    result = min(pixel, 1.0);
#else
#ifdef VARIED
    pixel.rgb = floor(pixel.rgb * 255.0 + 0.002) / 255.0;
#endif

    float opacity = pixel.a < 1.0 ? pixel.a * unit : 1.0;
#ifdef WIPE
    opacity *= seen < 1.0 || opacity < 1.0 ? seen * unit : 1.0;
#endif
#if defined(VARIED) && defined(MIXED)
    if (added > 0.0) {
        float parameter = opacity < 1.0 ? min(color.a, unit) : min(color.a / unit, 1.0);
        result = vec4(floor(floor(pixel.rgb * 255.0 + 0.5) * opacity * parameter + 0.0001) / 255.0, 0);
        return;
    }
#endif
#if defined(STANDING) || defined(FACTOR)  // nothing hides nothing, and takes no light away
    if (opacity == 0.0) discard;
#endif
    float parameter = color.a > 0.9999 ? 1.0 : color.a;  // where the device can't keep it flat
#if defined(AMOUNT) || defined(INVERTED) || defined(FADED)
    if (opacity < 1.0) parameter = min(parameter, unit);  // 255 is the whole only for whole pixels
#endif
#ifdef AMOUNT
    if (opacity == 1.0) parameter = min(parameter / unit, 1.0);  // of which it takes 1/255
#endif
    opacity *= parameter;

#ifdef MIXED
    // Float targets don't clamp the result at 0, so a transparent pixel must not subtract the half step.
    pixel.rgb = pixel.rgb * opacity - (opacity > 0.0 && opacity < 1.0 ? 0.5 / 255.0 : 0.0);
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
    pixel.rgb = mix(vec3(1.0), pixel.rgb * unit, opacity);
#ifdef SECOND
    factorOfTarget = vec4(pixel.rgb, opacity);
#endif
#if defined(SECOND) || defined(STEP)
    pixel.rgb = vec3(1.0 / 255.0);
#endif
#endif
#ifdef FACTOR
    pixel.rgb *= unit;
#endif
    result = vec4(pixel.rgb, opacity);
#endif
}
