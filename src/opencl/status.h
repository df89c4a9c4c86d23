// How OpenCL failures are told. Inside an OpenCL routine they are exceptions; OclGuarded ends them.
#pragma once

#include <cstdint>
#include <stdexcept>
#include <type_traits>

#include "pixora/result.h"
#include "runtime/log.h"

namespace pixora {

// Writes to the debugger output whether the log is on or not, cut to 4,095 characters.
[[gnu::format(printf, 1, 2), gnu::cold]] void OclLog(const char* format, ...);

// Logs the name of a status other than 0.
void OclCheck(int32_t status);

// Logs a status other than 0 with the call that gave it. Answers whether it was 0.
bool OclSucceeded(int32_t status, const char* call);

// The same, but a failure is thrown as a runtime error with the call's text.
void OclRequire(int32_t status, const char* call);

#define OCL_CHECKED(...) ::pixora::OclRequire((__VA_ARGS__), #__VA_ARGS__)

// Runs an OpenCL routine, which answers a result or nothing, and turns what it throws into PIXORA_E_OPENCL.
template <class Routine>
HRESULT OclGuarded(const char* name, Routine&& routine) {
    try {
        if constexpr (std::is_void_v<decltype(routine())>) {
            routine();
            return S_OK;
        } else {
            return routine();
        }
    } catch (const std::runtime_error& error) {
        DbgLog("[%s] runtime_error (%s)", name, error.what());
    } catch (...) {
        DbgLog("[%s] Exception!!!", name);
    }
    return PIXORA_E_OPENCL;
}

}  // namespace pixora
