#include <cmath>
#include <cstdint>
#include <opencv2/imgproc.hpp>

#include "peers.h"

namespace pixora::peers {
namespace {

// White balance, exposure, tone, saturation and sharpness of a 24-megapixel photo with 8 bits, each step as
// OpenCV offers it: nothing keeps the hue.
double RenderPhoto() {
    cv::Mat photo(4000, 6000, CV_8UC3), small(40, 60, CV_8UC3), result(photo.size(), photo.type());
    cv::randu(small, 0, 256);
    cv::resize(small, photo, photo.size(), 0, 0, cv::INTER_CUBIC);
    cv::Mat decode(1, 256, CV_16U), encode(1, 256, CV_8U);
    for (int i = 0; i < 256; ++i) {
        decode.at<uint16_t>(i) = cv::saturate_cast<uint16_t>(65535 * std::pow(i / 255.0, 2.2));
        encode.at<uint8_t>(i) = cv::saturate_cast<uint8_t>(255 * std::pow(i / 255.0, 0.9));
    }
    const cv::Matx33f balance(0.8f, 0.1f, 0.1f, 0, 1, 0, 0.1f, 0, 1.1f);
    const cv::Matx34f saturation(1, 0, 0, 0, 0, 1.1f, 0, 0, 0, 0, 1.1f, 0);
    // Most of these calls use one thread, so each thread takes bands of the photo.
    constexpr int kRows = 50;
    return BestMilliseconds([&] {
        cv::parallel_for_({0, photo.rows / kRows}, [&](const cv::Range& bands) {
            cv::Mat linear, balanced, toned, lab, luma, blurred;
            for (int i = bands.start; i < bands.end; ++i) {
                const cv::Range rows(i * kRows, (i + 1) * kRows);
                cv::LUT(photo.rowRange(rows), decode, linear);
                cv::transform(linear, balanced, balance);
                balanced.convertTo(toned, CV_32F, 1.3 / 65535);
                cv::sqrt(toned, toned);
                cv::cvtColor(toned, lab, cv::COLOR_LBGR2Lab);
                cv::transform(lab, lab, saturation);
                cv::extractChannel(lab, luma, 0);
                cv::GaussianBlur(luma, blurred, cv::Size(11, 11), 0);
                cv::addWeighted(luma, 1.2, blurred, -0.2, 0, luma);
                cv::insertChannel(luma, lab, 0);
                cv::cvtColor(lab, toned, cv::COLOR_Lab2LBGR);
                toned.convertTo(balanced, CV_8U, 255);
                cv::LUT(balanced, encode, result.rowRange(rows));
            }
        });
    });
}

const Peer kPeers[] = {{"RenderPhoto/next/8", "OpenCV chain", RenderPhoto}};

}  // namespace
}  // namespace pixora::peers
