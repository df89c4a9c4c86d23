#include <cstdlib>
#include <opencv2/core/ocl.hpp>
#include <opencv2/imgproc.hpp>
#include <stdexcept>

#include "peers.h"

namespace pixora::peers {
namespace {

// On the same kind of device as ours, with the planes already there.
double BoxBlur() {
    setenv("OPENCV_OPENCL_DEVICE", ":CPU:", true);
    cv::ocl::setUseOpenCL(true);
    if (!cv::ocl::useOpenCL()) throw std::runtime_error("no OpenCL device");
    cv::UMat plane, blur;
    Noise(6000, 4000, CV_16UC1).copyTo(plane);
    return BestMilliseconds([&] {
        cv::boxFilter(plane, blur, -1, {25, 25});
        cv::ocl::finish();
    });
}

const Peer kPeers[] = {{"OpenCL/BoxBlur/12", "cv::boxFilter on a cv::UMat", BoxBlur}};

}  // namespace
}  // namespace pixora::peers
