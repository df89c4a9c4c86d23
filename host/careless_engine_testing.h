// Stands between the examples and an engine, and spoils, drops and repeats their calls on the way.
#pragma once

#include <unistd.h>

#include <functional>
#include <set>
#include <string>
#include <tuple>

#include "com/engine_object.h"
#include "spoiler_testing.h"

namespace pixora::host {

// Gives the macros below one class through which a method of either interface can be named. The
// address of an inherited method keeps the type of the interface that declares it.
struct EngineInterfaces : IPixora2, ISelectionTool {};

// Used only inside decltype: it turns the parameter list of a method into a tuple type from which
// PARAMETER picks single types. An overloaded name cannot be deduced here, so the overloads are
// written out by hand.
template <class Interface, class... Parameters>
std::tuple<Parameters...> ParametersOf(HRESULT (Interface::*)(Parameters...));

// Nearly every override goes through Pass, which decides on the blunders, and from there to Call,
// which logs, times and makes the real call.
class CarelessEngine final : public EngineInterfaces {
public:
    struct Habits {
        int32_t callsPerMistake = 0;  // 0: none
        // Pass then answers S_OK whatever the engine said, so the caller goes on with outputs that
        // may never have been filled. The log still shows the real result.
        bool ignoresFailures = false;
        // Has to be set before callsPerMistake is more than 0, as calling an empty std::function
        // throws.
        std::function<void()> interrupt;  // does something else between two calls
    };
    Habits habits;

    // The engine must really be a CPixora, since the cast does not check it, and both references
    // must outlive this object. With 0 seconds alarm sets no timer, so calls have no limit.
    CarelessEngine(IPixora2& engine, Spoiler& spoiler, uint32_t secondsForACall)
        : m_engine(static_cast<CPixora&>(engine)), m_spoiler(spoiler), m_secondsForACall(secondsForACall) {}

    // The call as it is. If it takes too long, SIGALRM ends the process.
    template <class Method, class... Arguments>
    HRESULT Call(const char* name, Method method, const Arguments&... arguments) {
        // Name and arguments are logged before the call and the result after it, so an entry
        // without a result belongs to a call that did not come back.
        m_spoiler.Log() << "  " << name;
        (Tell(arguments), ...);
        // A process has only one such timer: each call sets it anew, and alarm(0) below takes it
        // back so that it cannot go off between calls.
        alarm(m_secondsForACall);
        const HRESULT hr = (m_engine.*method)(arguments...);
        alarm(0);
        // Any other answer, also a failure such as E_FAIL, counts as having got past the checks.
        // Erasing a name that is not in the set does nothing.
        if (hr != E_POINTER && hr != E_INVALIDARG) Unreached().erase(name);
        // Back to decimal, as the stream stays as it is and Tell would write the next arguments in
        // hex.
        m_spoiler.Log() << ": " << std::hex << hr << std::dec << '\n';
        return hr;
    }

    // The methods in which no call of this process has got past the first checks.
    static std::set<std::string>& Unreached() {
        // Built at first use, because the static members made by OVERRIDE insert their names
        // before main starts, when a plain global might not exist yet.
        static std::set<std::string> names;
        return names;
    }

    // The memory of a tool is gone, also if it was thrown out half way.
    void EndTool() {
        // Goes straight to the engine, so that this call is never dropped or spoiled. Without the
        // reset below, the next Image_RunAllTask would write through a pointer into freed memory.
        m_engine.ManualBrush_End();
        m_histogramOfTool = nullptr;
    }

    // The identifier is not looked at: the answer is the ISelectionTool part, so callers may ask
    // for that interface only. The cast must come before the pointer becomes void*, as the two
    // bases lie at different addresses.
    HRESULT QueryInterface(const GUID&, void** ppv) override {
        *ppv = static_cast<ISelectionTool*>(this);
        return S_OK;
    }
    // Nothing is counted. Whoever created the object keeps it alive, and Release never deletes it.
    uint32_t AddRef() override { return 1; }
    uint32_t Release() override { return 1; }

    // An output or histogram stays in the list until a render gets through, which may be after the tool has
    // ended. So those of tools are replaced.
    HRESULT Image_PushTask(int32_t image, int32_t buffer, const TrTaskInfo* pTask) override {
        // Works on a copy, as the caller's record is const. It is read before any blunder is made,
        // so pTask must not be null.
        TrTaskInfo task = *pTask;
        task.outputBufferSetting = {};
        // A reference to the pointer inside the copy, so the assignment below redirects the task.
        // The tool's own pointer is remembered until the next Image_RunAllTask; a later push with
        // a histogram takes its place.
        if (HistogramDist*& histogram = task.histogramSetting.pHistogramDist) {
            m_histogramOfTool = histogram;
            // The contents are copied before the address is taken, so what the caller has set in
            // the record, such as bGammaEncode, still reaches the engine.
            histogram = &(m_histogram = *histogram);
        }
        return Pass("Image_PushTask", &IPixora2::Image_PushTask, image, buffer, &std::as_const(task));
    }
    HRESULT Image_RunAllTask(int32_t image, int32_t buffer, ROI region) override {
        const HRESULT hr = Pass("Image_RunAllTask", &IPixora2::Image_RunAllTask, image, buffer, region);
        // Hands the counts back to the tool, whatever the result was, and forgets the pointer in
        // the same step, so that it is written once at most.
        if (m_histogramOfTool) *std::exchange(m_histogramOfTool, nullptr) = m_histogram;
        return hr;
    }

    // Tools would take memory for a spoiled crop.
    HRESULT Image_GetTask(int32_t, int32_t, uint32_t, TrTaskInfo*) override { return E_FAIL; }

    HRESULT Image_AddEffectInfo(int32_t image, int32_t buffer, const BaseMaskInfo* pInfo) override {
        return PassOverloaded("Image_AddEffectInfo", &IPixora2::Image_AddEffectInfo, image, buffer, pInfo);
    }
    HRESULT Image_AddEffectInfo(int32_t image, int32_t buffer, const EffectInfo* pInfo) override {
        return PassOverloaded("Image_AddEffectInfo", &IPixora2::Image_AddEffectInfo, image, buffer, pInfo);
    }
    HRESULT Image_ClearEffectInfo(int32_t image, int32_t buffer, const BaseMaskClearInfo* pInfo) override {
        return PassOverloaded("Image_ClearEffectInfo", &IPixora2::Image_ClearEffectInfo, image, buffer,
                              pInfo);
    }
    // pParam has no type from which a spoiled record could be made, so it is treated like an
    // array: it is kept or becomes null.
    HRESULT Image_ClearEffectInfo(int32_t image, int32_t buffer, int32_t kind, const void* pParam) override {
        return Pass<kWithArrays>("Image_ClearEffectInfo", &IPixora::Image_ClearEffectInfo, image, buffer,
                                 kind, pParam);
    }

// All other methods, each with the number of its parameters.
#define EACH_0(F, name)
// Each line adds one item to the one before: EACH_3(ARGUMENT, X) becomes p0, p1, p2. A method with
// more than six parameters needs a further line.
#define EACH_1(F, name) F(name, 0)
#define EACH_2(F, name) EACH_1(F, name), F(name, 1)
#define EACH_3(F, name) EACH_2(F, name), F(name, 2)
#define EACH_4(F, name) EACH_3(F, name), F(name, 3)
#define EACH_5(F, name) EACH_4(F, name), F(name, 4)
#define EACH_6(F, name) EACH_5(F, name), F(name, 5)
// Takes the type from the interface, so signatures need not be repeated. A count that is too large
// fails in tuple_element_t, and one that is too small finds nothing to override.
#define PARAMETER(name, i) std::tuple_element_t<i, decltype(ParametersOf(&EngineInterfaces::name))> p##i
#define ARGUMENT(name, i) p##i
// The static member enters the name into Unreached at program start. The arguments take the way
// through a tuple because EACH_0 is empty and would leave a stray comma in a direct call of Pass.
#define OVERRIDE(name, count, arrays)                                                                      \
    static inline const bool k##name = Unreached().insert(#name).second;                                   \
    HRESULT name(EACH_##count(PARAMETER, name)) override {                                                 \
        return std::apply(                                                                                 \
            [&](auto... arguments) { return Pass<arrays>(#name, &EngineInterfaces::name, arguments...); }, \
            std::make_tuple(EACH_##count(ARGUMENT, name)));                                                \
    }
#define PASS(name, count) OVERRIDE(name, count, !kWithArrays)
// For methods with a pointer to several elements, whose length SpoilArgument cannot know.
#define PASS_ARRAYS(name, count) OVERRIDE(name, count, kWithArrays)
    // clang-format off
    PASS(AdjustWhiteBalance, 3) PASS(RedEyeDetection, 3) PASS(RedEyeRecovery, 3) PASS(AdjustToneSetting, 3)
    PASS(AdjustToneLevel, 3) PASS(AdjustClarity, 3) PASS(AdjustHSLColor, 3) PASS(CropRotate, 3)
    PASS(RemoveNoise, 3) PASS(GetResizeSharpSetting, 5) PASS(SetSharpeness, 4) PASS(ApplyVignetteEffect, 3)
    PASS(SetBlackWhite, 3) PASS(SpotRemove, 3) PASS(SpotRemoveDetection, 2) PASS(GetHistogram, 3)
    PASS(GetHistogramStrategy, 0) PASS(GetAutoToneSetting, 2) PASS(GetToneSettingInfo, 1)
    PASS(GetAutoWhiteBalance, 0) PASS(WhiteBalanceEffect, 3) PASS(ToneEffect, 3) PASS(ClarityEffect, 3)
    PASS(LevelEffect, 3) PASS(VignetteEffect, 3) PASS(HSLColorEffect, 3) PASS(BlackWhiteEffect, 3)
    PASS(OvUdExpsrImage, 3) PASS(SharpnessEffect, 3) PASS(SpotRemoveEffect, 3) PASS(RedEyeRecoveryEffect, 3)
    PASS(GradientEffect, 3) PASS(BrushEffect, 4) PASS(GetToneMappingInfo, 1) PASS(GetToneCurveInfo, 2)
    PASS(GetToneCurveSplitInfo, 3) PASS(GetDropperWhiteBalance, 4) PASS(GetWhitePointValue, 3)
    PASS(GetOvUdExpsrImage, 3) PASS(GetPixelInfo, 4) PASS(SetImage, 3) PASS(RegisterImageRatio, 4)
    PASS(UnregisterImageRatio, 2) PASS(ReleaseImage, 1) PASS(ReleaseAllImage, 0) PASS(Detect_Redeye, 3)
    PASS(Detect_CloneHeal, 3) PASS(Detect_AutoTone, 3) PASS(Detect_AutoWB, 3) PASS(Detect_AutoDenoise, 3)
    PASS(Query_ColorTemperature, 5) PASS(Query_TATMapInfo, 5) PASS(Query_ToneCurveTATMapInfo, 5)
    PASS(GetCropRegion, 4) PASS(GetWarppedPointSetting, 5) PASS(Mesh_QueryMeshTable, 2)
    PASS(Mesh_QueryValidMeshPoint, 4) PASS(Mesh_IsEnableAddMeshPoint, 5) PASS(Image_StartRunAllTask, 2)
    PASS(Image_CancelRunAllTask, 2) PASS(Image_PopTask, 3) PASS(Image_EraseTask, 4) PASS(Image_ClearTask, 2)
    PASS(Image_ClearAllEffectInfo, 2) PASS(ReleaseAllLensBlurBuffers, 0) PASS(ConfigProperty, 3)
    PASS(SetImageChunk, 3) PASS(RegisterImageRatioChunk, 4) PASS(GetOvUdExpsrImageChunk, 3)
    PASS(GetPixelInfoChunk, 4) PASS(GetDeviceCount, 1) PASS(SelectDevice, 1) PASS(RunAllTask, 2)
    PASS(PushTask, 1) PASS(PopTask, 1) PASS(EraseTask, 2) PASS(ClearTask, 0) PASS(GetTask, 2)
    PASS(AddEffectInfo, 1) PASS(ClearAllEffectInfo, 0) PASS(Query_FinalFeaturePoints, 4)
    PASS(Query_OriginalFeaturePoint, 3) PASS(ReleaseLensBlurBuffers, 2) PASS(Detect_AutoSaturation, 3)
    PASS(Detect_AutoSettings, 3)

    PASS(GetSelectionPath, 2) PASS(ComposeSelectionAlpha, 3) PASS(CombineSelectionMasks, 5)
    PASS(GetSelectionBoundary, 2) PASS(PostProcessing_Op2, 2) PASS(PostProcessing_Op4, 3)
    PASS(MagicSelection_Begin, 1) PASS(MagicSelection_End, 0) PASS(MagicSelection_Op5, 2)
    PASS(MagicSelection_Op6, 0) PASS(MagicSelection_Op7, 0) PASS(MagicSelection_Op8, 0)
    PASS(MagicSelection_Op9, 0) PASS(MagneticLasso_Begin, 1) PASS(MagneticLasso_End, 0)
    PASS(MagneticLasso_Op6, 2) PASS(MagneticLasso_Op21, 1) PASS(MagneticLasso_Op5, 0)
    PASS(MagneticLasso_Op7, 6) PASS(MagneticLasso_Op8, 2) PASS(MagneticLasso_Op9, 4)
    PASS(MagneticLasso_Op18, 0) PASS(MagneticLasso_Op10, 5) PASS(MagneticLasso_Op11, 2)
    PASS(MagneticLasso_Op12, 2) PASS(MagneticLasso_Op13, 2) PASS(MagneticLasso_Op14, 4)
    PASS(MagneticLasso_Op15, 0) PASS(MagneticLasso_GetPathCount, 1) PASS(MagneticLasso_GetPath, 1)
    PASS(MagneticLasso_Op19, 0) PASS(MagneticLasso_Op20, 0) PASS(BasicLasso_Begin, 1) PASS(BasicLasso_End, 0)
    PASS(BasicLasso_AddPoint, 2) PASS(BasicLasso_DrawMask, 1) PASS(BasicLasso_GetPathCount, 1)
    PASS(BasicLasso_GetPath, 1) PASS(BasicLasso_ClearPath, 0) PASS(AlphaMatting_Begin, 4)
    PASS(AlphaMatting_End, 0) PASS(AlphaMatting_Op5, 1) PASS(AlphaMatting_Op6, 6) PASS(AlphaMatting_Op7, 1)
    PASS(AlphaMatting_Op8, 2) PASS(AlphaMatting_Op9, 2) PASS(AlphaMatting_Op10, 2) PASS(AlphaMatting_Op11, 2)
    PASS(AlphaMatting_Op12, 1) PASS(AlphaMatting_Op13, 3) PASS(AlphaMatting_Reserved, 0)
    PASS(AlphaMatting_Op15, 2) PASS(AlphaMatting_Op18, 2) PASS(AlphaMatting_Op2, 0) PASS(AlphaMatting_Op16, 0)
    PASS(AlphaMatting_Op21, 0) PASS(AlphaMatting_Op22, 0) PASS(ManualBrush_Begin, 1) PASS(ManualBrush_End, 0)
    PASS(ManualBrush_AddPoint, 6)

    PASS_ARRAYS(Query_PerformanceInfo, 4) PASS_ARRAYS(GetDeviceInfo, 2) PASS_ARRAYS(CompareEffectVersion, 6)
    PASS_ARRAYS(CopySelectionPath, 1) PASS_ARRAYS(SelectionPathToMask, 4) PASS_ARRAYS(HitTestSelectionPath, 5)
    PASS_ARRAYS(MagicSelection_Op10, 4)
    // clang-format on

    private :
    // Then any number may count what a pointer points to.
    static constexpr bool kWithArrays = true;

    // Arguments come by value, so spoiling changes only the copies here and never the caller's
    // variables.
    template <bool kArrays = false, class Method, class... Arguments>
    HRESULT Pass(const char* name, Method method, Arguments... arguments) {
        // With callsPerMistake at 10, the rarities 12, 16 and 1 ask for one in 120, 160 and 10. At
        // 0 no dice are thrown at all.
        const auto blunders = [&](int32_t rarity) {
            return habits.callsPerMistake && m_spoiler.OneIn(habits.callsPerMistake * rarity);
        };
        if (blunders(12)) habits.interrupt();
        // A dropped call looks like a success, though its outputs are untouched.
        if (blunders(16)) return S_OK;
        // Comes before the spoiling, so the extra call has the sound arguments. Its result only
        // goes to the log.
        if (blunders(16)) Call(name, method, arguments...);
        // The inner fold is the same for all arguments: with two numbers and a record, both
        // numbers count as being beside a record.
        if (blunders(1)) (SpoilArgument<kArrays>(arguments, (std::is_pointer_v<Arguments> || ...)), ...);
        const HRESULT hr = Call(name, method, arguments...);
        // Only now, as the engine may read the spoiled copies until its call returns.
        m_spoiler.FreeCopies();
        return habits.ignoresFailures ? S_OK : hr;
    }

    // type_identity_t keeps the method out of deduction: Record follows from the last argument
    // alone, and that then selects the right overload.
    template <class Record>
    HRESULT PassOverloaded(
        const char* name, std::type_identity_t<HRESULT (IPixora2::*)(int32_t, int32_t, const Record*)> method,
        int32_t image, int32_t buffer, const Record* record) {
        return Pass(name, method, image, buffer, record);
    }

    // Beside a record most numbers name the picture, and with a wrong one the record would not be read.
    template <bool kArrays, class T>
    void SpoilArgument(T& argument, bool besideRecord) {
        if constexpr (kArrays) {
            // Two times out of three the argument stays as it is. Numbers are only lowered here,
            // so that a count does not go beyond the array.
            if (!m_spoiler.OneIn(3)) return;
            if constexpr (std::is_pointer_v<T>) argument = nullptr;
            if constexpr (std::is_integral_v<T>) m_spoiler.Lower(argument);
        } else if constexpr (std::is_pointer_v<T>) {
            // Seven times out of eight, because Pass comes here only when a mistake is due.
            if (!m_spoiler.OneIn(8)) m_spoiler.SpoilPointer(argument);
        } else if constexpr (requires { m_spoiler.Spoil(argument); }) {
            // Types for which the Spoiler has no Spoil fall through the requires above and stay
            // unchanged.
            if (m_spoiler.OneIn(besideRecord ? 12 : 3)) m_spoiler.Spoil(argument);
        }
    }

    template <class T>
    void Tell(const T& argument) {
        if constexpr (std::is_arithmetic_v<T>) {
            // The plus promotes small types, so that a uint8_t is written as a number and not as a
            // character.
            m_spoiler.Log() << ' ' << +argument;
        } else if constexpr (std::is_convertible_v<T, const TrTaskInfo*>) {
            // The task may be null here, since Call also logs arguments that are already spoiled.
            if (argument) m_spoiler.Log() << " task " << argument->eTaskID;
        }
    }

    CPixora& m_engine;
    Spoiler& m_spoiler;
    const uint32_t m_secondsForACall;
    // Stands in for the histogram of the tool in queued tasks, so this object has to live as long
    // as the engine's list may name it.
    HistogramDist m_histogram;
    // Where Image_RunAllTask is to copy m_histogram, or null if no tool waits for it.
    HistogramDist* m_histogramOfTool = nullptr;
};

}  // namespace pixora::host
