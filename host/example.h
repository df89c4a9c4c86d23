// An example is the few lines with which a photo program uses a tool. Its row brings it a picture in the
// gallery, a trial against the rules of a render, and a benchmark. Every file in examples/ is built.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <set>
#include <source_location>
#include <string>
#include <vector>

#include "editor.h"
#include "mask_tools.h"

namespace pixora::host {

std::string ProjectFile(const std::string& path);  // from the top of the checkout

// The upper left corner, and the share of width and height.
struct Part {
    Place corner = {0, 0};
    double side = 1;
};
inline constexpr Part kFaceOfPortrait{{.315, .145}, .24};

// A photo of samples/, if wanted with a flaw painted in; then it has a name of its own.
struct Sample {
    const char* name;
    const char* file;
    void (*paint)(Picture&) = nullptr;  // gets the photo at any size
    Part shown = {};                    // in the gallery, as large as a whole photo
};
inline constexpr Sample kPortrait{"portrait", "portrait.jpg"};     // 512 x 512
inline constexpr Sample kLandscape{"landscape", "landscape.jpg"};  // 640 x 427
inline constexpr Sample kStill{"still", "still.jpg"};              // 600 x 400
inline constexpr Sample kFace{"face", "portrait.jpg", nullptr, kFaceOfPortrait};

Picture LoadSample(const Sample& sample, int longerSide);

// For Sample::paint. The centre is in shares of width and height, the radius a share of the longer side.
void PaintDisc(Picture& picture, double x, double y, double radius, std::array<uint8_t, 3> rgb);

// The function is named as the example: smooth_skin is SmoothSkin. It works on photos of 200 pixels and of 24
// megapixels, for every amount from 0 to 1, and behind any other example.
struct Example {
    std::string name;
    Editor::Tool tool = nullptr;
    Sample sample = kPortrait;
    int32_t firstVersion = EFFECT_VERSION_3;
    std::vector<int32_t> looks;     // the versions with which a look begins; empty: not checked
    int32_t bound = 0;              // levels of 65535 by which another device may differ from the processor
    int32_t strays = 0;             // samples in 10,000 that may differ by more
    std::set<std::string> kernels;  // all that its twins launch; empty: not checked
    // Mean levels of 255 by which a preview may differ from the reduced export, and from the result where the
    // host has set a half-size picture. Tools that measure the picture may find something else there.
    std::array<double, 2> drift = {2.5, 1};
    std::string file;  // filled in by Examples
};

// The rows of one file: const Examples kExamples{{"tone", Tone, kLandscape}, ...};
struct Examples {
    Examples(std::initializer_list<Example> rows,
             std::source_location where = std::source_location::current());
};

const std::vector<Example>& AllExamples();  // by name

}  // namespace pixora::host
