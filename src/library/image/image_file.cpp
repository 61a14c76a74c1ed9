#include "image/image_file.h"

#include <algorithm>
#include <array>

#include "files/streams.h"
#include "image/readers.h"

namespace library {

namespace {

int WriteEncoded(std::string_view path, const std::vector<uint8_t>& file) {
    return !file.empty() && WriteWholeFile(path, std::as_bytes(std::span(file))) ? 0 : -1;
}

}  // namespace

std::optional<BaseImage> LoadBaseImage(std::span<const std::byte> file) {
    const ByteReader reader({reinterpret_cast<const uint8_t*>(file.data()), file.size()});
    // TGA has no signature: it stands behind those that are common.
    for (const auto read : {ReadBMP, ReadJPEG, ReadPNG, ReadTGA, ReadDDS, ReadTIFF, ReadBGRA, ReadDBIM})
        if (auto image = read(reader)) return image;
    return {};
}

bool BeginsLikeImage(std::span<const std::byte> file) {
    using namespace std::string_view_literals;
    const ByteReader reader({reinterpret_cast<const uint8_t*>(file.data()), file.size()});
    return std::ranges::any_of(std::array{"BM"sv, "\xFF\xD8"sv, "\x89PNG"sv, "DDS "sv, "II*\0"sv, "MM\0*"sv},
                               [&](std::string_view signature) { return reader.StartsWith(signature); });
}

int WriteBaseImageAsPNG(std::string_view path, const ImageView& image, int level) {
    return WriteEncoded(path, EncodePNG(image, level));
}
int WriteBaseImageAsJPEG(std::string_view path, const ImageView& image, int quality) {
    return WriteEncoded(path, EncodeJPEG(image, quality));
}
int WriteBaseImageAsBMP(std::string_view path, const ImageView& image) { return WriteEncoded(path, EncodeBMP(image)); }
int WriteBaseImageAsDDS(std::string_view path, const BaseImage& image) { return WriteEncoded(path, EncodeDDS(image)); }

bool HasRows(const ByteReader& file, int height, size_t rowBytes, size_t usedBytes) {
    return height > 0 && usedBytes <= rowBytes && rowBytes * (height - 1) + usedBytes <= file.Left();
}

bool ReadRows(ByteReader& file, const ImageView& image, size_t rowBytes) {
    const size_t used = size_t(image.width) * image.format.bytesPerPixel;
    if (!HasRows(file, image.height, rowBytes, used)) return false;
    for (int y = 0; y < image.height; ++y)
        std::copy_n(file.Take(std::min(rowBytes, file.Left())).begin(), used, image.Row(y));
    return true;
}

BaseImage ConvertedCopy(const ImageView& image, const ColorFormat& format) {
    BaseImage copy = MakeBaseImage(image.width, image.height, format);
    return copy && BltWholeBaseImage(image, copy) == 0 ? std::move(copy) : BaseImage();
}

}  // namespace library
