// The selection tools.
#include <cmath>
#include <numbers>
#include <opencv2/imgproc.hpp>
#include <opencv2/imgproc/segmentation.hpp>
#include <stdexcept>

#include "peers.h"

namespace pixora::peers {
namespace {

// Pieces that end at edges, around as many places as ours.
double Watershed() {
    cv::Mat picture, markers(1290, 1936, CV_32SC1);
    cv::blur(Noise(1936, 1290, CV_8UC3), picture, {9, 9});
    return BestMilliseconds([&] {
        // The call writes labels and borders into the markers, so each run starts from 0, which
        // means undecided. Seeds are numbered from 1, and 52 rows of 77 make 4004.
        markers = 0;
        int count = 0;
        for (int y = 12; y < markers.rows; y += 25) {
            for (int x = 12; x < markers.cols; x += 25) markers.at<int>(y, x) = ++count;
        }
        cv::watershed(picture, markers);
    });
}

// Its cut alone, over pixels, with colours that it has learnt before.
double GrabCut() {
    cv::Mat picture(1290, 1936, CV_8UC3, cv::Scalar(60, 60, 60)), background, object;
    cv::circle(picture, {870, 450}, 350, {40, 60, 180}, cv::FILLED);
    // The noise adds at most 32, far less than the step in red from 60 to 180 at the disc's edge.
    picture += Noise(1936, 1290, CV_8UC3) / 8;
    const auto cut = [&](cv::Mat& mask, int mode) {
        // grabCut leaves its answer in the mask, so each cut needs a fresh one: a sure spot of
        // radius 20, and all else probably background.
        mask = cv::Mat(picture.size(), CV_8UC1, cv::Scalar(cv::GC_PR_BGD));
        cv::circle(mask, {870, 450}, 20, cv::GC_FGD, cv::FILLED);
        cv::grabCut(picture, mask, {}, background, object, 1, mode);
    };
    cv::Mat mask;
    // This untimed cut fills the two colour models, which the timed ones then use unchanged.
    cut(mask, cv::GC_INIT_WITH_MASK);
    return BestMilliseconds([&] {
        cut(mask, cv::GC_EVAL_FREEZE_MODEL);
        // Column 1100 is 230 pixels from the centre, inside the disc but outside the spot, so it
        // is marked only if the cut has spread.
        if (mask.at<uchar>(450, 1100) != cv::GC_PR_FGD) throw std::runtime_error("the cut left the disc out");
    });
}

double FillPolygon() {
    std::vector<cv::Point> ellipse;
    for (int i = 0; i < 1000; ++i) {
        // 1000 steps of 0.36 degrees close the ellipse, which spans 600 to 5400 across and 400 to
        // 3600 down.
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
        // Even a straight diagonal from (40, 40) to (240, 240) has 201 points, so a shorter way
        // cannot have arrived.
        if (way.size() <= 200) throw std::runtime_error("no way");
    });
}

const Peer kPeers[] = {
    {"Magic/begin", "cv::watershed", Watershed},
    {"Magic/stroke", "cv::grabCut", GrabCut},
    {"Lasso/fill", "cv::fillPoly", FillPolygon},
    {"Lasso/way", "cv::segmentation::IntelligentScissorsMB", Scissors},
};

}  // namespace
}  // namespace pixora::peers
