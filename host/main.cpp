// The sample host: edits a photo with the engine.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <exception>
#include <stdexcept>
#include <string>
#include <vector>

#include "editor.h"
#include "edits.h"

namespace {

using namespace pixora;
using namespace pixora::host;

// Each detection sees the edits that come before its own, whoever has chosen them.
void Propose(Editor& editor, Edits& edits) {
    const auto propose = [&](TaskID task, auto detection) {
        if (edits.automatic.contains(task)) {
            editor.Call(detection, &edits.values);
            SetNamedSliders(edits);
        }
        editor.task = edits.values;
        editor.Push(task);
    };
    propose(TASK_NOISE, &IPixora2::Detect_AutoDenoise);
    propose(TASK_WHITE_BALANCE, &IPixora2::Detect_AutoWB);
    propose(TASK_TONE, &IPixora2::Detect_AutoTone);
    propose(TASK_SATURATION, &IPixora2::Detect_AutoSaturation);
}

void PrintAutomatic(const TrTaskInfo& applied) {
    const ToneSetting& tone = applied.toneSetting;
    std::printf(
        "auto: temperature=%d tint=%d exposure=%.2f shadows=%d highlights=%d whites=%d blacks=%d "
        "brightness=%d contrast=%d saturation=%d denoise=%d denoise_colour=%d\n",
        applied.whiteBalanceSetting.nTemperature, applied.whiteBalanceSetting.nTint, tone.dExposure,
        tone.nFillLight, -tone.nRecovery, tone.nWhitePoint, tone.nBlackPoint, tone.nBrightness,
        tone.nContrast, applied.saturationSetting.nSaturation, applied.noiseSetting.nLAmount,
        applied.noiseSetting.nCAmount);
}

std::string UseNamedDevice(IPixora2& engine, uint32_t index) {
    uint32_t count = 0;
    Check(engine.GetDeviceCount(&count));
    if (count > 0 && index >= count) {
        throw std::runtime_error("opencl=" + std::to_string(index) + ": the last OpenCL device here is " +
                                 std::to_string(count - 1));
    }
    return UseDevice(engine, index);
}

bool IsOpaque(Picture& picture) {
    for (size_t i = 3; i < picture.pixels.size(); i += 4) {
        if (picture.pixels[i] != 255) return false;
    }
    return true;
}

// For the engine's analyses, which also see the colours beneath transparent pixels: these repeat what their
// row shows, and rows that show nothing repeat others.
Picture WithoutHidden(Picture picture) {
    const size_t size = picture.bits / 2, colours = size * 3 / 4;  // bytes of a pixel
    std::vector<int> shown, hidden;                                // rows
    for (int y = 0; y < picture.height; ++y) {
        std::vector<uint8_t*> pixels, holes;
        for (uint8_t *pixel = picture.Row(y), *end = pixel + picture.RowBytes(); pixel < end; pixel += size) {
            const bool isHole = pixel[colours] == 0 && pixel[size - 1] == 0;
            (isHole ? holes : pixels).push_back(pixel);
        }
        (pixels.empty() ? hidden : shown).push_back(y);
        for (size_t i = 0; i < holes.size() && !pixels.empty(); ++i)
            std::copy_n(pixels[i % pixels.size()], colours, holes[i]);
    }
    for (size_t i = 0; i < hidden.size() && !shown.empty(); ++i)
        std::copy_n(picture.Row(shown[i % shown.size()]), picture.RowBytes(), picture.Row(hidden[i]));
    return picture;
}

Picture Render(const Picture& pixels, Edits edits, int bits) {
    constexpr int32_t kPhoto = 1, kWholePhoto = 1;  // names of our choice for the photo and a buffer of it
    const Reference<IPixora2> engine = CreateEngine(LoadModule());
    if (edits.device) std::printf("OpenCL device: %s\n", UseNamedDevice(*engine, *edits.device).c_str());
    const Picture cutOut = pixels.hasAlpha ? WithoutHidden(pixels) : Picture();
    const Picture& measured = pixels.hasAlpha ? cutOut : pixels;
    Photo photo(*engine, kPhoto, pixels, measured);
    if (!edits.automatic.empty()) {
        Editor editor(photo, kWholePhoto, measured);
        Propose(editor, edits);
        PrintAutomatic(edits.values);
    }

    // A photo program has a second editor with a small copy, and shows that while the user moves a slider.
    Editor editor(photo, kWholePhoto, pixels);
    CropRect filled{0, 0, pixels.width, pixels.height};
    if (edits.tasks.contains(TASK_LENS_CORRECT))
        Check(engine->GetCropRegion(pixels.width, pixels.height, &edits.values.lensCorrectSetting, &filled));
    PlaceCrop(edits.values.cropRotateSetting, pixels.width, pixels.height, filled);
    if (edits.values.cropRotateSetting.nWidth != 0) edits.tasks.insert(TASK_CROP_ROTATE);

    editor.task = edits.values;
    if (edits.tasks.contains(TASK_GRAIN))
        editor.task.grainSetting.mask = editor.Send(MASK_TYPE_BRUSH, BrushMaskInfo{});
    for (const TaskID task : edits.tasks) editor.Push(task);
    return editor.Render(bits);
}

}  // namespace

int main(int argc, char** argv) try {
    constexpr char kUsage[] = "usage: render PHOTO OUT [auto] [name=value ...]";
    if (argc > 1 && argv[argc - 1] == std::string("--help")) {
        std::printf("%s\n\nPHOTO and OUT are JPEG or PNG.\n\n%s", kUsage, ListEdits().c_str());
        return 0;
    }
    if (argc < 3) throw std::runtime_error(std::string(kUsage) + "; --help lists the names");
    const std::string output = argv[2];
    const bool isJpeg = IsJpegName(output);
    const Edits edits = ReadEdits({argv + 3, argv + argc});

    const Picture photo = ReadPicture(argv[1]);
    const auto start = std::chrono::steady_clock::now();
    Picture result = Render(photo, edits, isJpeg ? 8 : photo.bits);
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;

    if (isJpeg && !IsOpaque(result))
        std::fprintf(stderr, "render: %s: JPEG knows no transparency; a PNG keeps it\n", output.c_str());
    result.hasAlpha = photo.hasAlpha;
    result.metadata = photo.metadata;
    WritePicture(output, result);
    std::printf("%s: %d x %d pixels, edited in %.0f ms\n", output.c_str(), result.width, result.height,
                time.count());
    return 0;
} catch (const std::exception& error) {
    std::fprintf(stderr, "render: %s\n", error.what());
    return 2;
}
