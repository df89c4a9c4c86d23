/*
 * Wraps the engine for a photo program: it creates the engine through its class factory, describes
 * pictures as records and turns failures into exceptions. A Photo hands over the image, and an
 * Editor registers one buffer of it, runs tools that push tasks and masks, and renders. m_run
 * keeps the state of the last tool, from which Drag() repeats it with other sliders. Face tasks
 * wait in the editor and are pushed by Run() just before the output.
 */
#include "editor.h"

#include <dlfcn.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <stdexcept>
#include <utility>

namespace pixora::host {

// Null also steers Editor::Push(), which sends a task at once unless it finds a setting here. A
// face task without a case would thus not be kept for later renders.
FaceEffectSetting* FaceSetting(TrTaskInfo& task) {
    switch (task.eTaskID) {
        case TASK_EYE_ENLARGE:
            return &task.eyeEnlargeSetting;
        case TASK_FACE_THINNING:
            return &task.faceThinningSetting;
        case TASK_EYE_BAG_REMOVAL:
            return &task.eyeBagRemovalSetting;
        default:
            return nullptr;
    }
}

// Success codes other than S_OK pass as well. The default for `where` is evaluated at the call, so
// the message names the line of the caller.
void Check(HRESULT hr, std::source_location where) {
    if (SUCCEEDED(hr)) return;
    char text[200];
    std::snprintf(text, sizeof(text), "the engine answers 0x%08X in %s, line %u", unsigned(hr),
                  std::filesystem::path(where.file_name()).filename().c_str(), unsigned(where.line()));
    throw std::runtime_error(text);
}

// RTLD_NOW resolves the symbols while loading, so a missing one fails here and not in a later
// call. dlerror() tells of the latest failure, whether of dlopen() or dlsym().
ModuleEntry LoadModule() {
    void* const module = dlopen("libpixora.so", RTLD_NOW);
    void* const entry = module ? dlsym(module, "DllGetClassObject") : nullptr;
    if (!entry) throw std::runtime_error(dlerror());
    return reinterpret_cast<ModuleEntry>(entry);
}

// `object` serves twice, so the factory has to be in its Reference before the second call
// overwrites the pointer. It is released on return, also when CreateInstance() fails.
Reference<IPixora2> CreateEngine(ModuleEntry entry) {
    void* object = nullptr;
    Check(entry(CLSID_Pixora, IID_IClassFactory, &object));
    const Reference<IClassFactory> factory(static_cast<IClassFactory*>(object));
    Check(factory->CreateInstance(nullptr, IID_IPixora2, &object));
    return Reference<IPixora2>(static_cast<IPixora2*>(object));
}

void SetProperty(IPixora2& engine, PropertyID id, int32_t value) {
    Check(engine.ConfigProperty(id, sizeof(value), &value));
}

// With 3 devices, index 4 selects 4 % 3 = 1; a count of 0 has to throw before that division.
std::string UseDevice(IPixora2& engine, uint32_t index) {
    uint32_t count = 0;
    Check(engine.GetDeviceCount(&count));
    if (count == 0)
        throw std::runtime_error("there is no OpenCL device, or its driver finds no home folder to write to");
    std::vector<OclDevInfo> devices(count);
    Check(engine.GetDeviceInfo(count, devices.data()));
    const OclDevInfo& device = devices[index % count];
    SetProperty(engine, PROPERTY_OPENCL, 1);
    Check(engine.SelectDevice(&device));
    return device.name;
}

// The record points into the picture and copies nothing, so the pixels must stay where they are
// while it is in use. Any depth other than 16 is described as 8 bits.
BufferData Describe(const Picture& picture) {
    BufferData record;
    record.pBuffer = const_cast<uint8_t*>(picture.pixels.data());  // one record for sources and outputs
    record.nWidth = picture.width;
    record.nHeight = picture.height;
    record.nStride = picture.RowBytes();
    record.nColorDepth = picture.bits;
    record.nChannelBoundary = picture.bits == 16 ? 65535 : 255;
    record.ePixelFormat = picture.bits == 16 ? PF_BGRA64 : PF_BGRA32;
    record.eColorSpace = picture.bits == 16 ? SRGB64_SPACE : SRGB_SPACE;
    return record;
}

OutputBufferSetting OutputInto(Picture& picture) {
    const BufferData record = Describe(picture);
    return {.pBuffer = record.pBuffer,
            .nWidth = record.nWidth,
            .nHeight = record.nHeight,
            .nStride = record.nStride,
            .ePixelFormat = record.ePixelFormat,
            .eColorSpace = record.eColorSpace};
}

// The scale leads from the given copy to the photo: a photo 4000 wide, given at 1000, has a scale
// of 4.
Photo::Photo(IPixora2& engine, int32_t id, const Source& photo, const Source& given)
    : m_engine(engine), m_id(id), m_pixels(photo.shown), m_givenWidth(given.shown.nWidth) {
    const float scale = static_cast<float>(m_pixels.nWidth) / static_cast<float>(m_givenWidth);
    if (const auto* rowsApart = std::get_if<BufferDataChunk>(&given.given)) {
        Check(engine.SetImageChunk(id, rowsApart, scale));
    } else {
        Check(engine.SetImage(id, &std::get<BufferData>(given.given), scale));
    }
}

// The ratio refers to the copy that the engine was given, not to the photo: a buffer 500 wide
// beside a given width of 1000 has 0.5.
Editor::Editor(Photo& photo, int32_t bufferID, const Source& source)
    : m_photo(photo), m_bufferID(bufferID), m_pixels(source.shown) {
    const float ratio = static_cast<float>(m_pixels.nWidth) / static_cast<float>(photo.m_givenWidth);
    if (const auto* rowsApart = std::get_if<BufferDataChunk>(&source.given)) {
        Call(&IPixora2::RegisterImageRatioChunk, ratio, rowsApart);
    } else {
        Call(&IPixora2::RegisterImageRatio, ratio, &std::get<BufferData>(source.given));
    }
}

// ---- For tools ----

int32_t Editor::Length(double share) const {
    return std::max(1, Round(share * std::max(Width(), Height())));
}

// Sliders are numbered by the order in which a tool asks for them, so that order must be the same
// in each run for `onlySlider` to find the same one.
double Editor::NextAmount() {
    const int32_t slider = m_run.sliders++;
    return m_run.use.onlySlider < 0 || m_run.use.onlySlider == slider ? m_run.use.amount : 1;
}

// A face task is copied with its array and replaces the one kept under the same id, so the tool
// may let go of its array. The engine gets it in Run().
void Editor::Push(TaskID id) {
    task.eTaskID = id;
    if (const FaceEffectSetting* setting = FaceSetting(task)) {
        m_faceTasks[id] = {task.eEffectVersion, {setting->pArray, setting->pArray + setting->nArraySize}};
    } else {
        Call(&IPixora2::Image_PushTask, &task);
    }
}

CropRect Editor::CropToLens() {
    CropRect left;
    Check(Engine().GetCropRegion(Width(), Height(), &task.lensCorrectSetting, &left));
    task.cropRotateSetting = {
        {.nLeft = left.x, .nTop = left.y, .nWidth = left.width, .nHeight = left.height}};
    Push(TASK_CROP_ROTATE);
    return left;
}

// In a drag the list comes from the run before, and the tool gets the same identifiers in the same
// order: after 4 and 5 it gets 4 and 5 again, and a new one only if it asks for a third.
int32_t Editor::NewMaskID() {
    if (m_run.usedMaskIDs == m_run.maskIDs.size()) m_run.maskIDs.push_back(++m_photo.m_lastMaskID);
    return m_run.maskIDs[m_run.usedMaskIDs++];
}

// A slider or an answer used before this record may have shaped it, and Drag() then has to send
// the masks anew. The flag for Clear() is set before the call, so it stands even if the call
// fails.
void Editor::Send(const BaseMaskInfo& record) {
    if (m_run.masksAreSent) return;
    if (m_run.sliders > 0 || !m_run.answers.empty()) m_run.masksMayVary = true;
    m_hasEffectInfo = true;
    Check(Engine().Image_AddEffectInfo(ImageID(), m_bufferID, &record));
}

MaskRef Editor::SendMask(MaskRef mask, const void* info, std::vector<BrushPointInfo>& points) {
    for (BrushPointInfo& point : points) point.nMaskID = mask.nMaskID;
    BaseMaskInfo record(mask.nMaskType);
    record.pMaskEntries = info;
    record.nMaskEntryCount = 1;
    record.pBrushPoints = points.data();
    record.nBrushPointCount = static_cast<int32_t>(points.size());
    Send(record);
    return mask;
}

MaskRef Editor::SendRaw(std::vector<uint8_t> plane, RawMaskInfo info) {
    if (plane.size() != static_cast<size_t>(m_pixels.nWidth) * m_pixels.nHeight)
        throw std::runtime_error("a raw mask has one byte for each pixel of the buffer");
    info.mask.pBuffer = plane.data();
    info.mask.nWidth = info.mask.nStride = m_pixels.nWidth;
    info.mask.nHeight = m_pixels.nHeight;
    info.mask.nColorDepth = 8;
    info.mask.nChannelBoundary = 255;
    info.mask.ePixelFormat = PF_GRAY8;
    // Moving a vector keeps its memory in place, so pBuffer stays valid. In a drag Send() returns
    // early, the engine gets no pointer, and the plane may go.
    if (!m_run.masksAreSent) m_photo.m_planes.push_back(std::move(plane));
    return Send(MASK_TYPE_RAW, info);
}

void Editor::Query(TaskID id) {
    Push(id);
    Render();
}

Reference<ISelectionTool> Editor::SelectionTool() const {
    void* object = nullptr;
    Check(Engine().QueryInterface(IID_ISelectionTool, &object));
    return Reference<ISelectionTool>(static_cast<ISelectionTool*>(object));
}

// ---- For the program around them ----

Answers Editor::RunTool(ToolRun run) {
    // This must come before the tool runs, which counts its sliders, identifiers and answers in
    // m_run. The fresh `task` keeps settings of the tool before from leaking in.
    m_run = std::move(run);
    task = {};
    task.eEffectVersion = m_run.use.version;
    m_run.tool(*this);
    return m_run.answers;
}

Answers Editor::Apply(Tool tool, const Use& use) {
    return RunTool({.tool = tool, .use = use});
}

// Needs an earlier Apply(), whose tool it runs again. If the masks may vary, or none are there,
// everything is cleared and applied anew. Otherwise the tasks alone go, and the tool runs with its
// old identifiers while Send() holds back the records.
Answers Editor::Drag(const Use& use) {
    if (m_run.masksMayVary || !m_hasEffectInfo) {
        Clear();
        return Apply(m_run.tool, use);
    }
    ClearTasks();
    return RunTool({.tool = m_run.tool, .use = use, .masksAreSent = true, .maskIDs = m_run.maskIDs});
}

// Pushing neutral values would not do: an exposure of 0 never replaces an earlier one.
void Editor::ClearTasks() {
    // Both stores have to be emptied, or Run() would bring the face edits back with the next
    // output.
    Call(&IPixora2::Image_ClearTask);
    m_faceTasks.clear();
}

void Editor::Clear() {
    ClearTasks();
    if (std::exchange(m_hasEffectInfo, false)) Call(&IPixora2::Image_ClearAllEffectInfo);
}

// The engine has rounded the crop to pixels of this buffer.
ROI Editor::Frame() const {
    // Asks index after index until E_FAIL ends the list. Other failures are skipped, and without a
    // crop the whole buffer is the frame.
    TrTaskInfo found;
    HRESULT hr = S_OK;
    for (uint32_t i = 0; hr != E_FAIL; ++i) {
        hr = Engine().Image_GetTask(ImageID(), m_bufferID, i, &found);
        if (hr != S_OK || found.eTaskID != TASK_CROP_ROTATE) continue;
        const CropRegion& crop = found.cropRotateSetting;
        return {crop.nLeft, crop.nTop, crop.nWidth, crop.nHeight, crop.fAngle};
    }
    return {0, 0, m_pixels.nWidth, m_pixels.nHeight};
}

Picture Editor::Render(int bits) {
    const ROI frame = Frame();
    Picture result{.width = frame.width, .height = frame.height, .bits = bits};
    result.Allocate();
    RenderInto(result);
    return result;
}

// `result` needs its memory beforehand, and its size must fit the region.
void Editor::RenderInto(Picture& result, const ROI& region) {
    Start();
    Check(Run(OutputInto(result), region));
}

// The output is pushed last, right before the run. FaceSetting() is not null here because Push()
// keeps only tasks for which it found a setting. A failed push throws, but the answer of the run
// itself is returned, so the caller can tell how it ended.
HRESULT Editor::Run(const OutputBufferSetting& output, const ROI& region) {
    TrTaskInfo record;
    for (auto& [id, kept] : m_faceTasks) {
        record.eTaskID = id;
        record.eEffectVersion = kept.version;
        FaceSetting(record)->pArray = kept.faces.data();
        FaceSetting(record)->nArraySize = static_cast<int32_t>(kept.faces.size());
        Call(&IPixora2::Image_PushTask, &record);
    }
    record.eTaskID = TASK_OUTPUT_BUFFER;
    record.outputBufferSetting = output;
    Call(&IPixora2::Image_PushTask, &record);
    return Engine().Image_RunAllTask(ImageID(), m_bufferID, region);
}

}  // namespace pixora::host
