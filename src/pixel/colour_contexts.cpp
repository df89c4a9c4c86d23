#include "pixel/lab_luv.h"
#include "pixel/working_space.h"

namespace pixora {

// One file, because the order in which they are built follows the order here.
const CROMMRGBColorContext g_ROMMRGBColorContext;
const CLABColorContext g_LABColorContext;

}  // namespace pixora
