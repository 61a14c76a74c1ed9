// The pixel shader for 3D draws. Options:
// TEXTURED, LAYERED, NORMAL_MAPPED, SPECULAR_MAPPED, SPHERE, TOON_RAMP, TOON_SPECULAR_RAMP
//                the material has the corresponding texture
// OPAQUE         ignores the alpha of the main texture
// SPECULAR       the material has highlights
// AMBIENT        the material has an ambient or emissive colour
// TOON=1         diffuse light and highlights are mapped through ramp textures, or quantised if there are none
// TOON=2         diffuse light is mapped through a ramp texture, and the material reflects `sphereMap`
// VERTEX_LIT     the vertex colours already include the lighting
// SHADOW_TAPS    the number of shadow map texels that are sampled along each axis
// TRANSLUCENT    some pixels may not be fully opaque
// DISCARDS       fully transparent pixels are discarded, so they don't write depth
// FOGGY, MASKED, ALPHA_TESTED
//                apply fog, the full-screen mask and the alpha test
// TINTED         tints and clamps the colour before further processing; without it, only the target may clamp it to 1
// INVERTED, QUADRUPLE, OPACITY_SCALED, FADED, PREMULTIPLIED
//                modify the colour as the blend mode requires; OPACITY_SCALED multiplies it by the ink's opacity
vec3 blendTexture(vec3 below, vec4 above, float mode) {
    if (mode == 1.0) return below + above.rgb;
    if (mode == 2.0) return below * above.rgb;
    if (mode == 3.0) return below * above.rgb * 2.0;
    return mix(below, above.rgb, above.a);
}

#ifdef LIT
#if SHADOWS > 0
// Returns the fraction of the light that a shadow map lets through, averaged over a square as wide as the blur and at
// least one texel wide. The depths themselves are not averaged, since that would move the shadow.
float lightFraction(sampler2D map, int slot) {
    int row = 4 + slot * 4;  // first row of the camera-to-shadow-map matrix
    mat4 toShadow = mat4(constants0[row], constants0[row + 1], constants0[row + 2], constants0[row + 3]);
    vec3 p = (toShadow * vec4(position, 1.0)).xyz;
    vec2 fade = shadowFade(slot), size = shadowSize(slot);
    vec2 centre = p.xy * size;
    if (min(centre.x, centre.y) < 0.5 || centre.x >= size.x - 0.5 || centre.y >= size.y - 0.5 || p.z >= 1.0) return 1.0;
    float side = max(shadowBlur(slot), 1.0), shadow = 0.0;
    vec2 from = centre - side / 2.0;
    for (int y = 0; y < SHADOW_TAPS; ++y)
        for (int x = 0; x < SHADOW_TAPS; ++x) {
            vec2 at = floor(from) + vec2(x, y);
            vec2 overlap = max(min(at + 1.0, from + side) - max(at, from), 0.0);  // the texel's size inside the square
            shadow += overlap.x * overlap.y *
                      clamp((p.z - texture2D(map, (at + 0.5) / size).r - fade.x) / fade.y, 0.0, 1.0);
        }
    return 1.0 - shadow / (side * side);
}
#endif

float maxChannel(vec3 c) { return max(max(c.r, c.g), c.b); }
vec3 atFullValue(vec3 c) {  // keeps the hue
    float high = maxChannel(c);
    return high - min(min(c.r, c.g), c.b) < 1e-5 ? vec3(1.0) : c / high;
}
vec4 quantize(float value) { return vec4(vec3(min(floor(value * 4.0), 3.0) / 3.0), 1.0); }

vec4 shade(vec4 pixel) {
    vec3 n = normalize(normal);
#ifdef NORMAL_MAPPED
    vec3 bump = texture2D(texture1, uv).xyz * 2.0 - 1.0;
    n = normalize(bump.x * tangent + bump.y * binormal + bump.z * normal);
#endif
    vec3 lightFractions = vec3(1.0);  // one per shadow map
#if SHADOWS > 0
    lightFractions.x = lightFraction(texture8, 0);
#endif
#if SHADOWS > 1
    lightFractions.y = lightFraction(texture9, 1);
#endif
#if SHADOWS > 2
    lightFractions.z = lightFraction(texture10, 2);
#endif

    vec3 toViewer = normalize(-position), ambientLight = vec3(0.0), light = vec3(0.0), highlight = vec3(0.0);
    vec3 lightSum = vec3(0.0);  // sum of the light colours, regardless of direction
    float intensity = 0.0;
#ifdef AMBIENT
    ambientLight = emissive.rgb;
#endif
    for (int i = 0; i < DIRECTIONAL + SPOTS + POINTS; ++i) {
        vec3 toSurface = lightDirection(i);
        float attenuation = 1.0;
        if (i >= DIRECTIONAL) {
            toSurface = position - lightPosition(i);
            float square = dot(toSurface, toSurface), distance = sqrt(square);
            toSurface /= max(distance, 1e-6);
            vec3 a = lightAttenuation(i);
            attenuation = square > lightRange(i) ? 0.0 : 1.0 / (a.x + a.y * distance + a.z * square);
            if (i < DIRECTIONAL + SPOTS) {
                float inside = (dot(lightDirection(i), toSurface) - lightOuter(i)) * lightCone(i);
                attenuation *= inside > 0.0 ? pow(min(inside, 1.0), lightFalloff(i)) : 0.0;
            }
#ifdef AMBIENT
            ambientLight += ambient.rgb * lightAmbient(i) * attenuation;
#endif
        }
#if SHADOWS > 0
        vec3 unshadowed = mix(vec3(1.0), lightFractions, lightShadows(i));
        attenuation *= unshadowed.x * unshadowed.y * unshadowed.z;
#endif
        float facing = max(-dot(toSurface, n), 0.0) * attenuation;
        light += lightDiffuse(i) * facing;
        lightSum += lightDiffuse(i);
        intensity += facing;
#ifdef SPECULAR
        highlight += lightSpecular(i) * (pow(max(dot(normalize(toViewer - toSurface), n), 0.0), power) * attenuation);
#endif
    }

#if TOON == 1
    vec3 color = pixel.rgb * diffuseColor.rgb * atFullValue(light);
#ifdef TOON_RAMP
    color = blendTexture(color, texture2D(texture3, vec2(maxChannel(light + ambientLight))), blends.y);
#else
    color *= quantize(maxChannel(light + ambientLight)).rgb;
#endif
#elif TOON == 2
    vec3 color = pixel.rgb * min(diffuseColor.rgb * lightSum + ambientLight, 1.0);
#ifdef SPHERE
    color = blendTexture(color, texture2D(texture5, vec2(0.5 + 0.5 * n.x, 0.5 - 0.5 * n.y)), blends.w);
#endif
#ifdef TOON_RAMP
    color = blendTexture(color, texture2D(texture3, vec2(intensity)), blends.y);
#endif
#else
    vec3 color = pixel.rgb * min(diffuseColor.rgb * light + ambientLight, 1.0);
#endif

#ifdef SPECULAR
    vec3 highlightColor = specularColor;
#ifdef SPECULAR_MAPPED
    highlightColor *= texture2D(texture2, uv).rgb;
#endif
#if TOON == 1
    highlightColor *= atFullValue(highlight);
#ifdef TOON_SPECULAR_RAMP
    vec4 ramp = texture2D(texture4, vec2(maxChannel(highlight)));
    color = blendTexture(color, vec4(ramp.rgb * highlightColor, ramp.a), blends.z);
#else
    color += quantize(maxChannel(highlight)).rgb * highlightColor;
#endif
#else
    color += highlight * highlightColor;
#endif
#endif
    return vec4(color, pixel.a * diffuseColor.a);
}
#elif defined(VERTEX_LIT)
vec4 shade(vec4 pixel) { return vec4(pixel.rgb * diffuseColor.rgb + specularColor, pixel.a * diffuseColor.a); }
#else
vec4 shade(vec4 pixel) { return pixel * diffuseColor; }
#endif

float fogFactor() {  // 1 means no fog
    if (fogKind == 3.0) return clamp(fogEnd + fogSlope * position.z, 0.0, 1.0);
    float fogDepth = position.z * fogDensity;
    return exp(-(fogKind == 2.0 ? fogDepth * fogDepth : fogDepth));
}

vec4 baseColor() {  // returns the main texture combined with the layer
    vec4 pixel = vec4(1.0);
#ifdef TEXTURED
    pixel = texture2D(texture0, uv);
#endif
#ifdef OPAQUE
    pixel.a = 1.0;
#endif
#ifdef LAYERED
    pixel.rgb = blendTexture(pixel.rgb, texture2D(texture7, layerUv), blends.x);
#endif
    return pixel;
}

vec4 finish(vec4 pixel) {  // applies the mask, alpha test, ink and fog
#ifdef MASKED
    if (texture2D(texture15, (gl_FragCoord.xy - targetOrigin) * maskPixel).r > 0.0) discard;
#endif
#ifdef TRANSLUCENT
    pixel.a *= opacity;
#else
    pixel.a = 1.0;
#endif
#ifdef DISCARDS
    if (pixel.a < 0.5 / 255.0) discard;
#endif
#ifdef ALPHA_TESTED
    float difference = floor(pixel.a * 255.0 + 0.5) - alphaTest.w;
    if ((difference < 0.0 ? alphaTest.x : difference == 0.0 ? alphaTest.y : alphaTest.z) == 0.0) discard;
#endif
#ifdef INVERTED
    pixel.rgb = 1.0 - pixel.rgb;
#endif
#ifdef QUADRUPLE
    pixel.rgb *= 4.0;
#endif
#ifdef TINTED
    pixel.rgb = clamp(pixel.rgb * tint + added, 0.0, 1.0);
#endif
#ifdef FOGGY
    pixel.rgb = mix(fogColor, pixel.rgb, fogFactor());
#endif
#ifdef FADED
    pixel.rgb = mix(vec3(1.0), pixel.rgb, pixel.a);
#endif
#ifdef OPACITY_SCALED
    pixel.rgb *= inkOpacity;
#endif
#ifdef PREMULTIPLIED
    pixel.rgb *= pixel.a;
#endif
    return pixel;
}

#ifndef CUSTOM
void main() { result = finish(shade(baseColor())); }
#endif
