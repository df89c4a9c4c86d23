// The services that an engine object owns and that code below it finds through their holders.
#pragma once

#include <cstdint>

namespace pixora {

class CPixora;

// How an engine object is named below: by its address.
inline int64_t OwnerOf(const CPixora* pEngine) {
    return reinterpret_cast<int64_t>(pEngine);
}

// Makes the engine object's services and binds the calling thread to them.
void AcquireServices(int64_t owner);

// Lets the calling thread work with the services of this engine object from now on. Where memory is short it
// keeps those that it has.
void BindServices(int64_t owner) noexcept;

// Gives the engine object's services up. They end here unless another thread still uses them.
void ReleaseServices(int64_t owner);

}  // namespace pixora
