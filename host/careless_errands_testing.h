// The calls that no example makes, with sound arguments: the careless engine spoils them. An errand goes on
// whatever it is answered.
#pragma once

#include <cstring>
#include <list>
#include <numeric>

#include "careless_engine_testing.h"
#include "careless_pixels_testing.h"
#include "editor.h"
#include "face_tools.h"
#include "mask_tools.h"

namespace pixora::host {

// Each errand makes its own noisy buffers in the size of the editor's picture, calls a group of
// related methods and throws the results away. Wrong values come from two sides: the careless
// engine spoils arguments on their way, and PerhapsSpoiled spoils values before they are handed
// over.
class Errands {
public:
    Errands(CarelessEngine& engine, Editor& editor, Spoiler& dice)
        : m_engine(engine), m_editor(editor), m_dice(dice) {}

    // Draws one errand for each call. A new errand must take no parameters and return void, and is
    // run only if it is in this list.
    void RunOne() {
        (this->*m_dice.Any({&Errands::OlderEdits, &Errands::OlderList, &Errands::OlderMasks,
                            &Errands::AskAboutPixels, &Errands::AskAboutCurvesAndColours,
                            &Errands::AskAboutFaces, &Errands::AskAboutTheEngine, &Errands::ClearMasks,
                            &Errands::Paths, &Errands::CombineMasks, &Errands::MagicSelection,
                            &Errands::Lassos, &Errands::SoftMasking}))();
    }

private:
    using Engine = CarelessEngine;

    // ---- Arguments ----

    int32_t X() { return m_dice.Below(m_width); }
    // Like X, a position inside the picture, which must therefore be at least one pixel wide and
    // high.
    int32_t Y() { return m_dice.Below(m_height); }
    // One of eleven steps from 0 to 1, both ends included.
    float Share() { return m_dice.Below(11) / 10.0f; }
    // From 1 to 4: so few that different errands often name the same mask.
    int32_t MaskID() { return 1 + m_dice.Below(4); }
    // Never empty and never outside the picture: with a width of 100 and left at 30, the right
    // edge lies between 31 and 100.
    MVRECT Box() {
        const int32_t left = X(), top = Y();
        return {left, top, left + 1 + m_dice.Below(m_width - left), top + 1 + m_dice.Below(m_height - top)};
    }
    // Works on its own copy and spoils it half of the time, independently of the habits of the
    // careless engine. It serves above all for elements of arrays and for numbers that PASS_ARRAYS
    // would only lower.
    template <class Record>
    Record PerhapsSpoiled(Record record) {
        if (m_dice.OneIn(2)) m_dice.Spoil(record);
        return record;
    }

    // Nothing is taken out of the list again, so the pixels stay valid for the life of this object
    // and its memory grows with each errand.
    Pixels& NewPixels(PixelFormat format, bool rowsApart = false) {
        return m_pixels.emplace_back(m_dice, m_width, m_height, format, rowsApart);
    }
    // The result only points to the pixels: copies of it share the same memory.
    BufferData Noise(PixelFormat format) { return NewPixels(format).Block(); }
    PixelFormat PictureFormat() { return m_dice.Any({PF_BGRA32, PF_BGRA64}); }

    // Empty, full, specks or noise.
    BufferData Mask() {
        const BufferData mask = Noise(PF_GRAY8);
        // The least value that becomes 255. With 0 the mask is full and with 256 it is empty; 250
        // leaves 6 of 256 values, which gives specks, and 20 leaves small holes. With -1 the loop
        // does not run and the grey noise stays.
        const int32_t least = m_dice.Any({0, 20, 128, 250, 256, -1});
        // Runs over the whole stride, so the padding at the end of the rows is changed as well.
        for (int32_t i = 0; least >= 0 && i < mask.nStride * mask.nHeight; ++i)
            mask.pBuffer[i] = mask.pBuffer[i] >= least ? 255 : 0;
        return mask;
    }

    // ---- The engine ----

    template <class... Records>
    void CallWithFreshRecords(const BufferData& in, const BufferData& out,
                              HRESULT (Engine::*... methods)(const BufferData*, const BufferData*,
                                                             const Records*)) {
        ((m_engine.*methods)(&in, &out, std::make_unique<Records>().get()), ...);
    }

    void OlderEdits() {
        // One time in four both names point to the same pixels, so the edit works in place.
        const BufferData in = Noise(PictureFormat()), out = m_dice.OneIn(4) ? in : Noise(PictureFormat());
        // The type of each record is deduced from the signature of its method, so an entry here
        // needs no more than the name. Only methods with two buffers and one record fit; the
        // others follow below.
        CallWithFreshRecords(
            in, out, &Engine::AdjustWhiteBalance, &Engine::RedEyeRecovery, &Engine::AdjustToneSetting,
            &Engine::AdjustToneLevel, &Engine::AdjustClarity, &Engine::AdjustHSLColor, &Engine::CropRotate,
            &Engine::RemoveNoise, &Engine::ApplyVignetteEffect, &Engine::SetBlackWhite, &Engine::SpotRemove,
            &Engine::WhiteBalanceEffect, &Engine::ToneEffect, &Engine::ClarityEffect, &Engine::LevelEffect,
            &Engine::VignetteEffect, &Engine::HSLColorEffect, &Engine::BlackWhiteEffect,
            &Engine::SharpnessEffect, &Engine::SpotRemoveEffect, &Engine::RedEyeRecoveryEffect);
        // Used only as a holder of the single settings that the calls below need.
        TrTaskInfo task;
        GradientEffectSetting gradients;
        BrushEffectSetting brushes;
        // Both lists get the same count, from 0 to 24, while their entries keep their defaults.
        gradients.nCount = brushes.nCount = m_dice.Below(25);
        const BrushPointList points;
        ToneMappingInfo mapping;
        m_engine.GradientEffect(&in, &out, &gradients);
        m_engine.BrushEffect(&in, &out, &brushes, &points);
        m_engine.SetSharpeness(&in, &out, &task.sharpnessSetting, 0);
        m_engine.GetResizeSharpSetting(m_width, m_height, X(), Y(), &task.sharpnessSetting);
        m_engine.SpotRemoveDetection(&in, &task.spotSetting);
        m_engine.GetAutoToneSetting(&in, &task.toneSetting);
        // Gets the same record as the call before, with whatever that has left in it.
        m_engine.GetToneSettingInfo(&task.toneSetting);
        m_engine.GetToneMappingInfo(&mapping);
        m_engine.GetHistogramStrategy();
        m_engine.GetAutoWhiteBalance();
    }

    // Takes the list that knows no image or buffer number through its life: fill, ask, run, erase,
    // pop and clear.
    void OlderList() {
        const BufferData in = Noise(PictureFormat()), out = Noise(PictureFormat());
        for (int32_t i = 0; i < 4; ++i) {
            TrTaskInfo task;
            // The contrast below is set for each kind, also for those that are not about tone.
            task.eTaskID = m_dice.Any({TASK_TONE, TASK_RED_EYE_RECOVERY, TASK_CROP_ROTATE, TASK_TONE_CURVE});
            task.toneSetting.nContrast = 30;
            m_engine.PushTask(&task);
        }
        TrTaskInfo answer;
        const EffectInfo info;
        // From 0 to 3, to fit the four tasks pushed above.
        m_engine.GetTask(m_dice.Below(4), &answer);
        m_engine.RunAllTask(&in, &out);
        m_engine.EraseTask(0, m_dice.Below(3));
        m_engine.PopTask(&answer);
        m_engine.AddEffectInfo(&info);
        // The two clearing calls come last, so that the next errand does not start with what this
        // one has added, unless the careless engine drops or spoils one of them.
        m_engine.ClearAllEffectInfo();
        m_engine.ClearTask();
    }

    void OlderMasks() {
        // One number for the points, the record and the exposure at the end, so that the exposure
        // names the mask that was just added.
        const int32_t maskID = MaskID();
        std::vector<BrushPointInfo> points;
        while (points.size() < 3) points.push_back({maskID, X(), Y(), 4, 9, 80, m_dice.OneIn(3)});
        const std::vector<MaskRun> runs = RunsOfOval(Box());
        // Filled for all three kinds at once, so that each effectID finds its part. The record
        // only points to points and runs, which therefore stay in variables of their own until the
        // call is over.
        const EffectInfo info{.effectID = m_dice.Any({TASK_BRUSH, TASK_BRUSH_LIST, TASK_SELECTION}),
                              .brushPoint = points[0],
                              .brushPoints = {points.data(), static_cast<int32_t>(points.size())},
                              .nSelectionID = maskID,
                              .nRunCount = static_cast<int32_t>(runs.size()),
                              .nFeather = m_dice.Below(101),
                              .pRuns = runs.data()};
        m_engine.Image_AddEffectInfo(m_image, m_buffer, &info);
        // Clears what earlier work has left in the editor's task before the exposure is set.
        m_editor.task = {};
        // A list of brush points is exposed as TASK_BRUSH too; only a selection keeps its own
        // kind.
        Expose(m_editor, {info.effectID == TASK_SELECTION ? TASK_SELECTION : TASK_BRUSH, maskID}, 1);
    }

    // The records of all kinds, with their own identifier or another's.
    void ClearMasks() {
        const auto anyKind = [&] {
            return m_dice.Any({MASK_TYPE_BRUSH, MASK_TYPE_GRADIENT, MASK_TYPE_SELECTION, MASK_TYPE_RAW,
                               MASK_TYPE_WARP, MASK_TYPE_MESH, MASK_TYPE_ELLIPSE, MASK_TYPE_FEATURE_POINTS,
                               MASK_TYPE_CIRCLE_FOCUS, MASK_TYPE_LINEAR_FOCUS});
        };
        // Spoiled before its number is handed on, so that a wrong nMaskID turns up in all the
        // records alike.
        const LiquifyPointSetting point = PerhapsSpoiled(
            LiquifyPointSetting{.nMaskID = MaskID(), .nMode = m_dice.Any({LIQUIFY_PUSH, LIQUIFY_PROTECT})});
        MaskClearInfo shape(anyKind());
        BrushMaskClearInfo brush;
        MeshMaskClearInfo mesh;
        LiquifyMaskClearInfo strokes;
        shape.nMaskID = brush.nMaskID = mesh.nMaskID = point.nMaskID;
        brush.bInfoImage = m_dice.OneIn(2);
        // This record only points to the setting, so one time in eight it has none.
        strokes.pLiquifyPointSetting = m_dice.OneIn(8) ? nullptr : &point;
        // Through pointers to the base, each record goes to the same overload, and the engine has
        // only effectID to tell what lies behind the pointer.
        for (BaseMaskClearInfo* record : std::array<BaseMaskClearInfo*, 4>{&shape, &brush, &mesh, &strokes}) {
            if (m_dice.OneIn(4)) record->effectID = anyKind();
            m_engine.Image_ClearEffectInfo(m_image, m_buffer, record);
        }
        m_engine.Image_ClearEffectInfo(m_image, m_buffer, anyKind(),
                                       &point);  // it begins with its identifier
        m_engine.ReleaseLensBlurBuffers(m_image, m_buffer);
    }

    void AskAboutPixels() {
        const PixelFormat format = PictureFormat();
        // The formats differ about one time in eight: one in four draws anew, and half of those
        // draws give the same format again.
        BufferData in = Noise(format), out = Noise(m_dice.OneIn(4) ? PictureFormat() : format);
        // Each row is a block of its own here, so reading past the end of one row does not land in
        // the next.
        const BufferDataChunk rowsIn = NewPixels(format, true).Chunk(),
                              rowsOut = NewPixels(format, true).Chunk();
        const MVRECT box = Box();
        // Both buffers get the same box, which also makes up the region below. Otherwise rectROI
        // stays as Block has left it.
        if (m_dice.OneIn(2)) in.rectROI = out.rectROI = box;
        const CropRegion region{m_dice.Any({0.0f, 0.0f, 10.0f}), box.left, box.top, box.Width(),
                                box.Height()};
        const OvUdExpsrSetting warning{.nOverThreshold = 245, .nUnderThreshold = 10, .nOverColor = {255}};
        HistogramDist counts{.bGammaEncode = m_dice.OneIn(2)};
        PixelInfo pixel{.bCalcROMMRGB = m_dice.OneIn(2), .bCalcHSV = m_dice.OneIn(2)};
        RedEyeRecoverySetting eye;
        m_engine.GetHistogram(&in, &region, &counts);
        m_engine.RedEyeDetection(&in, &region, &eye);
        m_engine.GetPixelInfo(&in, X(), Y(), &pixel);
        // Gets the record of the call before, so a value that is not written here is still the one
        // from there.
        m_engine.GetPixelInfoChunk(&rowsIn, X(), Y(), &pixel);
        m_engine.OvUdExpsrImage(&in, &out, &warning);
        m_engine.GetOvUdExpsrImage(&in, &out, &warning);
        m_engine.GetOvUdExpsrImageChunk(&rowsIn, &rowsOut, &warning);
    }

    void AskAboutCurvesAndColours() {
        // The first has room for each value of 16 bits, the second for each value of 8 bits.
        std::vector<int32_t> table(65536), finished(256);
        // Counts from 0 to 255, so the manual table maps each value to itself. Its length must
        // agree with nManualCount below.
        std::iota(finished.begin(), finished.end(), 0);
        // The three points rise from (0, 0) over (0.4, 0.6) to (1, 1). With a count of 0 they are
        // there but not counted.
        const ChannelSetting curve{.nLights = m_dice.Any({0, 40}),
                                   .nPointCount = m_dice.Any({0, 3}),
                                   .fPointX = {0, 0.4f, 1},
                                   .fPointY = {0, 0.6f, 1},
                                   .bManual = m_dice.OneIn(3),
                                   .nManualBoundary = 255,
                                   .nManualCount = 256,
                                   .pnManualMappingTable = finished.data()};
        ToneMappingInfo mapping{table.data()};
        m_engine.GetToneCurveInfo(&curve, &mapping);
        // The three copies of the curve share one manual table. The last number goes from 0 to 2,
        // one for each copy.
        m_engine.GetToneCurveSplitInfo({{curve, curve, curve}}, &mapping, m_dice.Below(3));

        // Each element is spoiled on its own, so that one wrong channel can stand beside two sound
        // ones.
        const double colour[] = {PerhapsSpoiled(0.9), PerhapsSpoiled(1.0), PerhapsSpoiled(0.8)};
        double temperature = 0, tint = 0;
        m_engine.GetDropperWhiteBalance(colour, &temperature, &tint, 255);
        m_engine.GetWhitePointValue(colour, &temperature, &tint);
    }

    void AskAboutFaces() {
        const std::vector<FaceFeaturePoints> faces{FindFace(m_editor, 1), FindFace(m_editor, 2, 90)};
        const FeaturePointsInfo points = PointsRecord(faces);
        // The second numbers, 1 and 2, are those with which the two faces were asked for above.
        FaceAmount amounts[] = {{m_dice.Below(101), 1}, {m_dice.Below(101), 2}};
        EyeEnlargeSetting eyes;
        FaceThinningSetting thinning;
        // Both settings point to the same amounts, which must therefore outlive the query.
        eyes.pArray = thinning.pArray = amounts;
        eyes.nArraySize = thinning.nArraySize = std::size(amounts);
        // A point of an eye, one of the outline, or a default one that was taken from no face.
        FeaturePoint point = m_dice.Any({faces[0].lEye[0], faces[0].faceOutline[3], FeaturePoint{}});
        const OriginalFeaturePointQuery query{0, &eyes, &thinning, &points, &point};
        m_engine.Query_OriginalFeaturePoint(m_editor.Width(), m_editor.Height(), &query);
        FaceFeaturePoints moved;
        m_engine.Query_FinalFeaturePoints(m_image, m_buffer, &moved, m_dice.Below(3));
    }

    void AskAboutTheEngine() {
        uint32_t count = 1 + m_dice.Below(5);
        // Has as many records as the count says. Query_PerformanceInfo is in PASS_ARRAYS, so the
        // pointer to the count may become null, but the count itself never grows beyond this room.
        std::vector<PerformanceRecord> records(count);
        m_engine.Query_PerformanceInfo(m_image, m_buffer, &count, records.data());

        OclDevInfo device;
        m_engine.GetDeviceCount(&count);
        m_engine.GetDeviceInfo(1, &device);
        // Only the index is spoiled here, so the rest of the record stays as GetDeviceInfo has
        // left it.
        device.nIndex = PerhapsSpoiled(device.nIndex);
        m_engine.SelectDevice(&device);

        // With int32_t named as the type, a plain number is spoiled and not an enumerator.
        const int32_t tasks[] = {TASK_TONE, PerhapsSpoiled<int32_t>(TASK_NOISE)};
        const int32_t versions[] = {EFFECT_VERSION_7, PerhapsSpoiled<int32_t>(EFFECT_VERSION_8)};
        // The second pair of lists is the last entry of the first pair, so the lengths 2 and 1
        // both stay inside the arrays.
        m_engine.CompareEffectVersion(tasks, versions, 2, tasks + 1, versions + 1, 1);
    }

    // ---- The selection tool ----

    void Paths() {
        const BufferData mask = Mask(), picture = Noise(PF_BGR24), joined = Noise(PF_BGRA32);
        std::vector<MaskRun> runs = RunsOfOval(Box());
        // About one run in twenty ends up spoiled: one in ten is picked, and PerhapsSpoiled
        // changes half of those.
        for (MaskRun& run : runs) run = m_dice.OneIn(10) ? PerhapsSpoiled(run) : run;
        const auto count = static_cast<int32_t>(runs.size());
        uint32_t boundary[4];
        uint8_t isInside = 0;
        m_engine.GetSelectionBoundary(&mask, boundary);
        m_engine.ComposeSelectionAlpha(&picture, &mask, &joined);
        // The position is spoiled here because PASS_ARRAYS would only lower it, and the count must
        // not grow beyond the runs.
        m_engine.HitTestSelectionPath(count, runs.data(), PerhapsSpoiled(X()), PerhapsSpoiled(Y()),
                                      &isInside);
        m_engine.SelectionPathToMask(count, runs.data(), &mask, m_dice.OneIn(2));
    }

    void CombineMasks() {
        // One time in three the result goes over the first mask while that is still an input.
        const BufferData first = Mask(), second = Mask(), out = m_dice.OneIn(3) ? first : Mask();
        // Each setting is laid into a zeroed room as large as the larger of the two records, so
        // that a kind with a larger record reads zeros after it and not foreign memory. A new kind
        // with a still larger record has to be added to std::max, as memcpy copies the whole
        // setting.
        const auto combine = [&](SelectionMaskKind kind, const auto& sound) {
            // A spoiled kind reads the setting as another's.
            alignas(double) char
                room[std::max(sizeof(LensCorrectMaskSetting), sizeof(RotateCropMaskSetting))] = {};
            const auto setting = PerhapsSpoiled(sound);
            std::memcpy(room, &setting, sizeof(setting));
            m_engine.CombineSelectionMasks(&first, &second, kind, room, &out);
        };
        const MVRECT box = Box();
        // These two kinds get a plain 0 as their setting.
        combine(m_dice.Any({SELECTION_MASK_UNION, SELECTION_MASK_INTERSECTION}), 0);
        combine(SELECTION_MASK_LENS_CORRECT,
                LensCorrectMaskSetting{{.nDistortion = 30, .nVertical = -15}, m_dice.OneIn(2)});
        combine(SELECTION_MASK_ROTATE_CROP, RotateCropMaskSetting{m_dice.Any({0.0f, 10.0f}), box.left,
                                                                  box.top, box.Width(), box.Height()});
        combine(SELECTION_MASK_FEATHER, m_dice.Below(20));
        // From -10 to 9, so that negative amounts and zero turn up as well.
        combine(SELECTION_MASK_GROW, m_dice.Below(20) - 10);
    }

    void MagicSelection() {
        const BufferData picture = Noise(PF_BGR24), hard = Mask();
        SelectionResult result{.mask = Mask()};
        // Spoiled one by one, as the careless engine treats the strokes as an array and leaves its
        // elements alone.
        const SelectionStroke strokes[] = {PerhapsSpoiled(SelectionStroke{X(), Y(), 2, false, 60, false}),
                                           PerhapsSpoiled(SelectionStroke{X(), Y(), 0, true, 30, true})};
        m_engine.MagicSelection_Begin(&picture);
        m_engine.MagicSelection_Op10(&result, strokes, m_dice.Any({0, 255, 256}), std::size(strokes));
        // Works on the mask that the call before was given for its result, so the order of these
        // calls matters.
        m_engine.PostProcessing_Op2(&result.mask, &hard);
        m_engine.PostProcessing_Op4(&picture, &hard, &result.mask);
        // CallEach keeps the order, so MagicSelection_End has to stay the last entry.
        CallEach({&Engine::MagicSelection_Op6, &Engine::MagicSelection_Op7, &Engine::MagicSelection_Op8,
                  &Engine::MagicSelection_Op9, &Engine::MagicSelection_End});
    }

    void Lassos() {
        const BufferData picture = Noise(PF_BGR24);
        SelectionResult result{.mask = Mask()};
        LassoPoint point;
        // Neither lasso is ended in this errand, so the next one begins both again on top of the
        // old state. Their pixels stay in m_pixels meanwhile.
        m_engine.MagneticLasso_Begin(&picture);
        m_engine.BasicLasso_Begin(&result.mask);
        m_engine.MagneticLasso_Op6(X(), Y());
        // The two tools take turns, so that each has several points before the paths are fetched.
        for (int32_t i = 0; i < 3; ++i) {
            m_engine.BasicLasso_AddPoint(X(), Y());
            // Hands out the address of both coordinates, and the next call takes them from there.
            // If this call is dropped, the values of the round before are used again.
            m_engine.MagneticLasso_Op9(&point.x, &point.y, X(), Y());
            m_engine.MagneticLasso_Op8(point.x, point.y);
            m_engine.MagneticLasso_Op10(0, &point, X(), Y(), 20);
            (m_engine.*m_dice.Any({&Engine::MagneticLasso_Op11, &Engine::MagneticLasso_Op12,
                                   &Engine::MagneticLasso_Op13}))(X(), Y());
            m_engine.MagneticLasso_Op14(X(), Y(), 0, 0);
            m_engine.MagneticLasso_Op7(X(), Y(), m_dice.Below(50), Share(), 0, 0);
        }
        // Both paths are fetched before BasicLasso_ClearPath is called below.
        FetchPath(&Engine::MagneticLasso_GetPathCount, &Engine::MagneticLasso_GetPath);
        FetchPath(&Engine::BasicLasso_GetPathCount, &Engine::BasicLasso_GetPath);
        m_engine.MagneticLasso_Op21(&result);
        CallEach({&Engine::MagneticLasso_Op5, &Engine::MagneticLasso_Op15, &Engine::MagneticLasso_Op18,
                  &Engine::MagneticLasso_Op19, &Engine::MagneticLasso_Op20, &Engine::BasicLasso_ClearPath});
    }

    void SoftMasking() {
        const BufferData picture = Noise(PF_BGR24);
        BufferData hard = Mask(), matte = Mask(), piece = Mask();
        piece.rectROI = Box();
        m_engine.AlphaMatting_Begin(&picture, &hard, &matte, m_dice.Below(10));
        m_engine.AlphaMatting_Op5(m_dice.Below(4));
        // The offsets are negative or zero: with a width of 100 the first goes from -99 to 0
        // before it is spoiled.
        m_engine.AlphaMatting_Op6(0, 0, PerhapsSpoiled(-X()), PerhapsSpoiled(-Y()), 127, &piece);
        // From 1 to 255; a share of 0.5 gives 128.
        m_engine.AlphaMatting_Op7(1 + 254 * Share());
        m_engine.AlphaMatting_Op8(2 * Share(), m_dice.Below(256));
        m_engine.AlphaMatting_Op9(Share(), m_dice.Below(101));
        m_engine.AlphaMatting_Op10(m_dice.Below(10), m_dice.OneIn(2));
        m_engine.AlphaMatting_Op12(Share());
        m_engine.AlphaMatting_Op18(&hard, &matte);
        // Set only now, so that the calls above get the masks without a box. Box is called once,
        // so both masks have the same one.
        hard.rectROI = matte.rectROI = Box();
        m_engine.AlphaMatting_Op13(Share(), &hard, &matte);
        CallEach({&Engine::AlphaMatting_Op2, &Engine::AlphaMatting_Op16, &Engine::AlphaMatting_Op21,
                  &Engine::AlphaMatting_Op22, &Engine::AlphaMatting_Reserved});
    }

    // Without the count nobody knows how much room the path needs.
    template <class Count>
    void FetchPath(HRESULT (Engine::*getCount)(Count*), HRESULT (Engine::*getPath)(LassoPoint*)) {
        // Stays 0 if the call is dropped, and then no path is fetched.
        Count count = 0;
        (m_engine.*getCount)(&count);
        // The room is a temporary that lives until the call has returned; the path itself is
        // thrown away.
        if (count > 0) (m_engine.*getPath)(std::vector<LassoPoint>(count).data());
    }

    // Takes only methods without parameters. Their pointers have this one type because OVERRIDE
    // declares each of them in CarelessEngine itself.
    void CallEach(std::initializer_list<HRESULT (Engine::*)()> methods) {
        for (const auto method : methods) (m_engine.*method)();
    }

    Engine& m_engine;
    Editor& m_editor;
    Spoiler& m_dice;
    // Read once when the object is made, so it serves for one picture only. m_editor must stay
    // declared above these members, as they are initialised from it in this order.
    const int32_t m_image = m_editor.ImageID(), m_buffer = m_editor.BufferID();
    const int32_t m_width = m_editor.Pixels().nWidth, m_height = m_editor.Pixels().nHeight;
    // A list, because its elements never move: the chunks handed out point into the rows of the
    // Pixels objects themselves.
    std::list<Pixels> m_pixels;
};

}  // namespace pixora::host
