// Prepended to the vertex and pixel shaders of every 3D program, including custom shaders, which may use everything
// declared here. Positions and directions are in camera space. Options:
// LIT           lit by DIRECTIONAL, SPOTS and POINTS lights, with SHADOWS shadow maps (each macro is a count)
// ALL_VARYINGS  the program includes a custom shader, so all varyings are declared
// COLORED       the vertices have colours
// For NORMAL_MAPPED and LAYERED, see mesh_pixel.glsl.
#ifdef VERTEX
attribute vec3 input0;
attribute vec3 input1;
attribute vec3 input2;
attribute vec3 input3;
attribute vec4 input4;
attribute vec4 input5;
attribute vec2 input6;
attribute vec2 input7;
attribute vec4 input8;
#define vertexPosition input0
#define vertexNormal input1
#define vertexTangent input2
#define vertexBinormal input3
#define vertexDiffuse input4
#define vertexSpecular input5
#define vertexUv input6
#define vertexLayerUv input7
#define vertexCustom input8
#endif

CONSTANTS0(22 + (DIRECTIONAL + SPOTS + POINTS) * 7);  // the scene
#define toClipSpace mat4(constants0[0], constants0[1], constants0[2], constants0[3])
#define shadowFade(map) constants0[16 + (map)].xy  // depth bias, and depth range over which the shadow fades in
#define shadowSize(map) constants0[16 + (map)].zw
#define fogKind constants0[19].x  // 1 exponential, 2 exponential squared, 3 linear
#define fogEnd constants0[19].y   // end / (end - start)
#define fogSlope constants0[19].z
#define fogDensity constants0[19].w
#define targetOrigin constants0[20].xy  // origin of the target's pixel coordinates
#define maskPixel constants0[20].zw     // 1 / the mask's size
#define shadowBlur(map) constants0[21][map]  // in shadow map texels
#define lightRow(i) (22 + (i) * 7)
#define lightPosition(i) constants0[lightRow(i)].xyz
#define lightRange(i) constants0[lightRow(i)].w  // squared
#define lightDirection(i) constants0[lightRow(i) + 1].xyz
#define lightFalloff(i) constants0[lightRow(i) + 1].w
#define lightDiffuse(i) constants0[lightRow(i) + 2].rgb
#define lightOuter(i) constants0[lightRow(i) + 2].w  // cosine of half the outer cone
#define lightSpecular(i) constants0[lightRow(i) + 3].rgb
#define lightCone(i) constants0[lightRow(i) + 3].w  // 1 / (cos(inner cone / 2) - cos(outer cone / 2))
#define lightAmbient(i) constants0[lightRow(i) + 4].rgb
#define lightAttenuation(i) constants0[lightRow(i) + 5].xyz
#define lightShadows(i) constants0[lightRow(i) + 6].xyz  // 1 for each shadow map that affects the light

CONSTANTS1(17);  // the material
#define diffuse constants1[0]
#define specular constants1[1]
#define ambient constants1[2]
#define emissive constants1[3]  // includes the ambient term of directional lights, which is the same everywhere
#define tint constants1[4].rgb
#define opacity constants1[4].w
#define added constants1[5].rgb
#define power constants1[5].w
#define fogColor constants1[6].rgb
#define outline constants1[6].w
#define outlineColor constants1[7]
#define custom constants1[8]
#define uvTransformU constants1[9]  // coordinate transform for texture0
#define uvTransformV constants1[10]
#define alphaTest constants1[11]  // xyz: whether an alpha below, equal to or above w (0 to 255) passes
// How layer, toonRamp, toonSpecularRamp and sphereMap are blended: 0 over, 1 add, 2 multiply, 3 multiply and double
#define blends constants1[12]
#define matrixCount constants1[13].x  // per instance
#define inkOpacity constants1[13].y
#define toCameraRow(i) constants1[14 + (i)]  // for a single matrix: the vectors that produce camera-space x, y and z

uniform sampler2D texture0;   // the material's main texture
uniform sampler2D texture1;   // normalMap
uniform sampler2D texture2;   // specularMap
uniform sampler2D texture3;   // toonRamp
uniform sampler2D texture4;   // toonSpecularRamp
uniform sampler2D texture5;   // sphereMap
uniform sampler2D texture7;   // layer
uniform sampler2D texture8;   // shadow maps
uniform sampler2D texture9;
uniform sampler2D texture10;
uniform sampler2D texture15;  // the full-screen mask

varying vec3 position;
varying vec2 uv;
#if defined(LIT) || defined(ALL_VARYINGS)
varying vec3 normal;
#endif
#ifdef COLORED
varying vec4 diffuseColor;
varying vec3 specularColor;
#elif defined(OUTLINE)
#define diffuseColor outlineColor
#else
#define diffuseColor diffuse
#define specularColor specular.rgb
#endif
#if defined(NORMAL_MAPPED) || defined(ALL_VARYINGS)
varying vec3 tangent;
varying vec3 binormal;
#endif
#if defined(LAYERED) || defined(ALL_VARYINGS)
varying vec2 layerUv;
#endif
#ifdef ALL_VARYINGS
varying vec4 customColor;  // Vertex3D::custom
#endif
