// Failed checks: each logs the pointer or call as the code has it, then returns.
#pragma once

#include "pixora/result.h"
#include "runtime/log.h"

namespace pixora {

// What CHECK_PTR logs and answers, for a pointer that has no name of its own in the code.
inline HRESULT MissingPointer(const char* szName) {
    DbgLog("[Assert][_ChkPtrRtn_] %s is nullptr!", szName);
    return E_POINTER;
}

namespace detail {

inline HRESULT LogResult(HRESULT hr, const char* call) {
    if (FAILED(hr)) DbgLog("[Assert] %s , Error! (No return) hr=%x", call, static_cast<unsigned>(hr));
    return hr;
}

}  // namespace detail
}  // namespace pixora

// For a pointer the caller had to give.
#define CHECK_PTR(p)                             \
    do {                                         \
        if (!(p)) [[unlikely]]                   \
            return ::pixora::MissingPointer(#p); \
    } while (0)

#define CHECK_PTR_VOID(p)                                           \
    do {                                                            \
        if (!(p)) [[unlikely]] {                                    \
            DbgLog("[Assert][_ChkPtrRtnVoid_] %s is nullptr!", #p); \
            return;                                                 \
        }                                                           \
    } while (0)

// In functions that answer something else than a result.
#define CHECK_PTR_EX(p, answer)                                   \
    do {                                                          \
        if (!(p)) [[unlikely]] {                                  \
            DbgLog("[Assert][_ChkPtrRtnEx_] %s is nullptr!", #p); \
            return answer;                                        \
        }                                                         \
    } while (0)

// For memory that was just asked for.
#define CHECK_ALLOC(p)                                                  \
    do {                                                                \
        if (!(p)) [[unlikely]] {                                        \
            DbgLog("[Assert][_ChkPtrRtnNoMemory_] %s is nullptr!", #p); \
            return ::pixora::E_OUTOFMEMORY;                             \
        }                                                               \
    } while (0)

// Runs the call and returns its failure.
#define CHECK_HR(...)                                                                                      \
    do {                                                                                                   \
        if (const ::pixora::HRESULT hrChecked = (__VA_ARGS__); ::pixora::FAILED(hrChecked)) [[unlikely]] { \
            DbgLog("[Assert] %s , Error! hr=%x", #__VA_ARGS__, static_cast<unsigned>(hrChecked));          \
            return hrChecked;                                                                              \
        }                                                                                                  \
    } while (0)

// Runs the call, logs its failure and hands the result on.
#define LOG_HR(...) ::pixora::detail::LogResult((__VA_ARGS__), #__VA_ARGS__)
