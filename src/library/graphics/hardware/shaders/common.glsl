// Prepended to every 2D and filter pixel shader. The constants match C++ structs, whose members are named by #define.
// Names that are not standard GLSL, such as `result` and FLAT, are documented in platform/gpu/device.h.
CONSTANTS0(4);                         // describes the target and the textures
#define targetOrigin constants0[0].zw  // origin of the target's pixel coordinates
#define opacityScale constants0[2].z   // 255/256 if opacities are in units of 1/256, otherwise 1
CONSTANTS1(6);                         // specific to each shader
uniform sampler2D texture0;
uniform sampler2D texture1;
uniform sampler2D texture2;
LINEAR varying vec2 uv;  // coordinates in texture0
#ifdef INTERPOLATED
LINEAR varying vec4 color;
#else
FLAT varying vec4 color;
#endif
FLAT varying float additive;

// These fetch a texel by its integer coordinates.
vec4 pixel0(vec2 p) { return texture2D(texture0, (p + 0.5) * constants0[1].xy); }
vec4 pixel1(vec2 p) { return texture2D(texture1, (p + 0.5) * constants0[1].zw); }
vec4 pixel2(vec2 p) { return texture2D(texture2, (p + 0.5) * constants0[2].xy); }

// Filters work per pixel on integers from 0 to 255, and round down wherever the CPU filters do. Their constants start
// with the position of the image in texture0 and in the target.
#define source constants1[0].xy
#define destination constants1[0].zw
vec4 toBytes(vec4 texel) { return floor(texel * 255.0 + 0.5); }
vec2 pixelPosition() { return floor(gl_FragCoord.xy) - destination; }
vec4 texelAt(vec2 p) { return toBytes(pixel0(p + source)); }
// Divides integers and rounds down. Correct even on GPUs whose division comes out slightly low.
float quotient(float a, float b) { return floor((a + 0.5) / b); }
vec3 quotient(vec3 a, float b) { return floor((a + 0.5) / b); }

// Returns the luma in units of 1/4096, computed as on the CPU.
float luma(vec3 c) { return 1224.0 * c.r + 2404.0 * c.g + 466.0 * c.b; }
// Conversions between straight and premultiplied alpha. PREMULTIPLIED means that the images have the latter.
vec4 premultiplied(vec4 p) { return vec4(quotient(p.rgb * p.a, 255.0), p.a); }
vec4 straight(vec4 p) { return vec4(p.a > 0.0 ? min(quotient(p.rgb * 255.0, p.a), 255.0) : vec3(0.0), p.a); }
#ifdef PREMULTIPLIED
#define toStraight(p) straight(p)
#define fromStraight(p) premultiplied(p)
#else
#define toStraight(p) (p)
#define fromStraight(p) (p)
#endif
