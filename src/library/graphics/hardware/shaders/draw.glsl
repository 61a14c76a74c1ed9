// Draws images and flat shapes. Options:
// OPAQUE        ignores the image's alpha
// MASKED        draws only where the mask is 0
// VERTEX_INK    some quads are tinted, or are additive in an otherwise alpha-blended batch
// DEPTH_TESTED  there is a depth buffer, so fully transparent pixels are discarded
// INTERPOLATED  the colour is interpolated between vertices
// UNTEXTURED    there is no image, only the colour
// ADJUSTED      adds a colour and applies the alpha test
// TINT_FIRST    applies the tint before inverting
//
// These options use a second texture, which is positioned relative to the image, or to the target with ON_SCREEN:
// WIPE       the second texture determines how much of each pixel is visible
// CROSSFADE  the second texture is mixed with the image
// STENCIL    the second texture's alpha multiplies the image's alpha
//
// Each blend mode except Replace selects one of these outputs:
// MIXED     the colour to draw over the target; INVERTED inverts the image
// AMOUNT    the amount to add to the target, or with EVEN the amount to subtract
// FACTOR    the factor to multiply the target by
// FADED     like FACTOR, but weighted by the opacity. The target is then reduced by 1/255, because the software
//           renderer rounds down twice. With DUAL_SOURCE, the factor is the second output of dual-source blending;
//           otherwise a second pass with SUBTRACT_PASS subtracts the 1/255.
// GPU_ONLY  for blend modes that the software renderer lacks. DISCARDS discards transparent pixels, QUADRUPLE
//           multiplies the colour by four, and OPACITY_SCALED also applies the opacity to the colour, for premultiplied
//           alpha.
//
// All but GPU_ONLY reproduce the software renderer's arithmetic, so that only the GPU's own rounding differs: colours
// are integers from 0 to 255, rounded down, and partial opacities are in units of 1/256.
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
#ifdef DUAL_SOURCE
layout(location = 0, index = 1) out vec4 factorOfTarget;
#endif

void main() {
#ifdef MASKED
    if (pixel2(floor(gl_FragCoord.xy) - targetOrigin).r > 0.0) discard;
#endif
#ifdef UNTEXTURED
    vec4 pixel = vec4(color.rgb, 1.0);
#else
    vec4 pixel = texture2D(texture0, uv);
#endif
#ifdef OPAQUE
    pixel.a = 1.0;
#endif
#if defined(WIPE) || defined(CROSSFADE) || defined(STENCIL)
#ifdef ON_SCREEN
    vec2 second = gl_FragCoord.xy - targetOrigin;
#else
    vec2 second = uv;
#endif
    vec4 other = texture2D(texture1, clamp(second * secondScale + secondShift, secondBounds.xy, secondBounds.zw));
#endif
#ifdef CROSSFADE
    pixel = toBytes(mix(pixel, other, secondRatio)) / 255.0;
#endif
#ifdef WIPE
    float wipe = floor(dot(other, secondChannel) * 255.0 + 0.5);
    float visibility = clamp(floor((wipe * 256.0 + 0.5) / wipeEdge) + wipeStart, 0.0, 255.0) / 255.0;
#endif
#ifdef STENCIL
    float visibility = dot(other, secondChannel);
#ifndef GPU_ONLY
    pixel.a = floor(pixel.a * visibility * 255.0 + 0.5) / 255.0;
#endif
#endif
#if defined(WIPE) || (defined(STENCIL) && defined(GPU_ONLY))  // some blend modes ignore alpha
    if (visibility == 0.0) discard;
#endif
#if defined(INVERTED) && !defined(TINT_FIRST)
    pixel.rgb = 1.0 - pixel.rgb;
#endif
#ifndef UNTEXTURED
    pixel.rgb *= color.rgb;
#endif
#ifdef TINT_FIRST
    pixel.rgb = 1.0 - pixel.rgb;
#endif
#ifdef ADJUSTED
    pixel.rgb = clamp(pixel.rgb + addedColor, 0.0, 1.0);
    float difference = floor(pixel.a * (color.a < 1.0 ? color.a / opacityScale : 1.0) * 255.0 + 0.5) - alphaReference;
    if ((difference < 0.0 ? passes.x : difference > 0.0 ? passes.z : passes.y) == 0.0) discard;
#endif
#ifdef GPU_ONLY
    float opacity = color.a;
#if defined(WIPE) || defined(STENCIL)
    opacity *= visibility;
#endif
    pixel.a *= opacity;
#ifdef DISCARDS
    if (pixel.a == 0.0) discard;
#endif
#ifdef QUADRUPLE
    pixel.rgb = min(pixel.rgb * 4.0, 1.0);
#endif
#ifdef OPACITY_SCALED
    pixel.rgb *= opacity;
#endif
    result = min(pixel, 1.0);
#else
#ifdef VERTEX_INK
    pixel.rgb = floor(pixel.rgb * 255.0 + 0.002) / 255.0;
#endif

    float opacity = pixel.a < 1.0 ? pixel.a * opacityScale : 1.0;
#ifdef WIPE
    opacity *= visibility < 1.0 || opacity < 1.0 ? visibility * opacityScale : 1.0;
#endif
#if defined(VERTEX_INK) && defined(MIXED)
    if (additive > 0.0) {
        float inkOpacity = opacity < 1.0 ? min(color.a, opacityScale) : min(color.a / opacityScale, 1.0);
        result = vec4(floor(floor(pixel.rgb * 255.0 + 0.5) * opacity * inkOpacity + 0.0001) / 255.0, 0);
        return;
    }
#endif
#if defined(DEPTH_TESTED) || defined(FACTOR)  // transparent pixels must not write depth or darken the target
    if (opacity == 0.0) discard;
#endif
    float inkOpacity = color.a > 0.9999 ? 1.0 : color.a;  // some GPUs interpolate FLAT values inexactly
#if defined(AMOUNT) || defined(INVERTED) || defined(FADED)
    if (opacity < 1.0) inkOpacity = min(inkOpacity, opacityScale);  // an opacity of 255 means 1 only for opaque pixels
#endif
#ifdef AMOUNT
    if (opacity == 1.0) inkOpacity = min(inkOpacity / opacityScale, 1.0);  // opaque pixels use opacity units of 1/255
#endif
    opacity *= inkOpacity;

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
    pixel.rgb = mix(vec3(1.0), pixel.rgb * opacityScale, opacity);
#ifdef DUAL_SOURCE
    factorOfTarget = vec4(pixel.rgb, opacity);
#endif
#if defined(DUAL_SOURCE) || defined(SUBTRACT_PASS)
    pixel.rgb = vec3(1.0 / 255.0);
#endif
#endif
#ifdef FACTOR
    pixel.rgb *= opacityScale;
#endif
    result = vec4(pixel.rgb, opacity);
#endif
}
