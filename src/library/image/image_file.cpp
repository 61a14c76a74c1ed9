#include "library/image/image_file.h"

#include <algorithm>
#include <array>
#include <string>

#include "library/core/log.h"
#include "library/files/streams.h"
#include "library/image/convert.h"
#include "library/image/readers.h"

namespace library {

namespace {

Result<void> WriteEncoded(std::string_view path, const std::vector<uint8_t>& file) {
    if (file.empty()) return Error{"The image can't be encoded in this file format"};
    return WriteWholeFile(path, std::as_bytes(std::span(file)));
}

std::optional<Image> Decode(std::span<const std::byte> file) {
    const ByteReader reader({reinterpret_cast<const uint8_t*>(file.data()), file.size()});
    // TGA has no signature, so it is tried after the common formats.
    for (const auto read : {ReadBMP, ReadJPEG, ReadPNG, ReadTGA, ReadDDS, ReadTIFF, ReadBGRA, ReadDBIM})
        if (auto image = read(reader)) return image;
    return {};
}

// Uses the red channel of `alpha` as the alpha of `image`, unless it already has alpha.
Result<void> ApplyAlpha(Image& image, const ImageView& alpha) {
    if (image.format.HasAlpha()) return {};
    if (alpha.width != image.width || alpha.height != image.height)
        return Error{"The alpha image is not the same size as the image"};
    const Image values = ConvertedCopy(alpha, XRGB32);
    Image result = MakeImage(image.width, image.height, ARGB32);
    if (!values || !result) return Error{"Not enough memory for the image"};
    ConvertPixels({.source = image, .target = result, .area = image.Bounds(), .alpha = &values});
    image = std::move(result);
    return {};
}

}  // namespace

Result<Image> LoadImage(std::span<const std::byte> file, const ImageOptions& options, std::string_view path) {
    auto image = Decode(file);
    if (!image) return Error{"The file is not an image, or is corrupt"};
    std::optional<std::vector<std::byte>> alphaFile;
    std::string alphaName = "The alpha image";
    if (options.alphaFile && options.alphaImage.empty() && !path.empty()) {
        const size_t extensionAt = std::min(path.rfind('.'), path.size());
        alphaName = std::string(path.substr(0, extensionAt)) + "_a" + std::string(path.substr(extensionAt));
        alphaFile = LoadOptionalFile(alphaName);
    }
    if (const auto alpha = Decode(alphaFile ? *alphaFile : options.alphaImage)) {
        if (const auto applied = ApplyAlpha(*image, *alpha); !applied) return applied.GetError();
    } else if (alphaFile || !options.alphaImage.empty()) {  // not fatal: the image is usable without it
        (void)Report({alphaName + ": The file is not an image, or is corrupt"});
    }
    if (options.mirrored && !MirrorImage(*image)) return Error{"The image can't be mirrored"};
    if (options.premultiplied)
        if (const auto premultiplied = PremultiplyAlpha(*image); !premultiplied) return premultiplied.GetError();
    if (options.mirrored || options.premultiplied) image->mipMapCount = 0, image->cubeMap = false;
    return *std::move(image);
}

Result<Image> LoadImage(std::string_view path, const ImageOptions& options) {
    const auto file = LoadWholeFile(path);
    return file ? LoadImage(*file, options, path) : file.GetError();
}

bool HasImageSignature(std::span<const std::byte> file) {
    using namespace std::string_view_literals;
    const ByteReader reader({reinterpret_cast<const uint8_t*>(file.data()), file.size()});
    return std::ranges::any_of(std::array{"BM"sv, "\xFF\xD8"sv, "\x89PNG"sv, "DDS "sv, "II*\0"sv, "MM\0*"sv},
                               [&](std::string_view signature) { return reader.StartsWith(signature); });
}

Result<void> WritePNG(std::string_view path, const ImageView& image, int level) {
    return WriteEncoded(path, EncodePNG(image, level));
}
Result<void> WriteJPEG(std::string_view path, const ImageView& image, int quality) {
    return WriteEncoded(path, EncodeJPEG(image, quality));
}
Result<void> WriteBMP(std::string_view path, const ImageView& image) { return WriteEncoded(path, EncodeBMP(image)); }
Result<void> WriteDDS(std::string_view path, const Image& image) { return WriteEncoded(path, EncodeDDS(image)); }

bool HasRows(const ByteReader& file, int height, size_t rowBytes, size_t usedBytes) {
    return height > 0 && usedBytes <= rowBytes && rowBytes * (height - 1) + usedBytes <= file.Remaining();
}

bool ReadRows(ByteReader& file, const ImageView& image, size_t rowBytes) {
    const size_t used = size_t(image.width) * image.format.bytesPerPixel;
    if (!HasRows(file, image.height, rowBytes, used)) return false;
    for (int y = 0; y < image.height; ++y)
        std::copy_n(file.Take(std::min(rowBytes, file.Remaining())).begin(), used, image.Row(y));
    return true;
}

}  // namespace library
