// The work of Resize/linear, Resize/lanczos, Sample/bilinear, Transform/srgb8_to_romm and RenderPhoto, done
// by OpenCV and Little CMS on eight threads. `best_ms` is the fastest run.
#include <benchmark/benchmark.h>
#include <lcms2.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdint>
#include <opencv2/core.hpp>
#include <opencv2/imgproc.hpp>
#include <thread>
#include <vector>

namespace {

constexpr int kThreads = 8;

template <class F>
void Measure(benchmark::State& state, F run) {
    cv::setNumThreads(kThreads);
    double best = 1e9;
    for (auto _ : state) {
        const auto start = std::chrono::steady_clock::now();
        run();
        const double seconds =
            std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
        state.SetIterationTime(seconds);
        best = std::min(best, seconds);
    }
    state.counters["best_ms"] = best * 1e3;
}

cv::Mat Noise(int width, int height) {
    cv::Mat picture(height, width, CV_16UC4);
    cv::randu(picture, 0, 65536);
    return picture;
}

void Resize(benchmark::State& state, int interpolation) {
    const cv::Mat source = Noise(4000, 3000);
    cv::Mat destination(1110, 1480, CV_16UC4);
    Measure(state, [&] { cv::resize(source, destination, destination.size(), 0, 0, interpolation); });
}
BENCHMARK_CAPTURE(Resize, linear, cv::INTER_LINEAR)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Resize, lanczos, cv::INTER_LANCZOS4)->UseManualTime()->Unit(benchmark::kMillisecond);

void Rotate(benchmark::State& state) {
    const cv::Mat source = Noise(6000, 4000);
    cv::Mat destination(2200, 3000, CV_16UC4);
    const cv::Mat turn = (cv::Mat_<double>(2, 3) << 0.992546, -0.121869, 200, 0.121869, 0.992546, 100);
    Measure(state, [&] {
        cv::warpAffine(source, destination, turn, destination.size(),
                       cv::INTER_LINEAR | cv::WARP_INVERSE_MAP);
    });
}
BENCHMARK(Rotate)->Name("Sample/bilinear")->UseManualTime()->Unit(benchmark::kMillisecond);

// 12 megapixels of 8-bit sRGB into linear 16-bit ProPhoto.
void Transform(benchmark::State& state) {
    constexpr size_t kPixels = 12'000'000;
    const cmsCIExyY white{0.3457, 0.3585, 1};
    const cmsCIExyYTRIPLE primaries{{0.7347, 0.2653, 1}, {0.1596, 0.8404, 1}, {0.0366, 0.0001, 1}};
    cmsToneCurve* line = cmsBuildGamma(nullptr, 1.0);
    cmsToneCurve* const lines[] = {line, line, line};
    const cmsHPROFILE from = cmsCreate_sRGBProfile();
    const cmsHPROFILE to = cmsCreateRGBProfile(&white, &primaries, lines);
    const cmsHTRANSFORM transform = cmsCreateTransform(from, TYPE_BGRA_8, to, TYPE_BGRA_16,
                                                       INTENT_RELATIVE_COLORIMETRIC, cmsFLAGS_NOCACHE);
    std::vector<uint8_t> source(4 * kPixels);
    std::vector<uint16_t> destination(4 * kPixels);
    for (size_t i = 0; i < source.size(); ++i) source[i] = static_cast<uint8_t>(i * 2654435761u >> 24);
    Measure(state, [&] {
        std::vector<std::jthread> threads;
        for (size_t i = 0; i < kThreads; ++i) {
            threads.emplace_back([&, i] {
                constexpr size_t kShare = kPixels / kThreads;
                cmsDoTransform(transform, &source[4 * kShare * i], &destination[4 * kShare * i], kShare);
            });
        }
    });
    cmsDeleteTransform(transform);
    cmsCloseProfile(to);
    cmsCloseProfile(from);
    cmsFreeToneCurve(line);
}
BENCHMARK(Transform)->Name("Transform/srgb8_to_romm")->UseManualTime()->Unit(benchmark::kMillisecond);

// White balance, exposure, tone, saturation and sharpness of a 24-megapixel photo with 8 bits, each step as
// OpenCV offers it: nothing keeps the hue.
void RenderPhoto(benchmark::State& state) {
    cv::Mat photo(4000, 6000, CV_8UC3), small(40, 60, CV_8UC3), result(photo.size(), photo.type());
    cv::randu(small, 0, 256);
    cv::resize(small, photo, photo.size(), 0, 0, cv::INTER_CUBIC);
    cv::Mat decode(1, 256, CV_16U), encode(1, 256, CV_8U);
    for (int i = 0; i < 256; ++i) {
        decode.at<uint16_t>(i) = cv::saturate_cast<uint16_t>(65535 * std::pow(i / 255.0, 2.2));
        encode.at<uint8_t>(i) = cv::saturate_cast<uint8_t>(255 * std::pow(i / 255.0, 0.9));
    }
    const cv::Matx33f balance(0.8f, 0.1f, 0.1f, 0, 1, 0, 0.1f, 0, 1.1f);
    const cv::Matx34f saturation(1, 0, 0, 0, 0, 1.1f, 0, 0, 0, 0, 1.1f, 0);
    // Most of these calls use one thread, so each thread takes bands of the photo.
    constexpr int kRows = 50;
    Measure(state, [&] {
        cv::parallel_for_({0, photo.rows / kRows}, [&](const cv::Range& bands) {
            cv::Mat linear, balanced, toned, lab, luma, blurred;
            for (int i = bands.start; i < bands.end; ++i) {
                const cv::Range rows(i * kRows, (i + 1) * kRows);
                cv::LUT(photo.rowRange(rows), decode, linear);
                cv::transform(linear, balanced, balance);
                balanced.convertTo(toned, CV_32F, 1.3 / 65535);
                cv::sqrt(toned, toned);
                cv::cvtColor(toned, lab, cv::COLOR_LBGR2Lab);
                cv::transform(lab, lab, saturation);
                cv::extractChannel(lab, luma, 0);
                cv::GaussianBlur(luma, blurred, cv::Size(11, 11), 0);
                cv::addWeighted(luma, 1.2, blurred, -0.2, 0, luma);
                cv::insertChannel(luma, lab, 0);
                cv::cvtColor(lab, toned, cv::COLOR_Lab2LBGR);
                toned.convertTo(balanced, CV_8U, 255);
                cv::LUT(balanced, encode, result.rowRange(rows));
            }
        });
    });
}
BENCHMARK(RenderPhoto)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
