/*
 * Builds a new list of data caches, holding the one for sharpness.
 */
#include "cache/data_cache.h"
#include "effects/detail/sharpness_cache.h"

namespace pixora {

DataCaches MakeDataCaches() {
    DataCaches caches;
    caches.push_back(std::make_unique<CSharpnessDataCache>());
    return caches;
}

}  // namespace pixora
