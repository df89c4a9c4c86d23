// Result codes of every call into the engine.
#pragma once

#include <cstdint>

namespace pixora {

// Negative values are failures, all others successes.
using HRESULT = int32_t;

constexpr HRESULT MakeResult(uint32_t code) {
    return static_cast<HRESULT>(code);
}

constexpr HRESULT S_OK = 0;
constexpr HRESULT S_FALSE = 1;  // success, but the answer is no, or nothing was done

constexpr HRESULT E_NOTIMPL = MakeResult(0x80004001);      // not provided by this object or buffer format
constexpr HRESULT E_NOINTERFACE = MakeResult(0x80004002);  // the object lacks the interface asked for
constexpr HRESULT E_POINTER = MakeResult(0x80004003);      // a required pointer is null
constexpr HRESULT E_FAIL = MakeResult(0x80004005);
constexpr HRESULT E_OUTOFMEMORY = MakeResult(0x8007000E);
constexpr HRESULT E_INVALIDARG = MakeResult(0x80070057);  // unknown identifier or a value out of its range

constexpr HRESULT CLASS_E_NOAGGREGATION = MakeResult(0x80040110);      // of companion modules only
constexpr HRESULT CLASS_E_CLASSNOTAVAILABLE = MakeResult(0x80040111);  // the module has no such class

constexpr HRESULT PIXORA_E_OPENCL = MakeResult(0x81000001);         // a run with OpenCL switched on failed
constexpr HRESULT PIXORA_E_FACE_GEOMETRY = MakeResult(0x81000101);  // face points that no face can have

constexpr bool SUCCEEDED(HRESULT hr) {
    return hr >= 0;
}
constexpr bool FAILED(HRESULT hr) {
    return hr < 0;
}

}  // namespace pixora
