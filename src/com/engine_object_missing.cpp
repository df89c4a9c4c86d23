// The methods of the engine object that nothing stands behind yet. They write nothing.
#include "com/engine_object.h"

namespace pixora {

#define MISSING(name, ...)               \
    HRESULT CPixora::name(__VA_ARGS__) { \
        return E_NOTIMPL;                \
    }

MISSING(Mesh_QueryMeshTable, int32_t, MeshTableInfo*)
MISSING(Mesh_QueryValidMeshPoint, int32_t, int32_t, int32_t, MeshPoint*)
MISSING(Mesh_IsEnableAddMeshPoint, int32_t, int32_t, const MeshPoint*, int32_t, int32_t*)
MISSING(ReleaseAllLensBlurBuffers)
MISSING(ReleaseLensBlurBuffers, int32_t, int32_t)

#undef MISSING

}  // namespace pixora
