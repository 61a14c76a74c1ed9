// Stands before every pixel program.
layout(std140) uniform Constants0 {
    vec4 target;
    vec4 value[6];
};
uniform sampler2D texture0;
uniform sampler2D texture1;
uniform sampler2D texture2;
noperspective in vec2 place;  // in texture0
flat in vec4 color;
layout(location = 0) out vec4 result;

// Filters work pixel by pixel and in whole numbers from 0 to 255, as the processor does. value[0] tells where the
// picture starts, in texture0 and in the target.
ivec2 pixelPlace() { return ivec2(gl_FragCoord.xy) - ivec2(value[0].zw); }
ivec4 texelAt(ivec2 pixel) { return ivec4(texelFetch(texture0, pixel + ivec2(value[0].xy), 0) * 255.0 + 0.5); }
