// The sample host: edits a photo with the engine. Of the engine it knows include/pixora/ and nothing else.
#include <dlfcn.h>

#include <chrono>
#include <cstdio>
#include <exception>
#include <memory>
#include <stdexcept>
#include <string>

#include "edits.h"
#include "picture.h"
#include "pixora/engine.h"

namespace {

using namespace pixora;

void Check(HRESULT hr, const char* call) {
    if (SUCCEEDED(hr)) return;
    char text[100];
    std::snprintf(text, sizeof(text), "the engine answers 0x%08X to %s", unsigned(hr), call);
    throw std::runtime_error(text);
}

// Gives the reference back that a host holds on an object of the engine.
struct Releaser {
    void operator()(IUnknown* object) const { object->Release(); }
};
template <class Interface>
using Reference = std::unique_ptr<Interface, Releaser>;

Reference<IPixora2> CreateEngine() {
    void* const module = dlopen("libpixora.so", RTLD_NOW);  // stays loaded as long as the program runs
    void* const entry = module ? dlsym(module, "DllGetClassObject") : nullptr;
    if (!entry) throw std::runtime_error(dlerror());

    void* object = nullptr;
    Check(reinterpret_cast<decltype(&DllGetClassObject)>(entry)(CLSID_Pixora, IID_IClassFactory, &object),
          "DllGetClassObject");
    const Reference<IClassFactory> factory(static_cast<IClassFactory*>(object));
    Check(factory->CreateInstance(nullptr, IID_IPixora2, &object), "CreateInstance");
    return Reference<IPixora2>(static_cast<IPixora2*>(object));
}

// What the engine has to know about a picture that is its source, and about one that it writes.
template <class Record>
void Describe(Picture& picture, Record& record) {
    record.pBuffer = picture.Row(0);
    record.nWidth = picture.width;
    record.nHeight = picture.height;
    record.nStride = picture.RowBytes();
    record.ePixelFormat = picture.bits == 16 ? PF_BGRA64 : PF_BGRA32;
    record.eColorSpace = picture.bits == 16 ? SRGB64_SPACE : SRGB_SPACE;
}

void Render(Picture& photo, TrTaskInfo& edits, Picture& result) {
    constexpr int32_t kPhoto = 1, kWholePhoto = 1;  // names of our choice for the photo and a buffer of it
    const Reference<IPixora2> engine = CreateEngine();

    BufferData source;
    Describe(photo, source);
    source.nColorDepth = photo.bits;
    source.nChannelBoundary = photo.bits == 16 ? 65535 : 255;
    Check(engine->SetImage(kPhoto, &source, 1.0f), "SetImage");

    // An editor registers a small copy too, and shows that while the user moves a slider.
    Check(engine->RegisterImageRatio(kPhoto, kWholePhoto, 1.0f, &source), "RegisterImageRatio");

    // A new set of edits begins with an empty list. Without this, edits of the old set could stay: an
    // exposure of 0 never replaces an earlier one.
    Check(engine->Image_ClearTask(kPhoto, kWholePhoto), "Image_ClearTask");

    Describe(result, edits.outputBufferSetting);
    for (const TaskID task : {TASK_WHITE_BALANCE, TASK_TONE, TASK_SATURATION, TASK_SHARPNESS,
                              TASK_CROP_ROTATE, TASK_OUTPUT_BUFFER}) {
        if (task == TASK_CROP_ROTATE && edits.cropRotateSetting.nWidth == 0) continue;
        edits.eTaskID = task;
        Check(engine->Image_PushTask(kPhoto, kWholePhoto, &edits), "Image_PushTask");
    }

    Check(engine->Image_StartRunAllTask(kPhoto, kWholePhoto), "Image_StartRunAllTask");
    Check(engine->Image_RunAllTask(kPhoto, kWholePhoto, ROI{}), "Image_RunAllTask");
}

}  // namespace

int main(int argc, char** argv) try {
    if (argc < 3) throw std::runtime_error("usage: render PHOTO OUT [name=value ...]");
    const std::string output = argv[2];
    const bool isJpeg = IsJpegName(output);
    TrTaskInfo edits = ReadEdits({argv + 3, argv + argc});

    Picture photo = ReadPicture(argv[1]);
    CropRegion& crop = edits.cropRotateSetting;
    PlaceCrop(crop, photo.width, photo.height);

    Picture result;
    result.width = crop.nWidth ? crop.nWidth : photo.width;
    result.height = crop.nWidth ? crop.nHeight : photo.height;
    result.bits = isJpeg ? 8 : photo.bits;
    result.hasAlpha = photo.hasAlpha;
    result.metadata = photo.metadata;
    result.Allocate();

    const auto start = std::chrono::steady_clock::now();
    Render(photo, edits, result);
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;

    WritePicture(output, result);
    std::printf("%s: %d x %d pixels, edited in %.0f ms\n", output.c_str(), result.width, result.height,
                time.count());
    return 0;
} catch (const std::exception& error) {
    std::fprintf(stderr, "render: %s\n", error.what());
    return 2;
}
