// The lens correction beside OpenCV's. Before a time counts, the module's picture is held against theirs.
#include <cmath>
#include <numbers>
#include <opencv2/calib3d.hpp>
#include <opencv2/imgproc.hpp>
#include <stdexcept>
#include <string>

#include "editor.h"
#include "peers.h"

namespace pixora::peers {
namespace {

constexpr double kK1 = -0.08, kK2 = 0.02;
// A corner lies at radius 1. Undistorted it moves to the r for which r(1 - 0.08r² + 0.02r⁴) is 1,
// about 1.07, and a focal length divided by 1.07 brings it back to the corner.
constexpr double kZoom = 1.07;  // with which this profile fills the corners
const cv::Size kSmall(1200, 800), kLarge(6000, 4000);

// Smooth waves keep the differences between two interpolations small. Values stay between 12768
// and 52768, clear of clipping, and alpha 0 marks every pixel as coming from inside the picture.
cv::Mat Waves() {
    cv::Mat_<cv::Vec4w> picture(kSmall);
    picture.forEach([](cv::Vec4w& pixel, const int* at) {
        const auto value =
            cv::saturate_cast<uint16_t>(32768 + 20000 * std::sin(at[1] / 16.0) * std::cos(at[0] / 20.0));
        pixel = {value, value, value, 0};
    });
    return picture;
}

cv::Mat Ours(const cv::Mat& picture, const LensCorrectRecord& lens) {
    const BufferData source{
        {picture.data},
        {picture.cols, picture.rows, int32_t(picture.step), 16, 65535, PF_BGRA64, ROMMRGB_SPACE}};
    const auto engine = host::CreateEngine(host::LoadModule());
    host::Photo photo(*engine, 1, source);
    host::Editor editor(photo, 1, source);
    editor.task.lensCorrectSetting = lens;
    editor.Push(TASK_LENS_CORRECT);
    // The result needs its memory before Run, which gets only a bare pointer, the size and the
    // stride.
    cv::Mat result(picture.size(), picture.type());
    editor.Start();
    host::Check(editor.Run({.pBuffer = result.data,
                            .nWidth = result.cols,
                            .nHeight = result.rows,
                            .nStride = int32_t(result.step),
                            .ePixelFormat = PF_BGRA64,
                            .eColorSpace = ROMMRGB_SPACE}));
    return result;
}

// Away from the border and from what was read outside, which has alpha in either picture.
void ExpectAlike(const cv::Mat& a, const cv::Mat& b, const std::string& what) {
    cv::Mat alpha, inside;
    // The larger alpha of the two is above 0 wherever either picture read outside.
    cv::extractChannel(cv::max(a, b), alpha, 3);
    // Six rounds with the default 3 by 3 kernel take 6 pixels off the area. The constant 0 beyond
    // the border makes the picture's own edge shrink as well.
    cv::erode(alpha == 0, inside, cv::Mat(), {-1, -1}, 6, cv::BORDER_CONSTANT, 0);
    const double largest = cv::norm(a, b, cv::NORM_INF, inside);
    // An empty mask would give a difference of 0 and pass, so at least 672000 of the 960000 pixels
    // must have been compared.
    if (largest > 200 || cv::countNonZero(inside) < kSmall.area() * 0.7)
        throw std::runtime_error(what + " differs by " + std::to_string(largest));
}

// The focal length is half the diagonal, about 720.4 for the small picture, so the coefficients
// apply to a radius that is 1 at the corners whatever the size. A larger zoom shortens it.
cv::Matx33d Camera(cv::Size size, double zoom = 1) {
    const double cx = (size.width - 1) / 2.0, cy = (size.height - 1) / 2.0, focus = std::hypot(cx, cy) / zoom;
    return {focus, 0, cx, 0, focus, cy, 0, 0, 1};
}

// Our profile is the inverse of OpenCV's.
cv::Mat Positions(cv::Size size) {
    cv::Mat_<cv::Vec2f> pixels(size);
    pixels.forEach([](cv::Vec2f& pixel, const int* at) { pixel = {float(at[1]), float(at[0])}; });
    cv::Mat positions;
    // undistortPoints wants a list, so the grid becomes one point per row and is folded back
    // afterwards. Each entry tells where the corrected picture reads its source.
    cv::undistortPoints(pixels.reshape(2, size.area()), positions, Camera(size), cv::Vec4d(kK1, kK2, 0, 0),
                        cv::noArray(), Camera(size, kZoom));
    return positions.reshape(2, size.height);
}

// The middle half of the picture, tilted in front of a camera.
cv::Mat Tilt(double vertical, double horizontal) {
    // One unit of the setting is 0.35 degrees: 20 tilts by 7 degrees, -10 by -3.5.
    const double theta = vertical * 0.35 * std::numbers::pi / 180,
                 phi = horizontal * 0.35 * std::numbers::pi / 180;
    const cv::Matx33d aboutX(1, 0, 0, 0, std::cos(theta), -std::sin(theta), 0, std::sin(theta),
                             std::cos(theta));
    const cv::Matx33d aboutY(std::cos(phi), 0, std::sin(phi), 0, 1, 0, -std::sin(phi), 0, std::cos(phi));
    const cv::Point2f from[] = {{300, 200}, {899, 200}, {899, 599}, {300, 599}};
    cv::Point2f to[4];
    for (int i = 0; i < 4; ++i) {
        // The tilt about x comes first, then the one about y; swapped, they would give another
        // picture.
        const cv::Vec3d p = aboutY * aboutX *
                            cv::Vec3d(std::copysign(599.5 / 2, from[i].x - 600),
                                      std::copysign(399.5 / 2, from[i].y - 400), 0);
        // The camera stands 600 pixels away. A corner that comes 60 nearer is enlarged by 600 /
        // 540, about 1.11, before the centre is added back.
        to[i] = cv::Point2d(p[0], p[1]) * (600 / (600 - p[2])) + cv::Point2d(599.5, 399.5);
    }
    return cv::getPerspectiveTransform(from, to);
}

// Checks the module three ways: its profile against a remap with the same positions, the way back
// from that result to the source, and the tilt alone.
void ComparePictures() {
    const cv::Mat source = Waves(), profiled = Ours(source, {.params1 = {.distortion = {kK1, kK2}}});
    const cv::Scalar outside = cv::Scalar::all(65535);
    cv::Mat theirs;
    cv::remap(source, theirs, Positions(kSmall), cv::noArray(), cv::INTER_CUBIC, cv::BORDER_CONSTANT,
              outside);
    ExpectAlike(profiled, theirs, "cv::remap");

    // It makes what lies outside black, and so an alpha that is turned over tells.
    const cv::Scalar alpha(0, 0, 0, 65535);
    // Inside, alpha goes from 0 to 65535 and back to 0. What undistort fills with 0 ends at 65535,
    // which ExpectAlike leaves out.
    cv::undistort(profiled ^ alpha, theirs, Camera(kSmall), cv::Vec4d(kK1, kK2, 0, 0), Camera(kSmall, kZoom));
    ExpectAlike(source, theirs ^ alpha, "cv::undistort");

    cv::warpPerspective(source, theirs, Tilt(20, -10), kSmall, cv::INTER_CUBIC, cv::BORDER_CONSTANT, outside);
    ExpectAlike(Ours(source, {.nVertical = 20, .nHorizontal = -10}), theirs, "cv::warpPerspective");
}

double Remap() {
    // A mismatch throws here, before anything is timed.
    ComparePictures();
    const cv::Mat source = Noise(kLarge.width, kLarge.height);
    cv::Mat maps[2], result;
    // The maps are ready before the clock starts, so only the resampling counts.
    cv::split(Positions(kLarge), maps);
    return BestMilliseconds([&] { cv::remap(source, result, maps[0], maps[1], cv::INTER_CUBIC); });
}

double Undistort() {
    const cv::Mat source = Noise(kLarge.width, kLarge.height);
    cv::Mat result;
    return BestMilliseconds([&] {
        // Unlike the remap above, this call works out its positions anew in each run, and it
        // interpolates bilinearly.
        cv::undistort(source, result, Camera(kLarge), cv::Vec4d(kK1, kK2, 0, 0), Camera(kLarge, kZoom));
    });
}

const Peer kPeers[] = {
    {"Lens/profile/8", "cv::remap", Remap},
    {"Lens/profile/8", "cv::undistort", Undistort},
};

}  // namespace
}  // namespace pixora::peers
