// OpenGL's equivalents of the enums in device.h. Each table is indexed by the enum whose values it lists.
#pragma once
#include <epoxy/gl.h>

#include <iterator>

#include "platform/gpu/device.h"

namespace platform::gpu {

struct FormatRow {
    GLenum internalFormat, pixelFormat, type;
    int bytes;                        // per pixel; 0 if compressed
    int blockBytes;                   // per block of 4 x 4 pixels
    const char* extension = nullptr;  // required extension, if any
};
constexpr FormatRow Formats[] = {
    {},
    {GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE, 4},
    {GL_RGBA8, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, 4},
    {GL_RGB8, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, 4},
    {GL_RGB565, GL_RGB, GL_UNSIGNED_SHORT_5_6_5, 2},
    {GL_RGB5_A1, GL_BGRA, GL_UNSIGNED_SHORT_1_5_5_5_REV, 2},
    {GL_RGBA4, GL_BGRA, GL_UNSIGNED_SHORT_4_4_4_4_REV, 2},
    {GL_R8, GL_RED, GL_UNSIGNED_BYTE, 1},
    {GL_RG8, GL_RG, GL_UNSIGNED_BYTE, 2},
    {GL_R16, GL_RED, GL_UNSIGNED_SHORT, 2},
    {GL_RG16, GL_RG, GL_UNSIGNED_SHORT, 4},
    {GL_RGBA16, GL_RGBA, GL_UNSIGNED_SHORT, 8},
    {GL_R16F, GL_RED, GL_HALF_FLOAT, 2},
    {GL_RG16F, GL_RG, GL_HALF_FLOAT, 4},
    {GL_RGBA16F, GL_RGBA, GL_HALF_FLOAT, 8},
    {GL_R32F, GL_RED, GL_FLOAT, 4},
    {GL_RG32F, GL_RG, GL_FLOAT, 8},
    {GL_RGBA32F, GL_RGBA, GL_FLOAT, 16},
    {GL_COMPRESSED_RGBA_S3TC_DXT1_EXT, GL_RGBA, GL_UNSIGNED_BYTE, 0, 8, "GL_EXT_texture_compression_s3tc"},
    {GL_COMPRESSED_RGBA_S3TC_DXT3_EXT, GL_RGBA, GL_UNSIGNED_BYTE, 0, 16, "GL_EXT_texture_compression_s3tc"},
    {GL_COMPRESSED_RGBA_S3TC_DXT5_EXT, GL_RGBA, GL_UNSIGNED_BYTE, 0, 16, "GL_EXT_texture_compression_s3tc"},
    {GL_COMPRESSED_RGBA_BPTC_UNORM, GL_RGBA, GL_UNSIGNED_BYTE, 0, 16, "GL_ARB_texture_compression_bptc"},
    {GL_COMPRESSED_SRGB_ALPHA_BPTC_UNORM, GL_RGBA, GL_UNSIGNED_BYTE, 0, 16, "GL_ARB_texture_compression_bptc"},
    {GL_DEPTH_COMPONENT16, GL_DEPTH_COMPONENT, GL_UNSIGNED_SHORT, 2},
    {GL_DEPTH24_STENCIL8, GL_DEPTH_STENCIL, GL_UNSIGNED_INT_24_8, 4},
    {GL_DEPTH_COMPONENT32F, GL_DEPTH_COMPONENT, GL_FLOAT, 4},
};
static_assert(std::size(Formats) == size_t(Format::D32F) + 1);
inline const FormatRow& Row(Format format) { return Formats[size_t(format)]; }
// OpenGL 2.1 only has luminance formats for one and two channels, and they can't be rendered to.
constexpr FormatRow OldR8 = {GL_LUMINANCE8, GL_LUMINANCE, GL_UNSIGNED_BYTE, 1},
                    OldRG8 = {GL_LUMINANCE8_ALPHA8, GL_LUMINANCE_ALPHA, GL_UNSIGNED_BYTE, 2};
// Used for BGRA8 and BGRX8 on Mesa's software driver. Only with this pixel layout and no flat varyings does it fill an
// axis-aligned quad as a single rectangle, which takes at most two thirds of the time.
constexpr FormatRow MesaBGRA8 = {GL_RGBA, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, 4};
inline bool IsDepth(Format format) { return format >= Format::D16; }

constexpr GLenum Primitives[] = {GL_POINTS, GL_LINES, GL_LINE_STRIP, GL_TRIANGLES, GL_TRIANGLE_STRIP, GL_TRIANGLE_FAN};
constexpr GLenum Factors[] = {GL_ZERO,           GL_ONE,
                              GL_SRC_COLOR,      GL_ONE_MINUS_SRC_COLOR,
                              GL_SRC_ALPHA,      GL_ONE_MINUS_SRC_ALPHA,
                              GL_DST_COLOR,      GL_ONE_MINUS_DST_COLOR,
                              GL_DST_ALPHA,      GL_ONE_MINUS_DST_ALPHA,
                              GL_CONSTANT_COLOR, GL_ONE_MINUS_CONSTANT_COLOR,
                              GL_SRC1_COLOR};
constexpr GLenum Operations[] = {GL_FUNC_ADD, GL_FUNC_SUBTRACT, GL_FUNC_REVERSE_SUBTRACT, GL_MIN, GL_MAX};
constexpr GLenum Comparisons[] = {GL_NEVER,   GL_LESS,     GL_EQUAL,  GL_LEQUAL,
                                  GL_GREATER, GL_NOTEQUAL, GL_GEQUAL, GL_ALWAYS};
constexpr GLenum Addresses[] = {GL_REPEAT, GL_MIRRORED_REPEAT, GL_CLAMP_TO_EDGE, GL_CLAMP_TO_BORDER};

struct AttributeRow {
    GLint size;
    GLenum type;
    GLboolean normalized;
};
constexpr AttributeRow Attributes[] = {
    {1, GL_FLOAT, GL_FALSE},
    {2, GL_FLOAT, GL_FALSE},
    {3, GL_FLOAT, GL_FALSE},
    {4, GL_FLOAT, GL_FALSE},
    {GL_BGRA, GL_UNSIGNED_BYTE, GL_TRUE},
    {4, GL_UNSIGNED_BYTE, GL_FALSE},
    {4, GL_UNSIGNED_BYTE, GL_TRUE},
    {2, GL_SHORT, GL_FALSE},
    {2, GL_SHORT, GL_TRUE},
    {2, GL_UNSIGNED_SHORT, GL_FALSE},
    {2, GL_UNSIGNED_SHORT, GL_TRUE},
};

}  // namespace platform::gpu
