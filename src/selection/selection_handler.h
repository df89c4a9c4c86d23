/*
 * Holds the tools by value, so they are constructed in the order of their declaration, destroyed
 * in reverse, and live exactly as long as the struct around them.
 */
#pragma once

#include "selection/basic_lasso.h"
#include "selection/library_tools.h"
#include "selection/manual_brush.h"
#include "selection/selection_tool.h"

namespace pixora {

// The selection tools of one engine object.
struct CSelectionHandler {
    CSelectionTool selectionTool;
    CMagicSelection magicSelection{"m_pMagicSelection"};
    CMagneticLasso magneticLasso{"m_pMagneticLasso"};
    CBasicLasso basicLasso;
    CAlphaMatting alphaMatting{"m_pAlphaMatting"};
    CManualBrush manualBrush;
    CPostProcessing postProcessing{"m_pPostProcessing"};
};

}  // namespace pixora
