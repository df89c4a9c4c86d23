// The companion modules: libraries beside the engine's module that do the heavy work of some effects. A host
// never calls them; these headers are for those who write one.
//
// The engine loads a module by its file name, lends it its workers, asks DllGetClassObject (com.h) for the
// class factory, creates a main object and asks that for the interface of a role. Every such QueryInterface
// makes a fresh object; a role that the module lacks answers E_NOINTERFACE. Records live for the call only.
// No call throws.
//
//     file         class           roles
//     Draxil3.so   CLSID_Draxil    denoise, effect version 3
//     Draxil4.so   CLSID_Draxil    denoise, effect version 4
//     Draxil5.so   CLSID_Draxil    denoise from effect version 5 on; clone
//     Draxil6.so   CLSID_Draxil    HDR; blur
//     Velmor5.so   CLSID_Velmor    denoise and HDR of the frames of a film, from effect version 5 on
#pragma once

#include <cstdint>

#include "pixora/com.h"

namespace pixora {

inline constexpr GUID CLSID_Draxil{
    0x5B0E7C31, 0x9A44, 0x4D6E, {0x8F, 0x12, 0x63, 0xC7, 0x0B, 0xD9, 0x4E, 0xA5}};
inline constexpr GUID CLSID_Velmor{
    0xD81F26B9, 0x37C0, 0x4A85, {0xB6, 0x7D, 0x1E, 0x52, 0xF4, 0x08, 0x9C, 0x33}};

// The main objects.
inline constexpr GUID IID_IDraxil{
    0x8C6A13F4, 0x52DB, 0x47E1, {0x9B, 0x30, 0xAD, 0x75, 0x26, 0xE8, 0x41, 0x0F}};
inline constexpr GUID IID_IVelmor{
    0x2F94D058, 0xC61E, 0x4B37, {0xA4, 0xC9, 0x70, 0x3B, 0x85, 0x1D, 0xE2, 0x6A}};

// The roles, each with a header of its name.
inline constexpr GUID IID_IDenoise{
    0xA7035E6D, 0x1B82, 0x4C9F, {0x85, 0xE4, 0x39, 0x60, 0xCA, 0x17, 0x7B, 0xD2}};
inline constexpr GUID IID_IClone{
    0x64BD90A2, 0xE5F3, 0x4018, {0x97, 0x2B, 0xD6, 0x4C, 0x01, 0xAF, 0x58, 0x8E}};
inline constexpr GUID IID_IHdr{0x1E58C7F0, 0x7D29, 0x46A3, {0xBC, 0x51, 0x0A, 0x93, 0x6E, 0x34, 0xF7, 0xC8}};
inline constexpr GUID IID_IBlur{0xF3C2481B, 0x06A7, 0x4E5C, {0xAE, 0x88, 0x47, 0xF1, 0xB2, 0x6D, 0x93, 0x05}};

class IDenoise;
class IClone;
class IHdr;
class IBlur;

class IDraxil : public IUnknown {
protected:
    ~IDraxil() = default;
};

// The objects of its roles may end with a frame, so this one keeps what the next frame needs.
class IVelmor : public IUnknown {
public:
    // The next frame does not continue those before it.
    virtual HRESULT SetNewSegment() = 0;

    // A value of the host, whose meaning is the module's.
    virtual HRESULT SetProperty(uint64_t nProperty) = 0;

protected:
    ~IVelmor() = default;
};

// The engine's workers. With them a module starts no thread, and the host's thread properties hold inside it.
// Each function answers for the thread that calls it.
struct WorkerLoan {
    // How many parts can run at a time.
    int32_t (*WorkerCount)();

    // Calls part(pContext, 0) to part(pContext, nCount - 1) side by side and answers the first failure.
    HRESULT (*RunParts)(int32_t nCount, HRESULT (*part)(void* pContext, int32_t nIndex), void* pContext);

    // What the processor has and the configuration allows: 0 plain, 1 SSE4.1, 2 AVX2, 3 AVX-512.
    int32_t (*InstructionSet)();
};

// An optional export, called after each load. The loan lasts as long as the process.
extern "C" void LendWorkers(const WorkerLoan* pLoan);

// An optional export, called when no picture and no selection tool is open any more: gives back the memory
// that the module keeps for further calls.
extern "C" void ReleaseKeptMemory();

}  // namespace pixora
