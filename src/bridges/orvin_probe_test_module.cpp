// The probe for the segmentation module. It has no soft masking.
#include "bridges/probe_testing.h"
#include "pixora/companions/segmentation.h"

namespace pixora::testing {

// The function static is built at the first call, even if several threads come at once, and later
// calls share it.
[[gnu::visibility("default")]] Probe* GetProbe() {
    static Probe probe;
    return &probe;
}

namespace {

// Passing on the probe's answer is what lets a test make a method here fail by naming it.
HRESULT Note(const char* szName, std::optional<int64_t> value = {}) {
    return GetProbe()->Note(szName, value);
}

// __func__ is the bare method name, so Begin of this class and Begin of Lasso look alike in the
// probe's calls.
struct Magic final : IMagicSelection {
    HRESULT Begin(const OrvinImage&) override { return Note(__func__); }
    HRESULT End() override { return Note(__func__); }
    HRESULT Op5(const OrvinStroke&, const OrvinMask&, SelectionResult*) override { return Note(__func__); }
    HRESULT Op10(const OrvinMask&, const OrvinStroke*, int32_t, int32_t) override { return Note(__func__); }
};

struct Lasso final : ISmartLasso {
    HRESULT Begin(const OrvinImage&) override { return Note(__func__); }
    HRESULT End() override { return Note(__func__); }
    HRESULT Op6(const OrvinPoint&) override { return Note(__func__); }
    HRESULT Op7(const OrvinPoint&, int32_t, float, const uint64_t&, const uint64_t&) override {
        return Note(__func__);
    }
    HRESULT Op8(const OrvinPoint&) override { return Note(__func__); }
    HRESULT Op9(OrvinPoint&, const OrvinPoint&) override { return Note(__func__); }
    HRESULT Op10(uint64_t, LassoPoint&, const OrvinPoint&, int32_t) override { return Note(__func__); }
    HRESULT Op11(const OrvinPoint&) override { return Note(__func__); }
    HRESULT Op12(const OrvinPoint&) override { return Note(__func__); }
    HRESULT Op13(const OrvinPoint&) override { return Note(__func__); }
    HRESULT Op14(const OrvinPoint&, const uint64_t&, const uint64_t&) override { return Note(__func__); }
    // Leaves the count unwritten even when it answers S_OK, so the caller keeps the value it
    // passed in.
    HRESULT GetPathCount(int32_t*) override { return Note(__func__); }
    HRESULT GetPath(LassoPoint*) override { return Note(__func__); }
    HRESULT Op21(const OrvinMask&) override { return Note(__func__); }
};

struct Post final : IPostProcessing {
    // The number is noted as well: n = 3 gives "Op2(3)" in the probe's text.
    HRESULT Op2(const OrvinMask&, const OrvinMask&, int32_t n) override { return Note(__func__, n); }
    HRESULT Op4(const OrvinImage&, const OrvinMask&, const OrvinMask&) override { return Note(__func__); }
};

}  // namespace
}  // namespace pixora::testing

namespace pixora {

[[gnu::visibility("default")]] HRESULT CreateOrvinObject(const GUID* pKind, IOrvinObject** ppObject) {
    using namespace testing;
    // Noted before anything is made, so a failing creation leaves the pointer and nLiving as they
    // were.
    if (FAILED(Note("Create"))) return Probe::kFailure;
    if (*pKind == IID_IMagicSelection) *ppObject = new Magic;
    if (*pKind == IID_ISmartLasso) *ppObject = new Lasso;
    if (*pKind == IID_IPostProcessing) *ppObject = new Post;
    // Adds 1 for a non-null pointer, else 0. The caller has to pass in null: for a kind not listed
    // above, such as soft masking, nothing here writes the pointer.
    GetProbe()->nLiving += *ppObject != nullptr;
    return S_OK;
}

[[gnu::visibility("default")]] HRESULT ReleaseOrvinObject(IOrvinObject** ppObject) {
    --testing::GetProbe()->nLiving;
    // The object is gone and the caller's pointer null before "Release" is noted, so a failure
    // chosen for that name changes only the answer.
    delete std::exchange(*ppObject, nullptr);
    return testing::Note("Release");
}

}  // namespace pixora
