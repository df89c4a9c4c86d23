/*
 * Times a single-threaded-looking chain of OpenCV calls that finds the brightest and darkest
 * pixels by luma and paints them in two flat colours, for 8 and 16 bits.
 */
#include "peers.h"

namespace pixora::peers {
namespace {

// In place, so without the copy that ours makes.
double ExposureWarning(int type, double white) {
    cv::Mat picture = Noise(6000, 4000, type), luma, over, under;
    return BestMilliseconds([&] {
        cv::transform(picture, luma, cv::Matx14f(0.11f, 0.59f, 0.3f, 0));
        // With white at 255 the limits are 242.25 and 12.75, so luma 243 and up counts as over, 12
        // and below as under.
        cv::compare(luma, 0.95 * white, over, cv::CMP_GE);
        cv::compare(luma, 0.05 * white, under, cv::CMP_LE);
        picture.setTo(cv::Scalar(0, 0, white, white), over);
        picture.setTo(cv::Scalar(white, 0, 0, white), under);
    });
}

const Peer kPeers[] = {
    {"ExposureWarning/8", "cv::transform, cv::compare, setTo", [] { return ExposureWarning(CV_8UC4, 255); }},
    {"ExposureWarning/16", "cv::transform, cv::compare, setTo",
     [] { return ExposureWarning(CV_16UC4, 65535); }},
};

}  // namespace
}  // namespace pixora::peers
