#include <opencv2/imgproc.hpp>

#include "peers.h"

namespace pixora::peers {
namespace {

// A megapixel to HSV and back on one thread, in parts that stay in the cache.
double HsvRows() {
    const cv::Mat source = Noise(1024, 1);
    cv::Mat floats, hsv, result;
    return BestMilliseconds([&] {
        for (int part = 0; part < 1024; ++part) {
            source.convertTo(floats, CV_32F, 1.0 / 65535);
            cv::cvtColor(floats, hsv, cv::COLOR_BGR2HSV);
            cv::cvtColor(hsv, floats, cv::COLOR_HSV2BGR, 4);
            floats.convertTo(result, CV_16U, 65535);
        }
    });
}

const Peer kPeers[] = {{"Hsv/rows", "cv::cvtColor", HsvRows}};

}  // namespace
}  // namespace pixora::peers
