// The selection tools.
#include <cmath>
#include <numbers>
#include <opencv2/imgproc.hpp>
#include <opencv2/imgproc/segmentation.hpp>
#include <stdexcept>

#include "peers.h"

namespace pixora::peers {
namespace {

double FloodFill() {
    cv::Mat picture = Noise(1936, 1290, CV_8UC3), mask(1292, 1938, CV_8UC1);
    const cv::Scalar any = cv::Scalar::all(255);
    return BestMilliseconds([&] {
        mask = 0;
        const int taken = cv::floodFill(picture, mask, {900, 600}, {}, nullptr, any, any,
                                        4 | 255 << 8 | cv::FLOODFILL_FIXED_RANGE | cv::FLOODFILL_MASK_ONLY);
        if (taken != 1936 * 1290) throw std::runtime_error("the flood left pixels out");
    });
}

double FillPolygon() {
    std::vector<cv::Point> ellipse;
    for (int i = 0; i < 1000; ++i) {
        const double angle = i * std::numbers::pi / 500;
        ellipse.emplace_back(3000 + 2400 * std::cos(angle), 2000 + 1600 * std::sin(angle));
    }
    cv::Mat mask(4000, 6000, CV_8UC1);
    return BestMilliseconds([&] {
        mask = 0;
        cv::fillPoly(mask, ellipse, 255);
    });
}

// Only on the box that our way may use.
double Scissors() {
    cv::Mat box;
    cv::blur(Noise(281, 281, CV_8UC3), box, {5, 5});
    cv::segmentation::IntelligentScissorsMB scissors;
    std::vector<cv::Point> way;
    return BestMilliseconds([&] {
        scissors.applyImage(box).buildMap({40, 40});
        scissors.getContour({240, 240}, way);
        if (way.size() <= 200) throw std::runtime_error("no way");
    });
}

const Peer kPeers[] = {
    {"Magic/stroke", "cv::floodFill", FloodFill},
    {"Lasso/fill", "cv::fillPoly", FillPolygon},
    {"Lasso/way", "cv::segmentation::IntelligentScissorsMB", Scissors},
};

}  // namespace
}  // namespace pixora::peers
