// The methods of the engine object that nothing stands behind yet. They write nothing.
#include "com/engine_object.h"

namespace pixora {

#define MISSING(name, ...)               \
    HRESULT CPixora::name(__VA_ARGS__) { \
        return E_NOTIMPL;                \
    }

MISSING(ReleaseAllLensBlurBuffers)
MISSING(ReleaseLensBlurBuffers, int32_t, int32_t)

#undef MISSING

}  // namespace pixora
