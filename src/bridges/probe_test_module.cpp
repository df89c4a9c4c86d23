// The probe for Draxil and Velmor. A role is one class, whose methods note themselves, and a line in Main.
#include "bridges/probe_testing.h"
#include "pixora/companions/blur.h"
#include "pixora/companions/clone.h"
#include "pixora/companions/denoise.h"
#include "pixora/companions/hdr.h"
#include "runtime/counted_object.h"

namespace pixora::testing {

// Roles and main objects report to this one probe, so its list holds their calls in the order in
// which they were noted.
[[gnu::visibility("default")]] Probe* GetProbe() {
    static Probe* const pProbe = new Probe;  // objects may go while the process ends
    return pProbe;
}

namespace {

// The name is matched against the one a test chose with Fail, so a method that returns this answer
// fails on demand.
HRESULT Note(const char* szName, std::optional<int64_t> value = {}) {
    return GetProbe()->Note(szName, value);
}

// Base of the counted classes: nLiving rises as an object is built and falls as it is destroyed.
// Roles and main objects count alike, so a main object with two roles makes 3.
template <class Interface, const GUID& kInterfaceID>
struct Living : CountedObject<Interface, kInterfaceID> {
    Living() { ++GetProbe()->nLiving; }
    ~Living() override {
        // Noted once per object, at its destruction, not for each reference given up. The answer
        // is dropped, as a destructor has nobody to give it to. The count falls last, so whoever
        // reads the lower number finds the note in place.
        Note("Release");
        --GetProbe()->nLiving;
    }
};

// One number goes with each call, a width, a left edge or a mode: SetPictureSize(640, 480) is
// noted as "SetPictureSize(640)". An image or mask whose edge is read must not be null.
struct Clone final : Living<IClone, IID_IClone> {
    HRESULT SetPictureSize(int32_t nWidth, int32_t) override { return Note(__func__, nWidth); }
    HRESULT SetFillMask(const CloneMask* pMask) override { return Note(__func__, pMask->rect.left); }
    HRESULT SetFillSource(const CloneImage* pSource) override { return Note(__func__, pSource->rect.left); }
    HRESULT Fill(const CloneImage*, const CloneMask*, CloneMode e) override { return Note(__func__, e); }
    // Only the image's left edge is noted; the mask is not looked at and may be null here.
    HRESULT SetCopySource(const CloneImage* pSource, const CloneMask*) override {
        return Note(__func__, pSource->rect.left);
    }
    HRESULT Copy(const CloneImage*, const CloneMask*, CloneMode e) override { return Note(__func__, e); }
};

struct Hdr final : Living<IHdr, IID_IHdr> {
    HRESULT SetSnapshot(const HdrImage*) override { return Note(__func__); }
    HRESULT Process(const HdrImage*) override { return Note(__func__); }
    // Leaves the overlap unwritten, so a caller sees its own initial value.
    HRESULT GetOverlap(uint32_t*, int32_t, int32_t) override { return Note(__func__); }
    HRESULT SetStrength(int32_t n) override { return Note(__func__, n); }
    HRESULT SetRadius(int32_t n) override { return Note(__func__, n); }
    HRESULT SetBalance(int32_t n) override { return Note(__func__, n); }
    // The cast cuts off the fraction: 2.75 is noted as 2, and -0.5 as 0.
    HRESULT SetDetailGain(float f) override { return Note(__func__, static_cast<int64_t>(f)); }
    HRESULT SetDetailRadius(int32_t n) override { return Note(__func__, n); }
    HRESULT SetDetailBalance(int32_t n) override { return Note(__func__, n); }
};

// Notes names alone, none of the arguments. The whole and the Chunk form of an operation have
// names of their own, so a test can tell which path was taken.
struct Blur final : Living<IBlur, IID_IBlur> {
    using Image = const BlurImageDesc*;
    using Target = const FocusMaskTarget*;

    HRESULT GenerateBokeh(Image) override { return Note(__func__); }
    HRESULT GenerateBokehChunk(Image) override { return Note(__func__); }
    HRESULT GetBokehImage(Image, BokehProcessMode, BokehShape, int32_t) override { return Note(__func__); }
    HRESULT GetBokehSteps(Image, void*, void*, BokehProcessMode, BokehShape, int32_t) override {
        return Note(__func__);
    }
    HRESULT ReleaseBokehBuffers() override { return Note(__func__); }
    HRESULT DrawCircleFocusMask(Target, int32_t, int32_t, const CircleFocus*) override {
        return Note(__func__);
    }
    HRESULT DrawLinearFocusMask(Target, int32_t, int32_t, const LinearFocus*) override {
        return Note(__func__);
    }
    HRESULT ReleaseFocusEffectBuffers() override { return Note(__func__); }
    HRESULT GenerateCircularBlur(Image, float, float) override { return Note(__func__); }
    HRESULT GenerateCircularBlurChunk(Image, float, float) override { return Note(__func__); }
    HRESULT GetCircularBlurImage(Image, float, float) override { return Note(__func__); }
    HRESULT GetCircularBlurImageChunk(Image, float, float) override { return Note(__func__); }
    HRESULT GenerateZoomBlur(Image, float, float) override { return Note(__func__); }
    HRESULT GenerateZoomBlurChunk(Image, float, float) override { return Note(__func__); }
    HRESULT GetZoomBlurImage(Image, float, float) override { return Note(__func__); }
    HRESULT GetZoomBlurImageChunk(Image, float, float) override { return Note(__func__); }
    HRESULT GenerateMotionBlur(Image, float, float, int32_t, int32_t) override { return Note(__func__); }
    HRESULT GenerateMotionBlurChunk(Image, float, float, int32_t, int32_t) override { return Note(__func__); }
    HRESULT GetMotionBlurImage(Image) override { return Note(__func__); }
    HRESULT ReleaseRadialBlurBuffers() override { return Note(__func__); }
};

// Setters note their value, while the calls that take a picture note only the name and leave its
// pixels alone.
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
    // DenoiseValues stays as the caller filled it, here and in the Chunk form.
    HRESULT GetAutoValues(const DenoiseImage*, DenoiseValues*) override { return Note(__func__); }
    HRESULT GetAutoValuesChunk(const DenoiseImage*, DenoiseValues*) override { return Note(__func__); }
    HRESULT SetImageChunk(const DenoiseImage*) override { return Note(__func__); }
    HRESULT SetExtra(int32_t n) override { return Note(__func__, n); }
};

// A main object hands out roles. Each request makes a new object that is counted by itself, rather
// than another view of this one, so two requests for IID_IClone add 2 to nLiving.
template <class Interface, const GUID& kInterfaceID>
struct Main : Living<Interface, kInterfaceID> {
    HRESULT QueryOther(const GUID& riid, void** ppv) override {
        // One name covers all roles, and it is noted before the ID is looked at, so a request for
        // an unknown interface shows up too. A chosen failure returns before a role object exists.
        if (const HRESULT hr = Note("QueryInterface"); FAILED(hr)) return hr;
        if (riid == IID_IClone) return MakeObject<Clone>(riid, ppv);
        if (riid == IID_IHdr) return MakeObject<Hdr>(riid, ppv);
        if (riid == IID_IBlur) return MakeObject<Blur>(riid, ppv);
        if (riid == IID_IDenoise) return MakeObject<Denoise>(riid, ppv);
        return E_NOINTERFACE;
    }
};

struct Velmor final : Main<IVelmor, IID_IVelmor> {
    HRESULT SetNewSegment() override { return Note(__func__); }
    // The note holds a signed number, so values from 2^63 up turn negative: the largest, 2^64 - 1,
    // is noted as -1.
    HRESULT SetProperty(uint64_t n) override { return Note(__func__, n); }
};

// Built on CountedObject and not on Living, so a factory neither counts in nLiving nor notes a
// release.
template <class Object>
struct Factory final : CountedObject<IClassFactory, IID_IClassFactory> {
    HRESULT CreateInstance(IUnknown*, const GUID& riid, void** ppv) override {
        // A chosen failure is answered before the main object is made, and ppv is then left
        // untouched.
        return FAILED(Note(__func__)) ? Probe::kFailure : MakeObject<Object>(riid, ppv);
    }
    // Not noted, so a test that compares the list of calls will not find it there.
    HRESULT LockServer(int32_t) override { return S_OK; }
};

}  // namespace
}  // namespace pixora::testing

namespace pixora {

[[gnu::visibility("default")]] HRESULT DllGetClassObject(const GUID& rclsid, const GUID& riid, void** ppv) {
    using namespace testing;
    if (const HRESULT hr = Note(__func__); FAILED(hr)) return hr;
    // Any class ID but CLSID_Velmor gets the Draxil factory, without an error. Reaching a role
    // through it takes three notes: "DllGetClassObject CreateInstance QueryInterface".
    return rclsid == CLSID_Velmor ? MakeObject<Factory<Velmor>>(riid, ppv)
                                  : MakeObject<Factory<Main<IDraxil, IID_IDraxil>>>(riid, ppv);
}

}  // namespace pixora
