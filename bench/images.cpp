// Conversions, filters and blends of 1280 x 720 images. Each library uses its default number of threads.
// Cheap operations are memory-bound, so all implementations use the same buffers, and blends work in place.
#include "common.h"

#include <libyuv.h>
#include <pixman.h>

extern "C" {
#include <libswscale/swscale.h>
}

#include <cstring>
#include <functional>
#include <memory>
#include <opencv2/imgproc.hpp>

#include "library/image/filter.h"
#include "library/image/yuv.h"

namespace {

using namespace library;
constexpr int W = 1280, H = 720;

Image MakeNoise(const ColorFormat& format) {
    Image image = MakeImage(W, H, format);
    bench::Random random;
    for (int i = 0; i < H * image.pitch; i++) image.pixels[i] = uint8_t(random() >> 8);
    return image;
}
const Image argb = MakeNoise(ARGB32), second = MakeNoise(ARGB32), rgb = MakeNoise(RGB24);
Image target = MakeImage(W, H, ARGB32);
Image large = MakeImage(2 * W, 2 * H, ARGB32), small = MakeImage(W / 2, H / 2, ARGB32);
const std::vector<uint8_t> yuvFrame(W* H * 3 / 2, 99);

ImageView ViewAs(const ColorFormat& format, const ImageView& image) {
    ImageView view = image;
    view.format = format;
    return view;
}
cv::Mat ToMat(const ImageView& image) {
    return {image.height, image.width, CV_8UC4, image.pixels, size_t(image.pitch)};
}

void Add(const char* name, std::function<void()> work) {
    benchmark::RegisterBenchmark(name,
                                 [work](benchmark::State& state) {
                                     work();
                                     for (auto _ : state) work();
                                     bench::SetRate(state, "Mpixel/s", W * H / 1e6);
                                 })
        ->Unit(benchmark::kMillisecond)
        ->UseRealTime();
}

void AddFilter(const std::string& name, const ImageFilter& filter, int divisor = 1) {
    ImageView result = target;
    result.width /= divisor, result.height /= divisor, result.pitch /= divisor;
    Add((name + "/own").c_str(), [=]() mutable { (void)FilterImage(argb, result, filter); });
}
void AddBlend(const std::string& name, BlendType type) {
    Add((name + "/own").c_str(), [type] { (void)FilterImage(target, target, BlendOver{type}, &second); });
}

// ---- peers ----

pixman_image_t* PixmanImage(const ImageView& image) {
    return pixman_image_create_bits(PIXMAN_a8r8g8b8, image.width, image.height,
                                    reinterpret_cast<uint32_t*>(image.pixels), image.pitch);
}
void AddPixman(const std::string& name, pixman_op_t operation) {
    static pixman_image_t *source = PixmanImage(second), *result = PixmanImage(target);
    Add((name + "/pixman").c_str(),
        [operation] { pixman_image_composite32(operation, source, nullptr, result, 0, 0, 0, 0, 0, 0, W, H); });
}

void AddScales(const std::string& name, const ImageView& result, const ImageFilter& filter, int openCV, int swscale) {
    const auto to = std::make_shared<ImageView>(result);
    Add((name + "/OpenCV").c_str(), [=] {
        cv::Mat scaled = ToMat(*to);
        cv::resize(ToMat(argb), scaled, scaled.size(), 0, 0, openCV);
    });
    Add((name + "/swscale").c_str(), [=, context = (SwsContext*)nullptr]() mutable {
        if (!context)
            context = sws_getContext(W, H, AV_PIX_FMT_BGRA, to->width, to->height, AV_PIX_FMT_BGRA, swscale, nullptr,
                                     nullptr, nullptr);
        const uint8_t* from[] = {argb.pixels};
        sws_scale(context, from, &argb.pitch, 0, H, &to->pixels, &to->pitch);
    });
    Add((name + "/own").c_str(), [=] { (void)FilterImage(argb, *to, filter); });
}

}  // namespace

int main(int argc, char** argv) {
    const auto copy = [] { std::memcpy(target.pixels, argb.pixels, size_t(W) * H * 4); };
    Add("32-bit, swap red and blue/memcpy", copy);
    Add("32-bit, swap red and blue/libyuv", [] { libyuv::ARGBToABGR(argb.pixels, W * 4, target.pixels, W * 4, W, H); });
    Add("32-bit, swap red and blue/own", [] {
        ImageView reversed = ViewAs(ABGR32, target);
        CopyImage(argb, reversed);
    });
    Add("32-bit, add alpha/memcpy", copy);
    Add("32-bit, add alpha/own", [] { CopyImage(ViewAs(XRGB32, argb), target); });
    Add("24-bit to 32-bit/memcpy", copy);
    Add("24-bit to 32-bit/libyuv", [] { libyuv::RGB24ToARGB(rgb.pixels, W * 3, target.pixels, W * 4, W, H); });
    Add("24-bit to 32-bit/own", [] { CopyImage(rgb, target); });

    const uint8_t *y = yuvFrame.data(), *u = y + W * H, *v = u + W * H / 4;
    Add("YuvToRgb/libyuv", [=] { libyuv::I420ToARGB(y, W, u, W / 2, v, W / 2, target.pixels, W * 4, W, H); });
    Add("YuvToRgb/own", [=] {
        ConvertYuv({.width = W, .height = H, .y = {y, W}, .u = {u, W / 2}, .v = {v, W / 2}}, target);
    });

    Add("Invert/OpenCV", [] { cv::bitwise_not(ToMat(argb), ToMat(target)); });
    AddFilter("Invert", Invert{});
    Add("Level/OpenCV",
        [table = cv::Mat(1, 256, CV_8UC1, cv::Scalar(7))] { cv::LUT(ToMat(argb), table, ToMat(target)); });
    AddFilter("Level", Level{.minimum = 10, .maximum = 200, .gamma = 120});

    const uint8_t *from = argb.pixels, *over = second.pixels;
    uint8_t* to = target.pixels;
    Add("Multiply/libyuv", [=] { libyuv::ARGBMultiply(to, W * 4, over, W * 4, to, W * 4, W, H); });
    Add("Multiply/OpenCV", [] { cv::multiply(ToMat(target), ToMat(second), ToMat(target), 1 / 255.); });
    AddPixman("Multiply", PIXMAN_OP_MULTIPLY);
    AddBlend("Multiply", BlendType::Multiply);
    Add("Add/libyuv", [=] { libyuv::ARGBAdd(to, W * 4, over, W * 4, to, W * 4, W, H); });
    Add("Add/OpenCV", [] { cv::add(ToMat(target), ToMat(second), ToMat(target)); });
    AddPixman("Add", PIXMAN_OP_ADD);
    AddBlend("Add", BlendType::Add);
    Add("Normal/libyuv", [=] { libyuv::ARGBBlend(over, W * 4, to, W * 4, to, W * 4, W, H); });
    Add("Normal/OpenCV, constant alpha",
        [] { cv::addWeighted(ToMat(target), .4, ToMat(second), .6, 0, ToMat(target)); });
    AddPixman("Normal", PIXMAN_OP_OVER);
    AddBlend("Normal", BlendType::Normal);
    const struct {
        const char* name;
        pixman_op_t operation;
        BlendType type;
    } blends[] = {{"Screen", PIXMAN_OP_SCREEN, BlendType::Screen},
                  {"Overlay", PIXMAN_OP_OVERLAY, BlendType::Overlay},
                  {"Dodge", PIXMAN_OP_COLOR_DODGE, BlendType::Dodge},
                  {"Burn", PIXMAN_OP_COLOR_BURN, BlendType::Burn},
                  {"SoftLight", PIXMAN_OP_SOFT_LIGHT, BlendType::SoftLight},
                  {"Exclusion", PIXMAN_OP_EXCLUSION, BlendType::Exclusion}};
    for (const auto& blend : blends) {
        AddPixman(blend.name, blend.operation);
        AddBlend(blend.name, blend.type);
    }

    Add("Mono/libyuv", [=] { libyuv::ARGBGrayTo(from, W * 4, to, W * 4, W, H); });
    AddFilter("Mono", Mono{});
    Add("PremultipliedAlpha/libyuv", [=] { libyuv::ARGBAttenuate(from, W * 4, to, W * 4, W, H); });
    AddFilter("PremultipliedAlpha", PremultipliedAlpha{});
    Add("InterpolatedAlpha/libyuv", [=] { libyuv::ARGBUnattenuate(from, W * 4, to, W * 4, W, H); });
    AddFilter("InterpolatedAlpha", InterpolatedAlpha{});

    for (const int divisor : {2, 4, 8}) {
        const std::string name = "DownScale " + std::to_string(divisor);
        const int width = W / divisor, height = H / divisor;
        if (divisor < 8)  // at 8, libyuv samples only four pixels of each block
            Add((name + "/libyuv").c_str(),
                [=] { libyuv::ARGBScale(from, W * 4, W, H, to, width * 4, width, height, libyuv::kFilterBox); });
        Add((name + "/OpenCV").c_str(), [=] {
            cv::Mat smaller(height, width, CV_8UC4, to);
            cv::resize(ToMat(argb), smaller, smaller.size(), 0, 0, cv::INTER_AREA);
        });
        AddFilter(name, DownScale{divisor}, divisor);
    }
    for (const ImageView& result : {ImageView(large), ImageView(small)}) {
        const std::string name = result.width > W ? ", double size" : ", half size";
        const Size size = {result.width, result.height};
        AddScales("Bicubic" + name, result, Bicubic{size}, cv::INTER_CUBIC, SWS_BICUBIC);
        AddScales("Lanczos3" + name, result, Lanczos3{size}, cv::INTER_LANCZOS4, SWS_LANCZOS);
    }

    Add("Hsb/OpenCV, HLS round trip only", [hsl = cv::Mat(), roundTripped = cv::Mat()]() mutable {
        cv::cvtColor(ToMat(argb), hsl, cv::COLOR_BGR2HLS);
        cv::cvtColor(hsl, roundTripped, cv::COLOR_HLS2BGR);
    });
    AddFilter("Hsb", Hsb{.hue = 30, .saturation = 20, .brightness = 10});
    for (int pixelWidth : {8, 16, 32}) {
        const std::string name = "Gauss " + std::to_string(pixelWidth);
        const int taps = 4 * (pixelWidth / 2 - 1) + 1;
        Add((name + "/OpenCV").c_str(), [taps] {
            cv::GaussianBlur(ToMat(argb), ToMat(target), {taps, taps}, 3, 3, cv::BORDER_REPLICATE);
        });
        AddFilter(name, Gauss{pixelWidth, 800});
    }
    return bench::RunBenchmarks(argc, argv);
}
