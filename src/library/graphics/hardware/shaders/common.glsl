// Stands before every pixel program. Its constants mirror structs in C++, whose members get their names by #define.
// What is no word of GLSL, as `result` and FLAT, is explained in platform/gpu/device.h.
CONSTANTS0(4);                         // of the target and the textures
#define targetCorner constants0[0].zw  // from where the target's pixels are counted
#define unit constants0[2].z           // 1/256 in 1/255, as opacities count; 1 where they become the target's own alpha
CONSTANTS1(6);                         // the program's own
uniform sampler2D texture0;
uniform sampler2D texture1;
uniform sampler2D texture2;
LINEAR varying vec2 place;  // in texture0
#ifdef RUNNING
LINEAR varying vec4 color;
#else
FLAT varying vec4 color;
#endif
FLAT varying float added;

// Pixels of the textures by their numbers.
vec4 pixel0(vec2 p) { return texture2D(texture0, (p + 0.5) * constants0[1].xy); }
vec4 pixel1(vec2 p) { return texture2D(texture1, (p + 0.5) * constants0[1].zw); }
vec4 pixel2(vec2 p) { return texture2D(texture2, (p + 0.5) * constants0[2].xy); }

// Filters work pixel by pixel and in whole numbers from 0 to 255, as the processor does: where it rounds down, they do.
// Their own constants begin with where the picture starts, in texture0 and in the target.
#define source constants1[0].xy
#define goal constants1[0].zw
vec4 whole(vec4 texel) { return floor(texel * 255.0 + 0.5); }
vec2 pixelPlace() { return floor(gl_FragCoord.xy) - goal; }
vec4 texelAt(vec2 p) { return whole(pixel0(p + source)); }
// Of whole numbers, rounded down, also where the device divides a little short.
float quotient(float a, float b) { return floor((a + 0.5) / b); }
vec3 quotient(vec3 a, float b) { return floor((a + 0.5) / b); }

// Brightness in 1/4096, as software counts it.
float luma(vec3 c) { return 1224.0 * c.r + 2404.0 * c.g + 466.0 * c.b; }
// Between colours that stand multiplied by their alpha and those that don't. With MULTIPLIED, pictures hold the first.
vec4 premultiplied(vec4 p) { return vec4(quotient(p.rgb * p.a, 255.0), p.a); }
vec4 straight(vec4 p) { return vec4(p.a > 0.0 ? min(quotient(p.rgb * 255.0, p.a), 255.0) : vec3(0.0), p.a); }
#ifdef MULTIPLIED
#define taken(p) straight(p)
#define given(p) premultiplied(p)
#else
#define taken(p) (p)
#define given(p) (p)
#endif
