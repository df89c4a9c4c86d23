// The feather of a raw mask, and an ellipse that is turned as a ready plane.
#include <opencv2/imgproc.hpp>

#include "peers.h"

namespace pixora::peers {
namespace {

double Feather() {
    const cv::Mat plane = Noise(6000, 4000, CV_8UC1);
    cv::Mat mask(plane.size(), plane.type());
    return BestMilliseconds([&] { cv::blur(plane, mask, {301, 301}); });
}

double TurnedEllipse() {
    const cv::Mat upright = Noise(5600, 3600, CV_16UC1);
    cv::Mat mask(4000, 6000, CV_16UC1);
    const cv::Mat turn =
        cv::getRotationMatrix2D({2800, 1800}, -30, 1) + (cv::Mat_<double>(2, 3) << 0, 0, 200, 0, 0, 200);
    return BestMilliseconds([&] { cv::warpAffine(upright, mask, turn, mask.size()); });
}

const Peer kPeers[] = {
    {"Mask/raw/100", "cv::blur", Feather},
    {"Mask/ellipse", "cv::warpAffine", TurnedEllipse},
};

}  // namespace
}  // namespace pixora::peers
