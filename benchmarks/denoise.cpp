// Noise removal. Both peers take 8 bits only.
//
// Beside their times stands how close each filter comes to the photos of samples/ when noise is painted over
// them, each with the settings that suit it best there.
#include <opencv2/imgproc.hpp>
#include <opencv2/photo.hpp>
#include <stdexcept>
#include <string>

#include "editor.h"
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

// What a filter makes of a noisy picture with two settings.
using Filter = cv::Mat (*)(const cv::Mat&, cv::Vec2d);

cv::Mat WithBilateral(const cv::Mat& noisy, cv::Vec2d settings) {
    cv::Mat result;
    cv::bilateralFilter(noisy, result, 0, settings[0], settings[1]);
    return result;
}

cv::Mat WithNonLocalMeans(const cv::Mat& noisy, cv::Vec2d settings) {
    cv::Mat result;
    cv::fastNlMeansDenoisingColored(noisy, result, float(settings[0]), float(settings[1]));
    return result;
}

// Measures the two amounts itself if they are 0.
cv::Mat Ours(const cv::Mat& noisy, cv::Vec2d amounts) {
    cv::Mat source;
    cv::cvtColor(noisy, source, cv::COLOR_BGR2BGRA);
    const BufferData pixels{{source.data},
                            {source.cols, source.rows, int32_t(source.step), 8, 255, PF_BGRA32, SRGB_SPACE}};
    static const auto engine = host::CreateEngine(host::LoadModule());
    host::Photo photo(*engine, 1, pixels);
    host::Editor editor(photo, 1, pixels);
    editor.task.noiseSetting = {.nLAmount = int32_t(std::min(amounts[0] + 0.5, 100.0)),
                                .nCAmount = int32_t(std::min(amounts[1] + 0.5, 100.0))};
    if (amounts == cv::Vec2d()) editor.Call(&IPixora2::Detect_AutoDenoise, &editor.task);
    editor.Push(TASK_NOISE);
    Picture rendered = editor.Render();
    cv::Mat result;
    cv::cvtColor(cv::Mat(noisy.size(), CV_8UC4, rendered.pixels.data()), result, cv::COLOR_BGRA2BGR);
    return result;
}

// Makes each setting larger or smaller for as long as that brings the result closer to the clean picture.
double BestDecibels(Filter filter, const cv::Mat& noisy, const cv::Mat& clean, cv::Vec2d settings) {
    double best = cv::PSNR(filter(noisy, settings), clean);
    for (bool isBetter = true; isBetter;) {
        isBetter = false;
        for (const cv::Vec2d& step : {cv::Vec2d(1.2, 1), {1 / 1.2, 1}, {1, 1.2}, {1, 1 / 1.2}}) {
            const cv::Vec2d next = settings.mul(step);
            const double decibels = cv::PSNR(filter(noisy, next), clean);
            if (decibels <= best) continue;
            best = decibels, settings = next, isBetter = true;
        }
    }
    return best;
}

std::string Decibels(Filter peer, cv::Vec2d settingsForNoiseOf1) {
    constexpr int kNoises[] = {5, 10, 20};
    cv::Vec3d ours, measured, theirs;  // means over the photos, for noise of each strength
    for (const char* name : {"portrait.jpg", "landscape.jpg", "still.jpg"}) {
        Picture picture = ReadPicture(std::string(SAMPLES_FOLDER) + name);
        cv::Mat clean, grain(picture.height, picture.width, CV_16SC3), noisy;
        cv::cvtColor(cv::Mat(grain.size(), CV_8UC4, picture.pixels.data()), clean, cv::COLOR_BGRA2BGR);
        for (int i = 0; i < 3; ++i) {
            cv::theRNG().state = 1;
            cv::randn(grain, cv::Scalar::all(0), cv::Scalar::all(kNoises[i]));
            cv::add(clean, grain, noisy, cv::noArray(), CV_8U);
            const double own = BestDecibels(Ours, noisy, clean, cv::Vec2d(4, 2) * kNoises[i]);
            const double other = BestDecibels(peer, noisy, clean, settingsForNoiseOf1 * kNoises[i]);
            if (own <= other) throw std::runtime_error(std::string("it cleans better: ") + name);
            ours[i] += own / 3, theirs[i] += other / 3;
            measured[i] += cv::PSNR(Ours(noisy, {}), clean) / 3;
        }
    }
    const auto text = [](const cv::Vec3d& decibels) {
        return cv::format("%.1f %.1f %.1f", decibels[0], decibels[1], decibels[2]);
    };
    return "dB at noise 5 10 20: " + text(theirs) + ", ours " + text(ours) + ", by itself " + text(measured);
}

const Peer kPeers[] = {
    {"Denoise/both/8", "cv::bilateralFilter", Bilateral, [] { return Decibels(WithBilateral, {3, 0.2}); }},
    {"Denoise/both/8", "cv::fastNlMeansDenoisingColored", NonLocalMeans,
     [] { return Decibels(WithNonLocalMeans, {0.8, 0.8}); }},
};

}  // namespace
}  // namespace pixora::peers
