// Mean blur and HDR. The first peer does not blend, and the second looks at no neighbourhood.
#include <opencv2/imgproc.hpp>
#include <opencv2/photo.hpp>

#include "peers.h"

namespace pixora::peers {
namespace {

double BlurTwice() {
    const cv::Mat source = Noise(6000, 4000);
    cv::Mat between(source.size(), source.type()), destination(source.size(), source.type());
    return BestMilliseconds([&] {
        cv::blur(source, between, {121, 121});
        cv::blur(between, destination, {121, 121});
    });
}

double Tonemap() {
    const cv::Mat source = Noise(6000, 4000, CV_32FC3);
    cv::Mat destination(source.size(), source.type());
    const auto tonemap = cv::createTonemapReinhard();
    return BestMilliseconds([&] { tonemap->process(source, destination); });
}

const Peer kPeers[] = {
    {"MeanBlur/100/8", "cv::blur, twice", BlurTwice},
    {"Hdr/50/8", "cv::TonemapReinhard", Tonemap},
};

}  // namespace
}  // namespace pixora::peers
