// Stands before every pixel program. Its own values are the block Constants1, which mirrors a struct in C++.
layout(std140) uniform Constants0 {  // of the target
    vec2 targetPixel;                // in clip space
    vec2 targetCorner;               // from where its pixels are counted
    float unit;                      // 1/256 in 1/255, as opacities count; 1 where they become the target's own alpha
};
uniform sampler2D texture0;
uniform sampler2D texture1;
uniform sampler2D texture2;
noperspective in vec2 place;  // in texture0
flat in vec4 color;
flat in float added;
layout(location = 0) out vec4 result;

// Filters work pixel by pixel and in whole numbers from 0 to 255, as the processor does. Their values begin with `source`
// and `goal`: where the picture starts in texture0 and in the target.
#define FILTER vec2 source; vec2 goal
#define pixelPlace() (ivec2(gl_FragCoord.xy) - ivec2(goal))
#define texelAt(p) ivec4(texelFetch(texture0, (p) + ivec2(source), 0) * 255.0 + 0.5)
