// Draws images and flat shapes. Options:
// OPAQUE        ignores the image's alpha
// MASKED        draws only where the mask is 0
// VARIED        some quads are tinted, or are additive in an otherwise alpha-blended batch
// STANDING      there is a depth buffer, so fully transparent pixels are discarded
// INTERPOLATED  the colour is interpolated between vertices
// PLAIN         there is no image, only the colour
// ADJUSTED      adds a colour and applies the alpha test
// COLOR_FIRST   applies the tint before inverting
//
// These options use a second texture, which is positioned relative to the image, or to the target with ON_SCREEN:
// WIPE       the second texture determines how much of each pixel is visible
// CROSSFADE  the second texture is mixed with the image
// STENCIL    the second texture's alpha multiplies the image's alpha
//
// Each blend mode except Replace selects one of these outputs:
// MIXED   the colour to draw over the target; INVERTED inverts the image
// AMOUNT  the amount to add to the target, or with EVEN the amount to subtract
// FACTOR  the factor to multiply the target by
// FADED   like FACTOR, but weighted by the opacity. The target is then reduced by 1/255, because the software renderer
//         rounds down twice. With SECOND, the factor is the second output of dual-source blending; otherwise a second
//         pass with STEP subtracts the 1/255.
// EXACT   for blend modes that exist only on the GPU. SKIPS discards transparent pixels, QUADRUPLE multiplies the
//         colour by four, and STRONG also applies the opacity to the colour, for premultiplied alpha.
//
// All but EXACT reproduce the software renderer's arithmetic, so that only the GPU's own rounding differs: colours are
// integers from 0 to 255, rounded down, and partial opacities are in units of 1/256.
#define secondScale constants1[0].xy  // maps coordinates in texture0 to coordinates in texture1
#define secondShift constants1[0].zw
#define secondChannel constants1[1]   // selects the channel of texture1
#define wipeEdge constants1[2].x      // width of the soft edge
#define wipeStart constants1[2].y     // progress of the wipe
#define secondRatio constants1[2].z
#define alphaReference constants1[2].w
#define secondBounds constants1[3]    // coordinates in texture1 are clamped to these
#define addedColor constants1[4].rgb
#define passes constants1[5].xyz      // whether an alpha below, equal to or above the reference passes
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
    vec4 pixel = texture2D(texture0, uv);
#endif
#ifdef OPAQUE
    pixel.a = 1.0;
#endif
#if defined(WIPE) || defined(CROSSFADE) || defined(STENCIL)
#ifdef ON_SCREEN
    vec2 second = gl_FragCoord.xy - targetCorner;
#else
    vec2 second = uv;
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
#if defined(WIPE) || (defined(STENCIL) && defined(EXACT))  // some blend modes ignore alpha
    if (seen == 0.0) discard;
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
    float opacity = color.a;
#if defined(WIPE) || defined(STENCIL)
    opacity *= seen;
#endif
    pixel.a *= opacity;
#ifdef SKIPS
    if (pixel.a == 0.0) discard;
#endif
#ifdef QUADRUPLE
    pixel.rgb = min(pixel.rgb * 4.0, 1.0);
#endif
#ifdef STRONG
    pixel.rgb *= opacity;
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
#if defined(STANDING) || defined(FACTOR)  // transparent pixels must not write depth or darken the target
    if (opacity == 0.0) discard;
#endif
    float parameter = color.a > 0.9999 ? 1.0 : color.a;  // some GPUs interpolate FLAT values inexactly
#if defined(AMOUNT) || defined(INVERTED) || defined(FADED)
    if (opacity < 1.0) parameter = min(parameter, unit);  // an opacity of 255 means 1 only for opaque pixels
#endif
#ifdef AMOUNT
    if (opacity == 1.0) parameter = min(parameter / unit, 1.0);  // opaque pixels use opacity units of 1/255
#endif
    opacity *= parameter;

#ifdef MIXED
    // Float targets don't clamp the result at 0, so a transparent pixel must not subtract the half step.
    pixel.rgb = pixel.rgb * opacity - (opacity > 0.0 && opacity < 1.0 ? 0.5 / 255.0 : 0.0);
#endif
#ifdef AMOUNT
    vec3 amount = floor(floor(pixel.rgb * 255.0 + 0.5) * opacity + 0.0001);
#ifdef EVEN
    amount.rg -= mod(amount.rg, 2.0);  // the software renderer drops the lowest bit of red and green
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
