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

// Each detection sees the edits that come before its own, whoever has chosen them. That of noise tells it
// from texture by the calm places, so it gets the photo as it is.
void Propose(Editor& photo, Editor& subject, Edits& edits) {
    // Works in place on edits.values. SetNamedSliders comes after the detection, so what it writes
    // has the last word over what was detected; a task outside edits.automatic skips both.
    const auto propose = [&](Editor& editor, TaskID task, auto detection) {
        if (edits.automatic.contains(task)) {
            editor.Call(detection, &edits.values);
            SetNamedSliders(edits);
        }
        // Even the noise that was measured on the photo's editor is pushed to the subject's. The
        // photo's gets no push here, so Render can fill it from scratch.
        subject.task = edits.values;
        subject.Push(task);
    };
    propose(photo, TASK_NOISE, &IPixora2::Detect_AutoDenoise);
    propose(subject, TASK_WHITE_BALANCE, &IPixora2::Detect_AutoWB);
    propose(subject, TASK_TONE, &IPixora2::Detect_AutoTone);
    propose(subject, TASK_SATURATION, &IPixora2::Detect_AutoSaturation);
}

void PrintAutomatic(const TrTaskInfo& applied) {
    const ToneSetting& tone = applied.toneSetting;
    // Recovery counts the other way round from highlights: nRecovery 40 is printed as
    // highlights=-40.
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
    // Indices start at 0: with two devices, index 2 is refused and the message names 1. A count of
    // 0 goes on to UseDevice, as count - 1 would wrap around in the message.
    if (count > 0 && index >= count) {
        throw std::runtime_error("opencl=" + std::to_string(index) + ": the last OpenCL device here is " +
                                 std::to_string(count - 1));
    }
    return UseDevice(engine, index);
}

bool IsOpaque(const Picture& picture) {
    const size_t size = picture.bits / 2;  // bytes of a pixel
    // Alpha is the last of four samples, and its last byte decides: byte 3 of a pixel at 8 bits,
    // byte 7 at 16. With little-endian samples that is the high byte, so 0xFF00 already counts as
    // opaque. A picture without pixels is opaque.
    for (size_t i = size - 1; i < picture.pixels.size(); i += size) {
        if (picture.pixels[i] != 255) return false;
    }
    return true;
}

// For the engine's analyses of light, which also see the colours of transparent pixels and soft shadows:
// these get the subject's, from dark to light.
Picture WithoutHidden(Picture picture) {
    const size_t sample = picture.bits / 8;  // bytes
    const size_t nPixels = picture.pixels.size() / (4 * sample);
    const auto at = [=, pixels = picture.pixels.data()](size_t i) { return pixels + i * 4 * sample; };
    const auto value = [=](const uint8_t* pixel, int channel) { return pixel[(channel + 1) * sample - 1]; };
    // Hidden means at most half of the strongest alpha found: at a peak of 200, a pixel with 100
    // is hidden and one with 101 is not. If alpha is 0 throughout, no subject is left and the
    // picture comes back unchanged.
    uint8_t fullCover = 0;
    for (size_t i = 0; i < nPixels; ++i) fullCover = std::max(fullCover, value(at(i), 3));
    const auto isHidden = [=](size_t i) { return value(at(i), 3) <= fullCover / 2; };
    size_t nHidden = 0;
    for (size_t i = 0; i < nPixels; ++i) nHidden += isHidden(i);

    // 250,000 shown pixels give a step of 3 and so 83,334 samples.
    const size_t step = (nPixels - nHidden) / 100'000 + 1;  // so many pixels tell enough
    std::vector<const uint8_t*> subject;
    for (size_t i = 0, nShown = 0; i < nPixels; ++i) {
        if (!isHidden(i) && nShown++ % step == 0) subject.push_back(at(i));
    }
    std::ranges::stable_sort(subject, {}, [=](const uint8_t* pixel) {
        return value(pixel, 0) + 6 * value(pixel, 1) + 3 * value(pixel, 2);
    });
    for (size_t i = 0, nFilled = 0; i < nPixels && !subject.empty(); ++i) {
        // Spreads the sorted samples evenly: 8 samples for 4 hidden pixels are taken at 0, 2, 4
        // and 6. nFilled stays below nHidden, which keeps the index in range. The sources are
        // shown pixels, which this loop never writes, and alpha is left as it was.
        if (isHidden(i)) std::copy_n(subject[nFilled++ * subject.size() / nHidden], 3 * sample, at(i));
    }
    return picture;
}

Picture Render(const Picture& pixels, Edits edits, int bits) {
    constexpr int32_t kPhoto = 1, kWholePhoto = 1, kSubject = 2;  // our names for the photo and two buffers
    const Reference<IPixora2> engine = CreateEngine(LoadModule());
    if (edits.device) std::printf("OpenCL device: %s\n", UseNamedDevice(*engine, *edits.device).c_str());
    // An alpha channel that is full everywhere needs no second picture, so subject then refers to
    // pixels itself.
    const bool isCutOut = pixels.hasAlpha && !IsOpaque(pixels);
    const Picture cutOut = isCutOut ? WithoutHidden(pixels) : Picture();
    const Picture& subject = isCutOut ? cutOut : pixels;
    Photo photo(*engine, kPhoto, pixels, subject);

    // A photo program has a second editor with a small copy, and shows that while the user moves a slider.
    Editor editor(photo, kWholePhoto, pixels);
    if (!edits.automatic.empty()) {
        Editor measured(photo, kSubject, subject);
        Propose(editor, measured, edits);
        PrintAutomatic(edits.values);
    }
    // Without lens correction the region handed to PlaceCrop is the whole picture.
    CropRect filled{0, 0, pixels.width, pixels.height};
    if (edits.tasks.contains(TASK_LENS_CORRECT))
        Check(engine->GetCropRegion(pixels.width, pixels.height, &edits.values.lensCorrectSetting, &filled));
    PlaceCrop(edits.values.cropRotateSetting, pixels.width, pixels.height, filled);
    // PlaceCrop may have set a crop that the user did not ask for as a task; a width other than 0
    // tells.
    if (edits.values.cropRotateSetting.nWidth != 0) edits.tasks.insert(TASK_CROP_ROTATE);

    // This assignment replaces the whole task, so the grain mask has to be sent and stored after
    // it.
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
    // The edits are parsed before the photo is read, so an argument that makes ReadEdits throw
    // costs no decoding.
    const Edits edits = ReadEdits({argv + 3, argv + argc});

    const Picture photo = ReadPicture(argv[1]);
    // The time covers loading the module and creating the engine too, but neither reading nor
    // writing the files.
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
