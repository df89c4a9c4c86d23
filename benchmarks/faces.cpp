// The warp area of a large face, with ready maps.
#include <opencv2/imgproc.hpp>

#include "peers.h"

namespace pixora::peers {
namespace {

double Remap() {
    const cv::Mat area = Noise(2004, 2640);
    cv::Mat positions(area.size(), CV_32FC2), whole, fractions, warped;
    positions.forEach<cv::Point2f>([](cv::Point2f& position, const int* at) {
        // The bulge follows an ellipse around (1002, 1224). On its outline distance is 1 and the
        // offset grows by 0.1, so x 1622 reads at 1684; at distance 0.75 or 1.25 the shift has
        // faded to 0.
        const cv::Point2f own(at[1], at[0]), offset = own - cv::Point2f(1002, 1224);
        const float distance = std::hypot(offset.x / 620, offset.y / 912);
        position = own + offset * std::max(0.0f, 0.1f - 0.4f * std::abs(distance - 1));
    });
    // Fixed-point maps are made once, outside the timed run.
    cv::convertMaps(positions, {}, whole, fractions, CV_16SC2);
    return BestMilliseconds(
        [&] { cv::remap(area, warped, whole, fractions, cv::INTER_LINEAR, cv::BORDER_REPLICATE); });
}

const Peer kPeers[] = {{"Face/kernel", "cv::remap", Remap}};

}  // namespace
}  // namespace pixora::peers
