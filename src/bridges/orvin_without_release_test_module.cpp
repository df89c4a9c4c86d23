// A segmentation module with only one of its two exports, which therefore nobody may call.
#include <cstdlib>

#include "pixora/companions/segmentation.h"

namespace pixora {

[[gnu::visibility("default")]] HRESULT CreateOrvinObject(const GUID*, IOrvinObject**) {
    std::abort();
}

}  // namespace pixora
