// Noise removal. Both peers take 8 bits only.
#include <opencv2/imgproc.hpp>
#include <opencv2/photo.hpp>

#include "peers.h"

namespace pixora::peers {
namespace {

cv::Mat GrainyGrey(int width, int height) {
    cv::Mat picture(height, width, CV_8UC3);
    cv::randn(picture, cv::Scalar::all(128), cv::Scalar::all(10));
    return picture;
}

double Bilateral() {
    const cv::Mat source = GrainyGrey(6000, 4000);
    cv::Mat destination(source.size(), source.type());
    return BestMilliseconds([&] { cv::bilateralFilter(source, destination, 7, 45, 2); });
}

// Too slow to wait for, so one megapixel stands for each of the 24.
double NonLocalMeans() {
    const cv::Mat source = GrainyGrey(1000, 1000);
    cv::Mat destination(source.size(), source.type());
    return 24 * BestMilliseconds([&] { cv::fastNlMeansDenoisingColored(source, destination, 5, 10); });
}

const Peer kPeers[] = {
    {"Denoise/both/8", "cv::bilateralFilter", Bilateral},
    {"Denoise/both/8", "cv::fastNlMeansDenoisingColored", NonLocalMeans},
};

}  // namespace
}  // namespace pixora::peers
