#pragma once

#include <array>

#include "pixel/hsv.h"
#include "pixel/pixel_buffer.h"
#include "platform/pages.h"
#include "tasks/lent_tables.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

inline bool IsFiniteParameter(const CameraCorrectTableEntry& cell) {
    return std::isfinite(cell.dSaturationFactor) && std::isfinite(cell.dValueFactor);
}

// Cells of a camera correction grid, or -1 for divisions that no grid can have.
inline int32_t CountGridCells(const CameraCorrectSetting& record) {
    const int32_t nDivisions[] = {record.nHueDivisions, record.nSatDivisions, record.nValDivisions};
    double dCells = 1.0;
    for (const int32_t n : nDivisions) {
        if (n < 0) return -1;
        dCells *= n;
    }
    return dCells <= 1 << 20 ? static_cast<int32_t>(dCells) : -1;
}

// A camera profile: a grid over hue, saturation and value that says how colours move, and the contrast of the
// camera.
struct CCameraCorrectTable final : Setting<CCameraCorrectTable, CBaseEffectSetting,
                                           &TrTaskInfo::cameraCorrectSetting, TASK_CAMERA_CORRECT>,
                                   TableLender {
    int32_t nHueDivisions = 0;
    int32_t nSatDivisions = 0;
    int32_t nValDivisions = 0;
    int32_t nBlacks = 0;                          // -100..100
    int32_t nContrast = 0;                        // -100..100
    SharedArray<CameraCorrectTableEntry> pTable;  // hue slowest, value fastest; empty: no correction

    static auto Parameters(auto& r) {
        return std::tie(r.nHueDivisions, r.nSatDivisions, r.nValDivisions, r.nBlacks, r.nContrast);
    }

    void ReadRecord(const Record& record) {
        Setting::ReadRecord(record);
        const int32_t nCells = CountGridCells(record);
        if (record.pTable && nCells > 0) pTable = {record.pTable, static_cast<size_t>(nCells)};
    }
    void WriteRecord(Record& record) const {
        Setting::WriteRecord(record);
        record.pTable = pTable.data();
    }

    bool LendTables(LentTables& lent) override { return lent.Keep(pTable); }

    // Without a grid it is never the same as another one.
    bool HasSameParameters(const CCameraCorrectTable& other) const {
        return !pTable.empty() && Setting::HasSameParameters(other) && pTable == other.pTable;
    }
    bool HasFiniteParameters() const { return IsFiniteParameter(pTable); }

    // Blacks and contrast do nothing without a grid.
    bool IsNoEffect() const override {
        return pTable.empty() || !IsWithin(nBlacks, -100, 100) || !IsWithin(nContrast, -100, 100);
    }
};

struct CCameraCorrectData final : CBaseEffectData {
    // Four floats for each cell: its hue offset and saturation factor, then those of the next cell by value.
    platform::Pages grid;
    std::array<uint16_t, kHsvFull + 1> pValueMappingTable;
};

// Moves hue and saturation as the eight nearest cells say, and the value along the curve of blacks and
// contrast.
class CCameraCorrect final : public CBaseEffect {
public:
    HRESULT GenerateEffectData(const CCameraCorrectTable& setting, CCameraCorrectData& data) const;

    // E_NOTIMPL for 8-bit samples.
    HRESULT ApplyCameraCorrectMapping(const PixelBuffer& in, const PixelBuffer& out,
                                      const CCameraCorrectTable& setting,
                                      const CCameraCorrectData& data) const;
};

TaskRows CameraCorrectionTasks();

}  // namespace pixora
