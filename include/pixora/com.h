// How a host reaches the engine: identifiers, reference counting and the entry points of the module.
//
// A host loads the module, looks up DllGetClassObject, asks it for the class factory of CLSID_Pixora and
// creates the engine object with IID_IPixora2 (engine.h) or IID_ISelectionTool (selection_tool.h).
#pragma once

#include <cstdint>

#include "pixora/result.h"

namespace pixora {

struct GUID {
    uint32_t nData1 = 0;
    uint16_t nData2 = 0;
    uint16_t nData3 = 0;
    uint8_t byData4[8] = {};

    friend constexpr bool operator==(const GUID&, const GUID&) = default;
};

inline constexpr GUID IID_IUnknown{0x00000000, 0x0000, 0x0000, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
inline constexpr GUID IID_IClassFactory{0x00000001, 0x0000, 0x0000, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

// The engine object, the one class of the module.
inline constexpr GUID CLSID_Pixora{
    0x241BC670, 0xE7F9, 0x405D, {0xA2, 0xDA, 0x7C, 0x2F, 0x9E, 0x2A, 0x74, 0x91}};

// Both yield the same pointer, through which a host reaches every method of engine.h.
inline constexpr GUID IID_IPixora{
    0xC3EE5307, 0x4B69, 0x45FB, {0x8E, 0x35, 0x29, 0x08, 0x4D, 0x74, 0xA1, 0x69}};
inline constexpr GUID IID_IPixora2{
    0x00C6FD4F, 0x35B9, 0x417A, {0xA1, 0x61, 0xD9, 0x72, 0xFB, 0x5F, 0x25, 0x8D}};

inline constexpr GUID IID_ISelectionTool{
    0x7E8B4EDC, 0xB102, 0x4883, {0x83, 0x81, 0x1A, 0x8B, 0x3E, 0x59, 0x67, 0x9D}};

class IUnknown {
public:
    // Stores the interface in *ppv and takes a reference on it for the caller, who gives it back with
    // Release. E_POINTER for a null ppv; E_NOINTERFACE, with *ppv null, when the object lacks the interface.
    virtual HRESULT QueryInterface(const GUID& riid, void** ppv) = 0;

    // Both return the new reference count, which serves diagnosis only. The last Release destroys the object.
    virtual uint32_t AddRef() = 0;
    virtual uint32_t Release() = 0;

protected:
    ~IUnknown() = default;
};

class IClassFactory : public IUnknown {
public:
    // Creates one engine object; *ppv holds its only reference. pOuter aggregates the new object into another
    // one and allows IID_IUnknown alone. E_POINTER for a null ppv; E_NOINTERFACE; E_OUTOFMEMORY.
    virtual HRESULT CreateInstance(IUnknown* pOuter, const GUID& riid, void** ppv) = 0;

    // Keeps the module loaded while no object lives: every call with a non-zero value needs one with 0. S_OK.
    virtual HRESULT LockServer(int32_t bLock) = 0;

protected:
    ~IClassFactory() = default;
};

extern "C" {

// The class factory, asked for as IID_IUnknown or IID_IClassFactory. E_POINTER for a null ppv, E_NOINTERFACE
// for another interface, CLASS_E_CLASSNOTAVAILABLE for another class, E_OUTOFMEMORY.
HRESULT DllGetClassObject(const GUID& rclsid, const GUID& riid, void** ppv);

// S_OK when no object lives and no lock is held, S_FALSE otherwise.
HRESULT DllCanUnloadNow();

// Enter the module with its present path into the configuration store, or remove it. Both may be repeated.
HRESULT DllRegisterServer();
HRESULT DllUnregisterServer();

}  // extern "C"

}  // namespace pixora
