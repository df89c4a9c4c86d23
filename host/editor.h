// What a photo program keeps around the engine. Of the engine it knows include/pixora/ and nothing else.
#pragma once

#include <cmath>
#include <concepts>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <list>
#include <map>
#include <memory>
#include <ranges>
#include <source_location>
#include <string>
#include <type_traits>
#include <variant>
#include <vector>

#include "picture.h"
#include "pixora/engine.h"
#include "pixora/selection_tool.h"

namespace pixora::host {

// Throws std::exception with one line when the engine answers a failure, as all of this file does.
void Check(HRESULT hr, std::source_location where = std::source_location::current());

struct Releaser {
    void operator()(IUnknown* object) const { object->Release(); }
};
template <class Interface>
using Reference = std::unique_ptr<Interface, Releaser>;

using ModuleEntry = decltype(&DllGetClassObject);
ModuleEntry LoadModule();  // it stays loaded as long as the program runs
Reference<IPixora2> CreateEngine(ModuleEntry entry);
void SetProperty(IPixora2& engine, PropertyID id, int32_t value);

// Switches OpenCL on and selects a device, whose name it answers. The index counts round.
std::string UseDevice(IPixora2& engine, uint32_t index);

BufferData Describe(const Picture& picture);

// A picture of the host, which outlives the photo or editor that gets it.
struct Source {
    Source(const Picture& picture) : shown(Describe(picture)), given(shown) {}
    Source(const BufferData& pixels) : shown(pixels), given(pixels) {}

    BufferData shown;
    std::variant<BufferData, BufferDataChunk> given;  // the engine may get it in another form
};

// A photo that the engine knows. It outlives its editors.
class Photo {
public:
    Photo(IPixora2& engine, int32_t id, const Source& source) : Photo(engine, id, source, source) {}
    // The engine measures another copy of the photo, of any size.
    Photo(IPixora2& engine, int32_t id, const Source& photo, const Source& given);
    Photo(const Photo&) = delete;
    ~Photo() { m_engine.ReleaseImage(m_id); }

private:
    friend class Editor;

    IPixora2& m_engine;
    const int32_t m_id;
    const BufferData m_pixels;
    const int32_t m_givenWidth;
    int32_t m_lastMaskID = 0;                  // for all buffers, since they share the warps
    std::list<std::vector<uint8_t>> m_planes;  // of raw masks, which the engine does not copy
};

// How a tool is used this time.
struct Use {
    int32_t version = EFFECT_VERSION_LATEST;
    double amount = 1;        // 0 leaves the sliders neutral, 1 takes them where the tool wants them
    int32_t onlySlider = -1;  // counted from 0: the amount is for this one, and all others get 1
};

// What queries and detections found, by name.
using Answers = std::map<std::string, std::vector<double>>;

// A method of the engine, and the line that names it.
template <class... Arguments>
struct BufferMethod {
    BufferMethod(auto method, std::source_location at = std::source_location::current())
        : call(method), where(at) {}

    std::function<HRESULT(IPixora2&, int32_t, int32_t, Arguments...)> call;
    std::source_location where;
};

// One buffer of one photo, with its edits.
class Editor {
public:
    using Tool = void (*)(Editor&);

    Editor(Photo& photo, int32_t bufferID, const Source& source);  // the photo at any size
    Editor(const Editor&) = delete;
    ~Editor() { Engine().UnregisterImageRatio(ImageID(), m_bufferID); }

    // ---- For tools: places and sliders ----

    // Records count in pixels of the photo, whatever the size of the buffer. These take shares of it.
    int32_t Width() const { return m_photo.m_pixels.nWidth; }
    int32_t Height() const { return m_photo.m_pixels.nHeight; }
    const BufferData& PhotoPixels() const { return m_photo.m_pixels; }
    int32_t X(double share) const { return Round(share * Width()); }
    int32_t Y(double share) const { return Round(share * Height()); }
    int32_t Length(double share) const;  // of the longer side; at least a pixel

    // The unedited buffer, and places in it.
    const BufferData& Pixels() const { return m_pixels; }
    int32_t BufferX(double share) const { return Round(share * m_pixels.nWidth); }
    int32_t BufferY(double share) const { return Round(share * m_pixels.nHeight); }

    // A value on the way from neutral to the wanted one, as far as the use says.
    template <class T>
    T Slider(T wanted, std::type_identity_t<T> neutral = 0) {
        const double value = neutral + NextAmount() * (wanted - neutral);
        return static_cast<T>(std::is_integral_v<T> ? std::round(value) : value);
    }

    // ---- For tools: edits and masks ----

    TrTaskInfo task;  // fresh for each tool, with the version of its use

    // Pushes its part of `task`. The engine forgets face tasks with each render, so the last record of each
    // is kept here and goes with every output.
    void Push(TaskID id);

    // Crops to what the lens correction of `task` leaves.
    CropRect CropToLens();

    // Sends one mask under a new identifier; a brush mask with its points.
    template <class Info>
    MaskRef Send(MaskType type, Info info, std::vector<BrushPointInfo> points = {}) {
        info.nMaskID = NewMaskID();
        return SendMask({type, info.nMaskID}, &info, points);
    }

    // A raw mask of one byte for each pixel of the buffer, row after row.
    MaskRef SendRaw(std::vector<uint8_t> plane, RawMaskInfo info = {});

    // For all other records: strokes of liquify, meshes, faces.
    int32_t NewMaskID();
    void Send(const BaseMaskInfo& record);

    // ---- For tools: queries and detections ----

    // Pushes a query and renders, so that its answer is there.
    void Query(TaskID id);

    // A method that begins with image and buffer: Call(&IPixora2::Detect_AutoTone, &task).
    template <class... Arguments>
    void Call(std::type_identity_t<BufferMethod<Arguments...>> method, Arguments... arguments) const {
        Check(method.call(Engine(), ImageID(), m_bufferID, arguments...), method.where);
    }
    IPixora2& Engine() const { return m_photo.m_engine; }
    Reference<ISelectionTool> SelectionTool() const;
    int32_t ImageID() const { return m_photo.m_id; }
    int32_t BufferID() const { return m_bufferID; }

    // Some numbers, or an array of them.
    template <std::convertible_to<double>... Numbers>
    void Answer(const std::string& name, Numbers... numbers) {
        m_run.answers[name] = {static_cast<double>(numbers)...};
    }
    template <std::ranges::range Values = std::initializer_list<double>>
    void Answer(const std::string& name, const Values& values) {
        m_run.answers[name].assign(std::ranges::begin(values), std::ranges::end(values));
    }

    // ---- For the program around them ----

    // Adds the edits of a tool to those that are there.
    Answers Apply(Tool tool, const Use& use = {});

    // The user drags a slider of the tool that was applied last, and no other edit stays. Its masks are not
    // sent again, unless they may depend on a slider or an answer.
    Answers Drag(const Use& use);

    int32_t SlidersOfLastTool() const { return m_run.sliders; }

    // Takes back all edits, masks and warps.
    void Clear();

    // The region that is the whole result: the buffer, or what its crop leaves.
    ROI Frame() const;

    Picture Render(int bits = 8);  // in sRGB
    // Into a picture of the size of the region.
    void RenderInto(Picture& result, const ROI& region = {});

    // The two halves of a render, between which a cancel may come.
    void Start() const { Call(&IPixora2::Image_StartRunAllTask); }
    HRESULT Run(const OutputBufferSetting& output, const ROI& region = {});

private:
    // One use of a tool.
    struct ToolRun {
        Tool tool = nullptr;
        Use use;
        bool masksAreSent = false;  // by the run before
        std::vector<int32_t> maskIDs;
        size_t usedMaskIDs = 0;
        int32_t sliders = 0;
        bool masksMayVary = false;
        Answers answers;
    };
    struct FaceTask {
        int32_t version = 0;
        std::vector<FaceAmount> faces;
    };

    static int32_t Round(double value) { return static_cast<int32_t>(std::lround(value)); }
    double NextAmount();
    MaskRef SendMask(MaskRef mask, const void* info, std::vector<BrushPointInfo>& points);
    Answers RunTool(ToolRun run);
    void ClearTasks();

    Photo& m_photo;
    const int32_t m_bufferID;
    const BufferData m_pixels;
    ToolRun m_run;
    std::map<TaskID, FaceTask> m_faceTasks;
    bool m_hasEffectInfo = false;
};

// The part of the record that its face task reads; null for other tasks.
FaceEffectSetting* FaceSetting(TrTaskInfo& task);

// The record of an output that is this picture.
OutputBufferSetting OutputInto(Picture& picture);

// Gives one more mask its values in the record of a masked task.
template <class Entry, int32_t kFreshMaskID>
void AddMask(MaskedEntries<Entry, kFreshMaskID>& setting, MaskRef mask,
             const std::type_identity_t<Entry>& values) {
    setting.entries[setting.nCount] = values;
    setting.nMaskType[setting.nCount] = mask.nMaskType;
    setting.nMaskID[setting.nCount++] = mask.nMaskID;
}

}  // namespace pixora::host
