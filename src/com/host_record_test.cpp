// The records that host and engine exchange keep their layout for good: hosts are built at other times than
// the module.
#include <gtest/gtest.h>

#include <cstddef>
#include <cstring>
#include <vector>

#include "pixora/engine.h"
#include "pixora/selection_tool.h"

// Some records are polymorphic or derived. The platform's calling convention gives their fields fixed places
// too.
#pragma GCC diagnostic ignored "-Winvalid-offsetof"

namespace pixora {
namespace {

// Checked while compiling: a moved field stops the build before any test runs. The offset stands
// in parentheses so that an expression can be passed too.
#define PLACE(record, field, offset) static_assert(offsetof(record, field) == (offset))
#define SIZE(record, size) static_assert(sizeof(record) == (size))
// Pins both ends of a part. The offset alone would not show that a part had grown into padding, or
// that the last one had grown at all. Naming TrTaskInfo::field without an object is allowed here
// because sizeof does not evaluate its operand.
#define PART(field, offset, size)     \
    PLACE(TrTaskInfo, field, offset); \
    SIZE(TrTaskInfo::field, size)

// What the photo programs know that are built already. The record of a new task comes behind.
constexpr size_t kKnownSize = 32056;
// The lower bound lets the record grow at its end. The last known part, histogramSetting, starts
// at 31992 and takes 64 bytes, which gives exactly 32056.
static_assert(sizeof(TrTaskInfo) >= kKnownSize);

// Offset plus size gives the next offset: whiteBalanceSetting ends at 8 + 176 = 184, where its
// masks begin. Making one part larger therefore moves all parts behind it and fails their lines as
// well as its own.
PART(eTaskID, 0, 4);
PART(eEffectVersion, 4, 4);
PART(whiteBalanceSetting, 8, 176);
PART(whiteBalanceMaskSetting, 184, 1864);
PART(toneSetting, 2048, 88);
PART(hdrSetting, 2136, 40);
PART(toneMaskSetting, 2176, 1952);
PART(toothSetting, 4128, 32);
PART(dodgeBurnSetting, 4160, 64);
PART(tintSetting, 4224, 40);
PART(bwTintMaskSetting, 4264, 1864);
PART(bwMaskSetting, 6128, 72);
PART(blurMaskSetting, 6200, 32);
PART(meanBlurMaskSetting, 6232, 1496);
PART(lensBlurMaskSetting, 7728, 88);
PART(grainSetting, 7816, 2496);
PART(redEyeDetectionSetting, 10312, 56);
PART(redEyeRecoverySetting, 10368, 88);
PART(levelSetting, 10456, 140);
PART(levelRGBSetting, 10596, 60);
// Three channels of 232 bytes, the size of ChannelSetting, make 696. The one curve of
// toneCurveRGBSetting follows at 10656 + 696 = 11352.
PART(toneCurveSetting, 10656, 696);
PART(toneCurveRGBSetting, 11352, 232);
PART(claritySetting, 11584, 20);
PART(clarityMaskSetting, 11604, 1308);
PART(saturationSetting, 12912, 20);
// The one place where two parts do not adjoin: saturationSetting ends at 12912 + 20 = 12932, so 24
// bytes lie between. They belong to the layout as well, and the test of the defaults expects them
// to be zero.
PART(saturationMaskSetting, 12956, 1308);
PART(hslColorSetting, 14264, 116);
PART(hslColorMaskSetting, 14380, 5708);
PART(cropRotateSetting, 20088, 36);
PART(noiseSetting, 20124, 68);
PART(noiseMaskSetting, 20192, 3564);
PART(sharpnessSetting, 23756, 44);
PART(sharpnessMaskSetting, 23800, 1492);
PART(vignetteSetting, 25292, 60);
PART(lensCorrectSetting, 25352, 376);
PART(bwSetting, 25728, 48);
PART(colorSplashSetting, 25776, 56);
PART(colorSplashMaskSetting, 25832, 56);
PART(hueShiftSetting, 25888, 24);
PART(spotSetting, 25912, 48);
PART(objectSetting, 25960, 76);
PART(wrinkleSetting, 26036, 76);
PART(reservedGradient, 26112, 3056);
PART(showMaskSetting, 29168, 64);
PART(skinSmoothSetting, 29232, 32);
PART(skinToneSetting, 29264, 68);
PART(meshWarpSetting, 29332, 188);
PART(liquifySetting, 29520, 12);
PART(colorReplaceSetting, 29532, 40);
PART(colorReplaceMaskSetting, 29572, 2212);
PART(splitToneSetting, 31784, 24);
PART(cameraCorrectSetting, 31808, 48);
PART(eyeEnlargeSetting, 31856, 24);
PART(faceThinningSetting, 31880, 24);
PART(eyeBagRemovalSetting, 31904, 24);
PART(velmorPropertySetting, 31928, 8);
PART(outputBufferSetting, 31936, 56);
PART(histogramSetting, 31992, 64);

// From here on offsets count from the start of the named record, not of TrTaskInfo. Add the offset
// of the part to find a field in the whole: nTemperature is at 8 + 8 = 16.
PLACE(WhiteBalanceSetting, nWhitePointTemperature, 0);
PLACE(WhiteBalanceSetting, nWhitePointTint, 4);
PLACE(WhiteBalanceSetting, nTemperature, 8);
PLACE(WhiteBalanceSetting, nTint, 12);
PLACE(WhiteBalanceSetting, bFlag, 16);

PLACE(ToneSetting, dExposure, 0);
PLACE(ToneSetting, nRecovery, 8);
PLACE(ToneSetting, nFillLight, 12);
PLACE(ToneSetting, nWhitePoint, 16);
PLACE(ToneSetting, nBlackPoint, 20);
PLACE(ToneSetting, nBrightness, 24);
PLACE(ToneSetting, nContrast, 28);

PLACE(HDRSetting, nHdrParam1, 0);
PLACE(HDRSetting, nHdrParam3, 8);
PLACE(HDRSetting, fHdrParam4, 12);
PLACE(HDRSetting, nHdrParam6, 20);

PLACE(ToothSetting, nAmount, 0);
PLACE(ToothSetting, nThreshold, 4);
PLACE(ToothSetting, mask.nMaskType, 8);
PLACE(ToothSetting, mask.nMaskID, 12);

PLACE(DodgeBurnSetting, dodge.dSaturation, 8);
PLACE(DodgeBurnSetting, dodge.mask, 16);
PLACE(DodgeBurnSetting, burn.dExposure, 24);
PLACE(DodgeBurnSetting, burn.mask, 40);

PLACE(TintSetting, RGB, 0);
PLACE(TintSetting, dAmount, 8);
PLACE(TintSetting, mask, 16);
PLACE(BWMaskSetting, mask, 48);
PLACE(BlurMaskSetting, mask, 8);

PLACE(LensBlurMaskSetting, params.eBlurType, 8);
PLACE(LensBlurMaskSetting, params.dAmount, 16);
PLACE(LensBlurMaskSetting, params.settingBokeh, 24);
PLACE(LensBlurMaskSetting, params.settingCircular, 36);
PLACE(LensBlurMaskSetting, params.settingZoom, 52);
PLACE(LensBlurMaskSetting, params.settingType4, 68);

PLACE(GrainSetting, dGrainParam3, 16);
PLACE(GrainSetting, mask, 56);
PLACE(GrainSetting, reservedBrush, 80);
PLACE(BrushEffectSetting, nCount, 1748);
PLACE(GradientEffectSetting, gradients, 1656);
PLACE(GradientEffectSetting, nCount, 3036);

PLACE(CropRegion, fAngle, 0);
PLACE(CropRegion, nLeft, 4);
PLACE(CropRegion, nHeight, 16);

PLACE(RedEyeRecoverySetting, nMinor, 12);
PLACE(RedEyeRecoverySetting, fAngle, 16);
PLACE(RedEyeRecoverySetting, dWorkValue1, 24);
PLACE(RedEyeRecoverySetting, nOutMajor, 40);
PLACE(RedEyeRecoverySetting, nDarkenLevel, 48);
PLACE(RedEyeRecoverySetting, dAveLumi, 56);
PLACE(RedEyeRecoverySetting, nDetectionLevel, 64);

// The channels are 40 bytes apart: nOutput is at 24 in the first and at 24 + 2 * 40 = 104 in the
// third. Checking different elements pins the distance together with the fields.
PLACE(LevelSetting, channels[0].nOutput, 24);
PLACE(LevelSetting, channels[1].nInput, 44);
PLACE(LevelSetting, channels[2].nOutput, 104);
PLACE(LevelRGBSetting, pivots.nOutput, 24);

SIZE(ChannelSetting, 232);
PLACE(ChannelSetting, nShadows, 12);
PLACE(ChannelSetting, fShadowSplit, 16);
PLACE(ChannelSetting, nMaxValue, 28);
PLACE(ChannelSetting, nPointCount, 32);
// The two point arrays take 80 bytes each, from 36 to 116 and from 116 to 196. A different
// capacity would move bManual and everything behind it, in all four curves of the task record.
PLACE(ChannelSetting, fPointX, 36);
PLACE(ChannelSetting, fPointY, 116);
PLACE(ChannelSetting, bManual, 196);
PLACE(ChannelSetting, nManualBoundary, 200);
PLACE(ChannelSetting, nManualCount, 204);
PLACE(ChannelSetting, pnManualMappingTable, 208);

// Hue, saturation and luminance follow each other as blocks of 32 bytes, and the master values
// come behind them from 96 on.
PLACE(HSLColorSetting, nSaturation, 32);
PLACE(HSLColorSetting, nLuminance, 64);
PLACE(HSLColorSetting, nMasterSaturation, 96);

PLACE(NoiseSetting, nLDetail, 8);
PLACE(NoiseSetting, nLFilterType, 20);
PLACE(NoiseSetting, nCAmount, 24);
PLACE(NoiseSetting, nCDetail, 32);
PLACE(NoiseSetting, nCFilterType, 40);
PLACE(NoiseSetting, resize_ratio, 44);
PLACE(NoiseSetting, raw_iso_speed, 48);

PLACE(SharpnessSetting, fInfoRadius, 8);
PLACE(SharpnessSetting, nDetail, 12);
PLACE(SharpnessSetting, nGrayLevel, 24);
PLACE(SharpnessMaskEntry, fRadius, 4);

PLACE(VignetteSetting, nFeather, 8);
PLACE(VignetteSetting, nMode, 16);
PLACE(VignetteSetting, rectCropROI, 28);

PLACE(LensCorrectRecord, nChromaticBlue, 16);
// The two parameter blocks are 176 bytes apart, and the second ends at 200 + 176 = 376, the size
// that lensCorrectSetting has in the task record.
PLACE(LensCorrectRecord, params1, 24);
PLACE(LensCorrectRecord, params2, 200);
PLACE(LensProfileEntry, distortion, 16);
PLACE(LensProfileEntry, chromaticRed, 56);
PLACE(LensProfileEntry, chromaticBlue, 96);
PLACE(LensProfileEntry, vignetting.dScale, 160);

PLACE(ColorSplashSetting, nDropperColor, 4);
PLACE(ColorSplashSetting, eDropperColorSpace, 20);
PLACE(ColorSplashSetting, bEnable, 24);
PLACE(ColorSplashSetting, mask, 28);
PLACE(ColorSplashSetting, fHueShift, 36);

PLACE(SpotSetting, nRadius, 16);
PLACE(SpotSetting, nFeather, 28);
PLACE(TrObjectInfo, nSelectX, 8);
PLACE(TrObjectInfo, nShiftX, 28);
PLACE(TrObjectInfo, bFillSelection, 48);
PLACE(TrObjectInfo, fScale, 52);
PLACE(TrObjectInfo, nCloneMode, 56);

PLACE(ShowMaskSetting, color.nMaskColorR, 8);
PLACE(ShowMaskSetting, color.nMaskColorBoundary, 20);
PLACE(SkinSmoothSetting, mask, 8);
PLACE(SkinToneSetting, DstColor, 6);
PLACE(SkinToneSetting, fRange, 12);
PLACE(SkinToneSetting, fWhiten, 28);
PLACE(SkinToneSetting, mask, 32);
PLACE(SkinToneSetting, nDropperX, 40);
PLACE(SkinToneSetting, nShowMask, 48);
PLACE(MeshWarpSetting, nCount, 184);

PLACE(ColorReplaceSetting, nTgtR, 6);
PLACE(ColorReplaceSetting, fSrcTolerance, 12);
PLACE(ColorReplaceSetting, nColorSpace, 20);
// Entries of a table behind a pointer do not show in the size of CameraCorrectSetting. Their own
// size has to be pinned, since it is the step from one entry to the next.
SIZE(CameraCorrectTableEntry, 32);
PLACE(CameraCorrectTableEntry, nHueOffset, 12);
PLACE(CameraCorrectSetting, dExposure, 16);
PLACE(CameraCorrectSetting, nBlacks, 24);
PLACE(CameraCorrectSetting, nContrast, 32);
PLACE(CameraCorrectSetting, pTable, 40);

SIZE(FaceAmount, 8);
PLACE(EyeEnlargeSetting, pArray, 8);
PLACE(EyeEnlargeSetting, nArraySize, 16);
PLACE(OutputBufferSetting, ppBuffer, 8);
PLACE(OutputBufferSetting, bChunk, 16);
PLACE(OutputBufferSetting, ePixelFormat, 32);
PLACE(HistogramSetting, region, 8);

// Entries, mask kinds, mask identifiers and count of the masked records
#define MASKS(record, size, kinds, identifiers, count) \
    SIZE(record::entries[0], size);                    \
    PLACE(record, nMaskType, kinds);                   \
    PLACE(record, nMaskID, identifiers);               \
    PLACE(record, nCount, count)

// All eight records hold 46 entries. Here 46 * 32 = 1472 bytes of entries come first, then 46 mask
// kinds of 4 bytes up to 1656, then 46 identifiers up to 1840, where the count stands. A changed
// capacity or entry size moves all that follows.
MASKS(WhiteBalanceMaskSetting, 32, 1472, 1656, 1840);
// The entries start at 88 here instead of 0, so the kinds begin at 88 + 46 * 32 = 1560.
MASKS(ToneMaskSetting, 32, 1560, 1744, 1928);
MASKS(ClarityMaskSetting, 20, 920, 1104, 1288);
MASKS(SaturationMaskSetting, 20, 920, 1104, 1288);
MASKS(HSLColorMaskSetting, 116, 5336, 5520, 5704);
MASKS(NoiseMaskSetting, 68, 3128, 3312, 3496);
MASKS(SharpnessMaskSetting, 24, 1104, 1288, 1472);
MASKS(ColorReplaceMaskSetting, 40, 1840, 2024, 2208);
PLACE(ToneMaskSetting, entries, 88);
PLACE(ToneMaskEntry, nBrightness, 8);
// No separate arrays of kinds and identifiers lie between here: 46 entries of 40 bytes lead
// straight to the count at 1840, and below 46 of 32 bytes lead to 1472.
PLACE(BWTintMaskSetting, nCount, 1840);
PLACE(MeanBlurMaskSetting, nCount, 1472);

SIZE(BufferData, 224);
SIZE(BufferDataChunk, 224);
PLACE(BufferData, nWidth, 8);
PLACE(BufferData, nStride, 16);
PLACE(BufferData, nChannelBoundary, 24);
PLACE(BufferData, eColorSpace, 32);
PLACE(BufferData, byHostData, 36);
PLACE(BufferData, rectROI, 176);
SIZE(ROI, 20);

// Where records are passed as arrays, their size is the step between elements. A wrong size would
// leave the first element readable and shift every later one, so sizes are pinned here and not
// only fields.
SIZE(BrushPointInfo, 56);
PLACE(BrushPointInfo, nFlow, 20);
PLACE(BrushPointInfo, bStrokeStart, 26);
SIZE(BrushMaskInfo, 12);
SIZE(GradientInfo, 20);
SIZE(MaskRun, 6);
SIZE(SelectionMaskInfo, 32);
PLACE(SelectionMaskInfo, nRunCount, 8);
PLACE(SelectionMaskInfo, bInvert, 20);
PLACE(SelectionMaskInfo, pRuns, 24);
SIZE(RawMaskInfo, 264);
PLACE(RawMaskInfo, mask, 8);
PLACE(RawMaskInfo, nFeather, 252);
PLACE(RawMaskInfo, bInverse, 260);
SIZE(EllipseInfo, 48);
PLACE(EllipseInfo, dFeather, 24);
PLACE(EllipseInfo, bInverse, 40);
SIZE(CircleFocusInfo, 24);
SIZE(LinearFocusInfo, 24);
SIZE(FaceFeaturePoints, 696);
PLACE(FaceFeaturePoints, lEye, 136);
PLACE(FaceFeaturePoints, faceOutline, 552);

PLACE(BaseMaskInfo, effectID, 8);
PLACE(BaseMaskInfo, pMaskEntries, 16);
PLACE(BaseMaskInfo, nMaskEntryCount, 24);
PLACE(BaseMaskInfo, pBrushPoints, 32);
PLACE(BaseMaskInfo, nBrushPointCount, 40);
PLACE(LiquifyMaskInfo, liquifyData, 48);
PLACE(MeshDataInfo, meshData, 48);
PLACE(LiquifyData, pPoints, 8);
PLACE(LiquifyData, nCount, 16);
SIZE(LiquifyPointSetting, 44);
PLACE(LiquifyPointSetting, bStrokeStart, 21);
PLACE(LiquifyPointSetting, nMode, 24);
PLACE(MeshData, eMeshMode, 8);
PLACE(MeshData, nPointCount, 24);
PLACE(MeshData, pMeshPoints, 32);
PLACE(MeshData, nRadius, 40);
PLACE(BaseMaskClearInfo, effectID, 8);
PLACE(MaskClearInfo, nMaskID, 16);
PLACE(BrushMaskClearInfo, nMaskID, 16);
PLACE(BrushMaskClearInfo, bInfoImage, 20);
PLACE(MeshMaskClearInfo, nMaskID, 16);
PLACE(LiquifyMaskClearInfo, pLiquifyPointSetting, 16);
PLACE(EffectInfo, brushPoint, 4);
PLACE(EffectInfo, brushPoints.pPoints, 64);
PLACE(EffectInfo, brushPoints.nCount, 72);
PLACE(EffectInfo, nSelectionID, 96);
PLACE(EffectInfo, nRunCount, 104);
PLACE(EffectInfo, nFeather, 108);
PLACE(EffectInfo, pRuns, 120);

// Luminance takes 4096 - 3072 = 1024 bytes, and three times as much lies before it. A different
// number of bins would move the total and the limits.
PLACE(HistogramDist, nLuminance, 3072);
PLACE(HistogramDist, nTotal, 4096);
PLACE(HistogramDist, nLowerLimit, 4124);
PLACE(HistogramDist, bGammaEncode, 4132);
PLACE(PixelInfo, dWeight1, 8);
PLACE(PixelInfo, HSV, 32);
PLACE(PixelInfo, ROMMRGB, 52);
PLACE(PixelInfo, dToneWeight, 64);
PLACE(ToneMappingInfo, nChannelBoundary, 8);
SIZE(PerformanceRecord, 80);
PLACE(PerformanceRecord, dSeconds, 64);
SIZE(OclDevInfo, 1048);
PLACE(OclDevInfo, nDeviceType, 8);
PLACE(OclDevInfo, name, 20);
SIZE(WarpPoint, 20);
PLACE(MeshTableInfo, nRows, 4);
PLACE(MeshTableInfo, nColumns, 8);
PLACE(MeshTableInfo, pMeshCtlPoints, 16);
SIZE(OvUdExpsrSetting, 40);
PLACE(OvUdExpsrSetting, nUnderColor, 28);
PLACE(OriginalFeaturePointQuery, pPt_InOut, 32);

SIZE(LensCorrectMaskSetting, 384);
PLACE(LensCorrectMaskSetting, nDirection, 376);
SIZE(RotateCropMaskSetting, 36);
PLACE(SelectionResult, mask, 8);
SIZE(SelectionStroke, 24);
SIZE(LassoPoint, 12);

// The record that a host starts from, byte by byte.
class FreshRecord {
public:
    // The vector starts filled with zeros, so a byte that no Set call touches is expected to be
    // zero.
    FreshRecord() : m_Bytes(kKnownSize) {}

    template <class Value>
    void Set(size_t offset, Value value, int32_t nCount = 1, size_t step = sizeof(Value)) {
        // The type of the value decides how many bytes are written: 1 writes four, 1.0f four and
        // 1.0 eight, so literals must match the field. memcpy is used because the offset need not
        // be aligned for Value. Nothing checks the range: offset + (nCount - 1) * step +
        // sizeof(Value) must stay within kKnownSize.
        for (int32_t i = 0; i < nCount; ++i) std::memcpy(&m_Bytes[offset + i * step], &value, sizeof(value));
    }

    // The older brush and gradient records begin with these.
    void SetAdjustments(size_t offset) {
        // 23 adjustments of 72 bytes take 1656 bytes, which is where the gradients of
        // GradientEffectSetting begin.
        Set(offset + 32, 12.0f, 23, 72);
        Set(offset + 44, 5000, 23, 72);
    }

    const std::vector<uint8_t>& Bytes() const { return m_Bytes; }

private:
    std::vector<uint8_t> m_Bytes;
};

TEST(HostRecord, StartsWithItsDefaults) {
    FreshRecord expected;
    expected.Set(4, 9);  // effect version
    expected.Set(8, 5000);
    // The flag is a single byte, so the type is given explicitly; a plain 1 would be written as an
    // int of four bytes.
    expected.Set<uint8_t>(24, 1);
    expected.Set(184, 5000, 46, 32);
    expected.Set(2140, 1);  // HDR
    expected.Set(2148, 1.0f);
    expected.Set(2152, 1);
    expected.Set(4132, -1);  // tooth whitening
    expected.Set(4140, -1);
    // Two writes 24 bytes apart reach both identifiers: 4160 + 16 + 4 = 4180 in the dodge mask and
    // 4160 + 40 + 4 = 4204 in the burn mask.
    expected.Set(4180, -1, 2, 24);  // dodge and burn
    expected.Set(4244, -1);
    expected.Set(4284, -1, 46, 40);
    expected.Set(6180, -1);
    expected.Set(6212, -1);
    expected.Set(6244, -1, 46, 32);
    expected.Set(7732, -1);  // lens blur
    expected.Set(7824, 25.0);
    expected.Set(7832, 50.0);
    expected.Set(7876, -1);
    expected.SetAdjustments(7896);
    // Both values repeat in 23 elements of 20 bytes that start 1856 bytes into the reserved brush
    // record at 7896.
    expected.Set(9752, 65535, 23, 20);
    expected.Set(9756, 1, 23, 20);
    // The three channels of toneCurveSetting, 232 bytes apart, and then the single one of
    // toneCurveRGBSetting.
    for (const size_t curve : {10656, 10888, 11120, 11352}) {
        expected.Set(curve + 16, 0.25f);
        expected.Set(curve + 20, 0.5f);
        expected.Set(curve + 24, 0.75f);
        expected.Set(curve + 28, 65535);
    }
    expected.Set(19900, -1, 46);        // masks of HSL colour
    for (int32_t i = 0; i < 47; ++i) {  // noise, then its masks
        // Pass 0 fills noiseSetting at 20124. Passes 1 to 46 fill the mask entries, which begin at
        // 20192, exactly one entry of 68 bytes later, so one loop serves both.
        expected.Set(20144 + 68 * i, 4);
        expected.Set(20164 + 68 * i, 4);
        expected.Set(20168 + 68 * i, 1.0f);
    }
    expected.Set(23504, -1, 46);
    expected.Set(23764, 8.0f);  // sharpness
    expected.Set(23804, 12.0f, 46, 24);
    expected.Set(25300, 100);  // vignette
    expected.Set(25308, 1);
    // These are params1 and params2 of the lens correction, at 25352 + 24 and 25352 + 200.
    for (const size_t profile : {25376, 25552}) {
        expected.Set(profile, 1.0, 2);
        // Four groups 40 bytes apart start with 1.0, at 40, 80, 120 and 160; the last is
        // vignetting.dScale.
        expected.Set(profile + 40, 1.0, 4, 40);
        expected.Set(profile + 48, 0.5, 4, 40);
    }
    // The step of 56 bytes is the size of colorSplashSetting, so the second write lands in
    // colorSplashMaskSetting.
    expected.Set(25792, 65535, 2, 56);  // colour splash
    expected.Set(25796, 1, 2, 56);
    expected.Set(25808, -1, 2, 56);
    expected.Set(25936, 1);
    // The second write, 76 bytes on, lands in wrinkleSetting, which has the same size and defaults
    // as objectSetting.
    expected.Set(26012, 1.0f, 2, 76);  // objects
    expected.Set(26016, 1, 2, 76);
    expected.SetAdjustments(26112);
    // The gradients begin at 26112 + 1656 = 27768 and are 56 bytes each; this value is 32 bytes
    // into each of them.
    expected.Set(27800, 65535, 23, 56);
    expected.Set(27804, 1, 23, 56);
    expected.Set(29172, -1);  // show mask
    expected.Set(29188, 65535);
    expected.Set(29192, 1);
    expected.Set(29244, -1);
    expected.Set(29300, -1);
    expected.Set(29524, -1, 2);   // liquify
    expected.Set(31596, -1, 46);  // masks of colour replacement
    expected.Set(31968, 2);       // output format

    // Static storage is zero before the constructor runs, so the gaps between fields compare too.
    static const TrTaskInfo record;
    std::vector<uint8_t> bytes(kKnownSize);
    // Copies only the known bytes, so parts added behind them do not take part in the comparison.
    std::memcpy(bytes.data(), static_cast<const void*>(&record), kKnownSize);
    // The three face records start with a pointer-sized value that is not compared; it is cleared
    // to match the zeros expected there. Their own first field, pArray, comes behind it at 8.
    for (const size_t face : {31856, 31880, 31904}) std::memset(&bytes[face], 0, sizeof(void*));
    // Stops at the first difference. The offset printed leads to the field through the lists
    // above: byte 25300 is 8 bytes into vignetteSetting, which is nFeather.
    for (size_t i = 0; i < bytes.size(); ++i) ASSERT_EQ(bytes[i], expected.Bytes()[i]) << "at byte " << i;
}

// A pointer to a virtual method holds the byte offset of its slot, plus one.
template <class Method>
size_t Slot(Method method) {
    size_t words[2];
    // Keeps the copy below within both objects, and stops the build where a method pointer is not
    // two words long.
    static_assert(sizeof(method) == sizeof(words));
    std::memcpy(words, &method, sizeof(words));
    // With pointers of 8 bytes, a first word of 25 gives (25 - 1) / 8 = 3, counted from zero. The
    // second word, which adjusts the object pointer, is not needed. For a method that is not
    // virtual the first word is an address and the result means nothing.
    return (words[0] - 1) / sizeof(void*);
}

// A built host calls a method by its slot, not by its name. Adding or removing a virtual method
// ahead of a checked one shifts its number and fails here, so new methods belong at the end of an
// interface.
TEST(HostInterfaces, KeepTheirSlots) {
    EXPECT_EQ(Slot(&IPixora2::AdjustWhiteBalance), 3u);
    EXPECT_EQ(Slot(&IPixora2::GetPixelInfo), 42u);
    EXPECT_EQ(Slot(&IPixora2::SetImage), 43u);
    EXPECT_EQ(Slot(&IPixora2::Image_PushTask), 65u);
    EXPECT_EQ(Slot(&IPixora2::ConfigProperty), 75u);
    EXPECT_EQ(Slot(&IPixora2::SetImageChunk), 76u);
    EXPECT_EQ(Slot(&IPixora2::GetDeviceCount), 80u);
    EXPECT_EQ(Slot(&IPixora2::RunAllTask), 83u);
    EXPECT_EQ(Slot(&IPixora2::CompareEffectVersion), 95u);
    EXPECT_EQ(Slot(&IPixora2::Detect_AutoSettings), 97u);

    EXPECT_EQ(Slot(&ISelectionTool::GetSelectionPath), 3u);
    EXPECT_EQ(Slot(&ISelectionTool::PostProcessing_Op2), 10u);
    EXPECT_EQ(Slot(&ISelectionTool::BasicLasso_Begin), 39u);
    EXPECT_EQ(Slot(&ISelectionTool::ManualBrush_AddPoint), 66u);
}

}  // namespace
}  // namespace pixora
