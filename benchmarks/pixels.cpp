// Resampling and colour conversion.
#include <lcms2.h>

#include <cstdint>
#include <opencv2/imgproc.hpp>
#include <thread>
#include <vector>

#include "peers.h"

namespace pixora::peers {
namespace {

template <int kInterpolation>
double Resize() {
    const cv::Mat source = Noise(4000, 3000);
    // Rows come before columns here, so this is 1480 by 1110, a scale of 0.37.
    cv::Mat destination(1110, 1480, CV_16UC4);
    return BestMilliseconds(
        [&] { cv::resize(source, destination, destination.size(), 0, 0, kInterpolation); });
}

double Rotate() {
    const cv::Mat source = Noise(6000, 4000);
    cv::Mat destination(2200, 3000, CV_16UC4);
    // A turn by 7 degrees. WARP_INVERSE_MAP makes OpenCV take it as leading from destination to
    // source, so pixel (0, 0) reads at (200, 100); without the flag the matrix would be inverted
    // first.
    const cv::Mat turn = (cv::Mat_<double>(2, 3) << 0.992546, -0.121869, 200, 0.121869, 0.992546, 100);
    return BestMilliseconds([&] {
        cv::warpAffine(source, destination, turn, destination.size(),
                       cv::INTER_LINEAR | cv::WARP_INVERSE_MAP);
    });
}

// 12 megapixels of 8-bit sRGB into linear 16-bit ProPhoto.
double Transform() {
    constexpr size_t kPixels = 12'000'000;
    const cmsCIExyY white{0.3457, 0.3585, 1};
    const cmsCIExyYTRIPLE primaries{{0.7347, 0.2653, 1}, {0.1596, 0.8404, 1}, {0.0366, 0.0001, 1}};
    // Gamma 1 makes the target linear. One curve serves all three channels and is therefore freed
    // once.
    cmsToneCurve* line = cmsBuildGamma(nullptr, 1.0);
    cmsToneCurve* const lines[] = {line, line, line};
    const cmsHPROFILE from = cmsCreate_sRGBProfile();
    const cmsHPROFILE to = cmsCreateRGBProfile(&white, &primaries, lines);
    // All threads share this transform, and cmsFLAGS_NOCACHE makes it keep no last pixel between
    // conversions.
    const cmsHTRANSFORM transform = cmsCreateTransform(from, TYPE_BGRA_8, to, TYPE_BGRA_16,
                                                       INTENT_RELATIVE_COLORIMETRIC, cmsFLAGS_NOCACHE);
    std::vector<uint8_t> source(4 * kPixels);
    std::vector<uint16_t> destination(4 * kPixels);
    // The cast keeps bits 24 to 31 of the product: 158 for i = 1 and 60 for i = 2, so neighbours
    // differ widely.
    for (size_t i = 0; i < source.size(); ++i) source[i] = static_cast<uint8_t>(i * 2654435761u >> 24);
    const double time = BestMilliseconds([&] {
        // The vector joins its threads when the run ends, so starting and waiting for them is part
        // of the time.
        std::vector<std::jthread> threads;
        for (size_t i = 0; i < kThreads; ++i) {
            threads.emplace_back([&, i] {
                // 12 million pixels divide evenly into 8 shares of 1.5 million; a remainder would
                // be left unconverted. Offsets count channels, so thread 1 starts at element
                // 6000000.
                constexpr size_t kShare = kPixels / kThreads;
                cmsDoTransform(transform, &source[4 * kShare * i], &destination[4 * kShare * i], kShare);
            });
        }
    });
    cmsDeleteTransform(transform);
    cmsCloseProfile(to);
    cmsCloseProfile(from);
    cmsFreeToneCurve(line);
    return time;
}

const Peer kPeers[] = {
    {"Resize/linear/8", "cv::resize", Resize<cv::INTER_LINEAR>},
    {"Resize/lanczos/8", "cv::resize", Resize<cv::INTER_LANCZOS4>},
    {"Sample/bilinear/8", "cv::warpAffine", Rotate},
    {"Transform/srgb8_to_romm/8", "cmsDoTransform", Transform},
};

}  // namespace
}  // namespace pixora::peers
