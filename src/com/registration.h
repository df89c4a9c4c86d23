#pragma once

#include "pixora/result.h"

namespace pixora {

// Enter all classes of the module into the configuration store, or remove them.
HRESULT RegisterServers();
HRESULT UnregisterServers();

}  // namespace pixora
