// A smooth field that moves every pixel, as two ready maps.
#include <cmath>
#include <opencv2/imgproc.hpp>

#include "peers.h"

namespace pixora::peers {
namespace {

double Remap() {
    const cv::Mat picture = Noise(6000, 4000);
    cv::Mat_<float> mapX(picture.size()), mapY(picture.size());
    mapX.forEach([](float& x, const int* at) { x = at[1] + 160 * std::sin(at[0] / 600.0f); });
    mapY.forEach([](float& y, const int* at) { y = at[0] + 160 * std::cos(at[1] / 800.0f); });
    cv::Mat result(picture.size(), picture.type());
    return BestMilliseconds(
        [&] { cv::remap(picture, result, mapX, mapY, cv::INTER_CUBIC, cv::BORDER_REPLICATE); });
}

const Peer kPeers[] = {{"Warp/apply/8", "cv::remap", Remap}};

}  // namespace
}  // namespace pixora::peers
