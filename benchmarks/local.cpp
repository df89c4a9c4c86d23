// The two blurs of skin smoothing, without all that comes before and after them.
#include <opencv2/imgproc.hpp>

#include "peers.h"

namespace pixora::peers {
namespace {

double TwoGaussians() {
    const cv::Mat plane = Noise(6000, 4000, CV_16UC1);
    cv::Mat fine, coarse;
    const auto blur = [](const cv::Mat& in, cv::Mat& out, int radius) {
        cv::GaussianBlur(in, out, {2 * radius + 1, 2 * radius + 1}, radius / 4.354);
    };
    return BestMilliseconds([&] {
        for (int channel = 0; channel < 3; ++channel) {
            blur(plane, fine, 8);
            blur(fine, coarse, 100);
        }
    });
}

const Peer kPeers[] = {{"Local/skin_smoothing/whole/8", "cv::GaussianBlur", TwoGaussians}};

}  // namespace
}  // namespace pixora::peers
