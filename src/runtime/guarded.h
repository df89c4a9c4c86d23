#pragma once

#include <new>

#include "pixora/result.h"

namespace pixora {

// Runs the function and turns what it throws into a result code.
template <class Function>
HRESULT Guarded(Function&& function) {
    try {
        return function();
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    } catch (...) {
        return E_FAIL;
    }
}

}  // namespace pixora
