// JPEG reader and writer, using libjpeg.
#include <csetjmp>
#include <cstdio>
#include <cstdlib>

#include <jpeglib.h>

#include "library/core/limits.h"
#include "library/image/readers.h"

namespace library {

namespace {

// libjpeg reports errors through longjmp, so the functions that call it must have no locals with destructors.
struct ErrorHandler : jpeg_error_mgr {
    std::jmp_buf jumpBuffer;

    ErrorHandler() {
        // jpeg_std_error fills in every callback, so the replacements below must come after it.
        // Otherwise a fatal error would reach libjpeg's default handler, which exits the process.
        jpeg_std_error(this);
        error_exit = [](j_common_ptr jpeg) { std::longjmp(static_cast<ErrorHandler*>(jpeg->err)->jumpBuffer, 1); };
        output_message = [](j_common_ptr) {};
    }
};

// Every scan costs a pass over the whole image, even if it is only a few bytes long. Typical encoders write about ten.
void LimitScans(j_common_ptr jpeg) {
    constexpr int MaxScans = 100;
    if (reinterpret_cast<j_decompress_ptr>(jpeg)->input_scan_number > MaxScans) jpeg->err->error_exit(jpeg);
}

// Converts a row of CMYK pixels, which are stored inverted.
void ConvertFromCMYK(uint8_t* row, int width) {
    // With inverted ink, 255 means none, so each colour is its ink value scaled by black: black
    // 128 and cyan 255 give red 128. The result overwrites the pixel in blue, green, red order,
    // which is why all four bytes are read first.
    for (uint8_t* pixel = row; pixel < row + 4 * width; pixel += 4) {
        const int cyan = pixel[0], magenta = pixel[1], yellow = pixel[2], black = pixel[3];
        pixel[0] = uint8_t(black * yellow / 255);
        pixel[1] = uint8_t(black * magenta / 255);
        pixel[2] = uint8_t(black * cyan / 255);
        pixel[3] = 255;
    }
}

bool Decompress(jpeg_decompress_struct& jpeg, ErrorHandler& errors, jpeg_progress_mgr& progress, ByteReader& file,
                Image& image) {
    // Must come before jpeg_create_decompress, which can already report an error. The image and
    // the libjpeg structs belong to the caller, which cleans up after a jump too.
    if (setjmp(errors.jumpBuffer)) return false;
    jpeg_create_decompress(&jpeg);
    // Creation makes the memory manager and clears most of the struct, so neither this limit nor
    // `progress` can be set earlier.
    jpeg.mem->max_memory_to_use = limits::ImagePixels * 4;
    jpeg.progress = &progress;
    const auto bytes = file.TakeRest();
    jpeg_mem_src(&jpeg, bytes.data(), bytes.size());
    jpeg_read_header(&jpeg, TRUE);
    // Runs before the image is allocated. For example, 8000 x 8000 pixels need a file of at least
    // 64,000,000 / 4096 = 15,625 bytes.
    if (size_t(jpeg.image_width) * jpeg.image_height / MaxCompressionRatio > bytes.size()) return false;
    const bool gray = jpeg.jpeg_color_space == JCS_GRAYSCALE;
    const bool isCmyk = jpeg.jpeg_color_space == JCS_CMYK || jpeg.jpeg_color_space == JCS_YCCK;
    // libjpeg can turn YCCK into CMYK but not CMYK into RGB, so both are decoded as four-byte
    // CMYK, which fits the rows of an XRGB32 image, and each row is then converted in place.
    jpeg.out_color_space = gray ? JCS_GRAYSCALE : isCmyk ? JCS_CMYK : JCS_EXT_BGRA;
    image = MakeImage(int(jpeg.image_width), int(jpeg.image_height), gray ? GrayPalette : XRGB32);
    if (!image) return false;
    jpeg_start_decompress(&jpeg);
    while (jpeg.output_scanline < jpeg.output_height) {
        JSAMPROW row = image.Row(int(jpeg.output_scanline));
        jpeg_read_scanlines(&jpeg, &row, 1);
        if (isCmyk) ConvertFromCMYK(row, image.width);
    }
    jpeg_finish_decompress(&jpeg);
    return true;
}

bool Compress(jpeg_compress_struct& jpeg, ErrorHandler& errors, const ImageView& image, int quality,
              unsigned char*& file, unsigned long& size) {
    if (setjmp(errors.jumpBuffer)) return false;
    jpeg_create_compress(&jpeg);
    jpeg_mem_dest(&jpeg, &file, &size);
    jpeg.image_width = JDIMENSION(image.width);
    jpeg.image_height = JDIMENSION(image.height);
    jpeg.input_components = 3;
    jpeg.in_color_space = JCS_RGB;
    // The defaults depend on the input colour space and include a quality, so this call belongs
    // between the two settings.
    jpeg_set_defaults(&jpeg);
    jpeg_set_quality(&jpeg, quality, TRUE);
    jpeg_start_compress(&jpeg, TRUE);
    while (jpeg.next_scanline < jpeg.image_height) {
        JSAMPROW row = image.Row(int(jpeg.next_scanline));
        jpeg_write_scanlines(&jpeg, &row, 1);
    }
    jpeg_finish_compress(&jpeg);
    return true;
}

}  // namespace

std::optional<Image> ReadJPEG(ByteReader file) {
    if (!file.StartsWith("\xFF\xD8")) return {};
    Image image;
    ErrorHandler errors;
    jpeg_decompress_struct jpeg = {};
    jpeg.err = &errors;
    jpeg_progress_mgr progress = {};
    progress.progress_monitor = LimitScans;
    const bool done = Decompress(jpeg, errors, progress, file, image);
    jpeg_destroy_decompress(&jpeg);
    return done ? std::optional(std::move(image)) : std::nullopt;
}

std::vector<uint8_t> EncodeJPEG(const ImageView& image, int quality) {
    const Image rgb = ConvertedCopy(image, BGR24);
    ErrorHandler errors;
    jpeg_compress_struct jpeg = {};
    jpeg.err = &errors;
    unsigned char* bytes = nullptr;
    unsigned long size = 0;
    const bool done = rgb && Compress(jpeg, errors, rgb, quality, bytes, size);
    // Also runs if ConvertedCopy failed and Compress was skipped. The zeroed struct then has no
    // memory manager, and libjpeg has nothing to release.
    jpeg_destroy_compress(&jpeg);
    // On failure the range is empty, and so is the result. The buffer comes from malloc, not from
    // libjpeg's pools, so it outlives the call above.
    const std::vector<uint8_t> file(bytes, done ? bytes + size : bytes);
    std::free(bytes);
    return file;
}

}  // namespace library
