#include <opencv2/imgproc.hpp>
#include <vector>

#include "peers.h"

namespace pixora::peers {
namespace {

// Only the resamplings of the filter: no sample images, no blending, no colours.
double Pyramids() {
    constexpr int kLevels = 8, kPlanes = 5;
    std::vector<cv::Mat> levels(kLevels), expanded(kLevels);
    levels[0] = Noise(6000, 4000, CV_32FC1);
    return BestMilliseconds([&] {
        for (int plane = 0; plane < kPlanes; ++plane) {
            for (int l = 1; l < kLevels; ++l) cv::pyrDown(levels[l - 1], levels[l]);
            for (int l = kLevels - 1; l > 0; --l) cv::pyrUp(levels[l], expanded[l - 1], levels[l - 1].size());
        }
    });
}

// With one weight for all tones.
double Clarity() {
    const cv::Mat picture = Noise(6000, 4000);
    cv::Mat blur, result;
    return BestMilliseconds([&] {
        cv::blur(picture, blur, {125, 125});
        cv::addWeighted(picture, 1.25, blur, -0.25, 0, result);
    });
}

// Three channels, without gamma and without the largest of them.
double Histogram() {
    const cv::Mat picture = Noise(6000, 4000);
    const int bins = 256;
    const float range[] = {0, 65536}, *ranges = range;
    cv::Mat counts;
    return BestMilliseconds([&] {
        for (const int channel : {0, 1, 2})
            cv::calcHist(&picture, 1, &channel, {}, counts, 1, &bins, &ranges);
    });
}

const Peer kPeers[] = {
    {"Light/8/8", "cv::pyrDown, cv::pyrUp", Pyramids},
    {"Clarity/8/cached:0", "cv::blur, cv::addWeighted", Clarity},
    {"Histogram/straight/8", "cv::calcHist", Histogram},
};

}  // namespace
}  // namespace pixora::peers
