// The probe for Draxil and Velmor. A role is one class, whose methods note themselves, and a line in Main.
#include "bridges/probe.h"
#include "pixora/companions/clone.h"
#include "pixora/companions/denoise.h"
#include "runtime/counted_object.h"

namespace pixora::testing {

[[gnu::visibility("default")]] Probe* GetProbe() {
    static Probe* const pProbe = new Probe;  // objects may go while the process ends
    return pProbe;
}

namespace {

HRESULT Note(const char* szName, std::optional<int64_t> value = {}) {
    return GetProbe()->Note(szName, value);
}

template <class Interface, const GUID& kInterfaceID>
struct Living : CountedObject<Interface, kInterfaceID> {
    Living() { ++GetProbe()->nLiving; }
    ~Living() override {
        Note("Release");
        --GetProbe()->nLiving;
    }
};

struct Clone final : Living<IClone, IID_IClone> {
    HRESULT SetPictureSize(int32_t nWidth, int32_t) override { return Note(__func__, nWidth); }
    HRESULT SetFillMask(const CloneMask* pMask) override { return Note(__func__, pMask->rect.left); }
    HRESULT SetFillSource(const CloneImage* pSource) override { return Note(__func__, pSource->rect.left); }
    HRESULT Fill(const CloneImage*, const CloneMask*, CloneMode e) override { return Note(__func__, e); }
    HRESULT SetCopySource(const CloneImage* pSource, const CloneMask*) override {
        return Note(__func__, pSource->rect.left);
    }
    HRESULT Copy(const CloneImage*, const CloneMask*, CloneMode e) override { return Note(__func__, e); }
};

struct Denoise final : Living<IDenoise, IID_IDenoise> {
    HRESULT SetImage(const DenoiseImage*) override { return Note(__func__); }
    HRESULT EndPreparation() override { return Note(__func__); }
    HRESULT GetImage(const DenoiseImage*) override { return Note(__func__); }
    HRESULT SetLAmount(int32_t n) override { return Note(__func__, n); }
    HRESULT SetCAmount(int32_t n) override { return Note(__func__, n); }
    HRESULT SetLDetail(int32_t n) override { return Note(__func__, n); }
    HRESULT SetCDetail(int32_t n) override { return Note(__func__, n); }
    HRESULT SetConstant(int32_t n) override { return Note(__func__, n); }
    HRESULT Reset() override { return Note(__func__); }
    HRESULT SetLThird(int32_t n) override { return Note(__func__, n); }
    HRESULT GetAutoValues(const DenoiseImage*, DenoiseValues*) override { return Note(__func__); }
    HRESULT GetAutoValuesChunk(const DenoiseImage*, DenoiseValues*) override { return Note(__func__); }
    HRESULT SetImageChunk(const DenoiseImage*) override { return Note(__func__); }
    HRESULT SetExtra(int32_t n) override { return Note(__func__, n); }
};

template <class Interface, const GUID& kInterfaceID>
struct Main : Living<Interface, kInterfaceID> {
    HRESULT QueryOther(const GUID& riid, void** ppv) override {
        if (const HRESULT hr = Note("QueryInterface"); FAILED(hr)) return hr;
        if (riid == IID_IClone) return MakeObject<Clone>(riid, ppv);
        if (riid == IID_IDenoise) return MakeObject<Denoise>(riid, ppv);
        return E_NOINTERFACE;
    }
};

struct Velmor final : Main<IVelmor, IID_IVelmor> {
    HRESULT SetNewSegment() override { return Note(__func__); }
    HRESULT SetProperty(uint64_t n) override { return Note(__func__, n); }
};

template <class Object>
struct Factory final : CountedObject<IClassFactory, IID_IClassFactory> {
    HRESULT CreateInstance(IUnknown*, const GUID& riid, void** ppv) override {
        return FAILED(Note(__func__)) ? Probe::kFailure : MakeObject<Object>(riid, ppv);
    }
    HRESULT LockServer(int32_t) override { return S_OK; }
};

}  // namespace
}  // namespace pixora::testing

namespace pixora {

[[gnu::visibility("default")]] HRESULT DllGetClassObject(const GUID& rclsid, const GUID& riid, void** ppv) {
    using namespace testing;
    if (const HRESULT hr = Note(__func__); FAILED(hr)) return hr;
    return rclsid == CLSID_Velmor ? MakeObject<Factory<Velmor>>(riid, ppv)
                                  : MakeObject<Factory<Main<IDraxil, IID_IDraxil>>>(riid, ppv);
}

}  // namespace pixora
