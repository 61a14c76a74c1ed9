// Images of 1280 x 720 pixels: conversion on one thread, filters on all cores.
#include "common.h"

#include <libyuv.h>

#include <cstring>
#include <functional>
#include <opencv2/imgproc.hpp>

#include "image/filter.h"
#include "image/yuv.h"

namespace {

using namespace library;
constexpr int W = 1280, H = 720;

BaseImage noise(const ColorFormat& format) {
    BaseImage image = MakeBaseImage(W, H, format);
    bench::Random random;
    for (int i = 0; i < H * image.pitch; i++) image.pixels[i] = uint8_t(random() >> 8);
    return image;
}
const BaseImage argb = noise(ARGB32), xrgb = noise(XRGB32), rgb = noise(RGB24);
BaseImage target = MakeBaseImage(W, H, ARGB32), reversed = MakeBaseImage(W, H, ABGR32);
const std::vector<uint8_t> movie(W* H * 3 / 2, 99);

cv::Mat matrix(const ImageView& image) {
    return {image.height, image.width, CV_8UC4, image.pixels, size_t(image.pitch)};
}

void add(const char* name, std::function<void()> work) {
    benchmark::RegisterBenchmark(name,
                                 [work](benchmark::State& state) {
                                     work();
                                     for (auto _ : state) work();
                                     bench::rate(state, "Mpixel/s", W * H / 1e6);
                                 })
        ->Unit(benchmark::kMillisecond)
        ->UseRealTime();
}

void addFilter(const std::string& name, const GraphFilter& filter) {
    add((name + "/own").c_str(), [filter] { FilterBaseImage(argb, target, filter); });
    // What a filter may take at most: 5 ms.
    benchmark::RegisterBenchmark((name + "/5 ms (limit)").c_str(),
                                 [](benchmark::State& state) {
                                     for (auto _ : state) state.SetIterationTime(0.005);
                                     bench::rate(state, "Mpixel/s", W * H / 1e6);
                                 })
        ->UseManualTime()
        ->Iterations(1);
}

}  // namespace

int main(int argc, char** argv) {
    const auto copy = [] { std::memcpy(target.pixels, argb.pixels, size_t(W) * H * 4); };
    add("32 bits, red and blue change places/memcpy", copy);
    add("32 bits, red and blue change places/libyuv",
        [] { libyuv::ARGBToABGR(argb.pixels, W * 4, target.pixels, W * 4, W, H); });
    add("32 bits, red and blue change places/own", [] { BltWholeBaseImage(argb, reversed); });
    add("32 bits get their alpha/memcpy", copy);
    add("32 bits get their alpha/own", [] { BltWholeBaseImage(xrgb, target); });
    add("24 to 32 bits/memcpy", copy);
    add("24 to 32 bits/libyuv", [] { libyuv::RGB24ToARGB(rgb.pixels, W * 3, target.pixels, W * 4, W, H); });
    add("24 to 32 bits/own", [] { BltWholeBaseImage(rgb, target); });

    const uint8_t *y = movie.data(), *u = y + W * H, *v = u + W * H / 4;
    add("movie frame/libyuv", [=] { libyuv::I420ToARGB(y, W, u, W / 2, v, W / 2, target.pixels, W * 4, W, H); });
    add("movie frame/own", [=] {
        ConvertYuvToBaseImage({.width = W, .height = H, .y = {y, W}, .u = {u, W / 2}, .v = {v, W / 2}}, target);
    });

    add("Invert/OpenCV", [] { cv::bitwise_not(matrix(argb), matrix(target)); });
    addFilter("Invert", Invert{});
    add("Level/OpenCV",
        [table = cv::Mat(1, 256, CV_8UC1, cv::Scalar(7))] { cv::LUT(matrix(argb), table, matrix(target)); });
    addFilter("Level", Level{.minimum = 10, .maximum = 200, .gamma = 120});
    add("Hsb/OpenCV, only there and back", [hsl = cv::Mat(), back = cv::Mat()]() mutable {
        cv::cvtColor(matrix(argb), hsl, cv::COLOR_BGR2HLS);
        cv::cvtColor(hsl, back, cv::COLOR_HLS2BGR);
    });
    addFilter("Hsb", Hsb{.hue = 30, .saturation = 20, .brightness = 10});
    for (int reach : {8, 16, 32}) {
        const std::string name = "Gauss " + std::to_string(reach);
        const int taps = 4 * (reach / 2 - 1) + 1;
        add((name + "/OpenCV").c_str(), [taps] {
            cv::GaussianBlur(matrix(argb), matrix(target), {taps, taps}, 3, 3, cv::BORDER_REPLICATE);
        });
        addFilter(name, Gauss{reach, 800});
    }
    return bench::run(argc, argv);
}
