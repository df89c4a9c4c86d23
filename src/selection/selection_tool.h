#pragma once

#include <vector>

#include "pixora/selection_tool.h"

namespace pixora {

// What a host does with a finished selection; ISelectionTool tells the rules. Only the path between GetPath
// and SetPath is kept.
class CSelectionTool {
public:
    HRESULT GetPath(const BufferData& mask, uint32_t* pnRunCount);
    HRESULT SetPath(MaskRun* pslPath);

    static HRESULT m_fnPathToMask(int32_t nRunCount, const MaskRun* pslPath, const BufferData& mask,
                                  bool bInvert);
    static HRESULT m_fnPathToMaskEx(int32_t nRunCount, const MaskRun* pslPath, int32_t x, int32_t y,
                                    uint8_t* pbInside);
    static HRESULT ComposeAlpha(const BufferData& inputBGR, const BufferData& inputAlpha,
                                const BufferData& output);
    static HRESULT GetBoundary(const BufferData& mask, uint32_t* pnBoundary);

    // Every SelectionMaskKind but that of the lens.
    static HRESULT m_fnMakeMask(const BufferData& mask1, const BufferData& mask2, int32_t eKind,
                                const void* pSetting, const BufferData& output);

private:
    std::vector<MaskRun> m_path;
};

}  // namespace pixora
