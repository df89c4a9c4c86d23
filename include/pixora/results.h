// Records in which the engine answers.
#pragma once

#include <cstdint>

#include "pixora/image.h"
#include "pixora/masks.h"
#include "pixora/task_info.h"

namespace pixora {

// Counts of the levels 0..255. The host owns the record and may add fields behind it.
struct HistogramDist {
    uint32_t nRed[256] = {};
    uint32_t nGreen[256] = {};
    uint32_t nBlue[256] = {};
    uint32_t nLuminance[256] = {};  // largest of the three levels of a pixel
    uint32_t nTotal = 0;            // pixels of the whole buffer, not of the counted region
    uint32_t nPeakRed = 0;          // largest count of each channel
    uint32_t nPeakGreen = 0;
    uint32_t nPeakBlue = 0;
    uint32_t nPeakLuminance = 0;  // always 0
    uint32_t nReserved[2] = {};   // set to 0
    uint32_t nLowerLimit = 0;     // set by the host, at most 255; without influence on the counts
    uint32_t nUpperLimit = 255;   // likewise
    uint8_t bGammaEncode = 0;     // set by the host: count gamma-encoded levels of pictures in ROMMRGB_SPACE
};

// What the engine knows about one pixel. Each query fills only its own fields.
struct PixelInfo {
    // Query_TATMapInfo: the two hue bands of HSLColorSetting around the pixel, and its share in each.
    int32_t hueColor1 = 0;  // -1 for grey pixels
    int32_t hueColor2 = 0;
    double dWeight1 = 0.0;  // 0..1
    double dWeight2 = 0.0;

    uint16_t RGB[3] = {};  // GetPixelInfo: red, green and blue as they stand in the buffer
    int32_t HSV[3] = {};   // hue 0..36000 hundredths of a degree, saturation and value 0..32640

    // Set by the host to choose what GetPixelInfo computes besides RGB. With both, HSV is that of ROMMRGB.
    uint32_t bCalcROMMRGB = 0;
    uint32_t bCalcHSV = 0;

    // Red, green and blue: gamma-encoded from GetPixelInfo, linear from the map queries; 0..65535.
    uint16_t ROMMRGB[3] = {};

    // Query_ToneCurveTATMapInfo: for the curve of all channels the middle one of ROMMRGB, then red, green and
    // blue; 0..1. Raised to the power 1 / 1.8 they are places on the curves (fPointX).
    double dToneWeight[4] = {};
};

// The table of a tone curve.
struct ToneMappingInfo {
    int32_t* pnMappingTable = nullptr;  // the host's, with room for 65536 entries
    int32_t nChannelBoundary = 0;       // answer: index of the last entry and largest value
};

// What a measured step belongs to.
enum PerformanceCategory : uint32_t {
    PERFORMANCE_RUN = 0,          // a whole render
    PERFORMANCE_PREPARE = 1,      // before the first task, and TASK_OUTPUT_BUFFER
    PERFORMANCE_EFFECT_DATA = 2,  // tables and masks of a task; several are made at once, so times overlap
    PERFORMANCE_TASK_4 = 4,       // the work of a task without its preparation
    PERFORMANCE_TASK_5 = 5,       // the same with it
    PERFORMANCE_DETECTION = 6,
};

struct PerformanceRecord {
    char name[64] = {};  // ends with a zero unless it fills all 64 characters
    double dSeconds = 0.0;
    uint32_t nCategory = PERFORMANCE_RUN;  // PerformanceCategory
};

struct OclDevInfo {
    uint32_t nIndex = 0;       // names the device to SelectDevice
    uint64_t nDeviceType = 0;  // as OpenCL gives it: 2 processor, 4 graphics, 8 accelerator
    int32_t nOCLVersion = 0;   // 0 to 4 for OpenCL 1.0, 1.1, 1.2, 2.0 and 2.1; unchanged for others
    char name[1024] = {};      // ends with a zero
};

// A point that moves with the lens correction, if wanted with a circle or an arrow that starts there. All
// lengths are pixels; an arrow needs both its length and its angle.
struct WarpPoint {
    int32_t nX = 0;
    int32_t nY = 0;
    int32_t nRadius = -1;   // -1: none
    float fLength = -1.0f;  // -1: none
    float fAngle = -1.0f;   // degrees clockwise, -1: none
};

// Pixels, from the top left corner of the picture.
struct CropRect {
    int32_t x = 0;
    int32_t y = 0;
    int32_t width = 0;
    int32_t height = 0;
};

// Control points of a mesh, row after row.
struct MeshTableInfo {
    int32_t nWarpMeshID = 0;
    int32_t nRows = 0;  // in: room in pMeshCtlPoints; out: size of the mesh
    int32_t nColumns = 0;
    int32_t nReserved = 0;
    MeshPoint* pMeshCtlPoints = nullptr;  // the host's
};

// Limits and colours of the exposure warning, in sample values of the source, 0..nChannelBoundary. What
// counts is 0.3 red + 0.59 green + 0.11 blue, so a single blown channel may not show. In the linear working
// space, a level of 5 in 255 is a sample of about 100.
struct OvUdExpsrSetting {
    int32_t nOverThreshold = 0;   // a pixel this bright or brighter is shown in the over colour
    int32_t nUnderThreshold = 0;  // a pixel this dark or darker is shown in the under colour
    int32_t nOverColor[3] = {};   // red, green, blue
    int32_t nReserved[2] = {};
    int32_t nUnderColor[3] = {};
};

// Asks where a point of a face lay before the face effects moved it.
struct OriginalFeaturePointQuery {
    uint64_t nReserved = 0;
    const EyeEnlargeSetting* pEyeEnlarge = nullptr;      // effects in force, null for none
    const FaceThinningSetting* pFaceThinning = nullptr;  // likewise
    const FeaturePointsInfo* pFeaturePointsInfo = nullptr;
    FeaturePoint* pPt_InOut = nullptr;
};

}  // namespace pixora
