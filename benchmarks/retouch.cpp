// Poisson cloning. The peer takes 8 bits only.
#include <opencv2/imgproc.hpp>
#include <opencv2/photo.hpp>

#include "peers.h"

namespace pixora::peers {
namespace {

// Its time depends on the size alone, so noise will do.
template <int kRadius>
double SeamlessClone() {
    constexpr int kSide = 2 * kRadius + 5;
    const cv::Point centre(kSide / 2, kSide / 2);
    const cv::Mat source = Noise(kSide, kSide, CV_8UC3), destination = Noise(kSide, kSide, CV_8UC3);
    cv::Mat mask(kSide, kSide, CV_8UC1), result;
    return BestMilliseconds([&] {
        mask = 0;  // the call writes into it
        cv::circle(mask, centre, kRadius, 255, cv::FILLED);
        cv::seamlessClone(source, destination, mask, centre, result, cv::NORMAL_CLONE);
    });
}

const Peer kPeers[] = {
    {"Spot/heal/20", "cv::seamlessClone", SeamlessClone<20>},
    {"Spot/heal/100", "cv::seamlessClone", SeamlessClone<100>},
    {"Spot/heal/300", "cv::seamlessClone", SeamlessClone<300>},
    {"Object/seamless/1000", "cv::seamlessClone", SeamlessClone<500>},
};

}  // namespace
}  // namespace pixora::peers
