// The selection tools whose work is done by the segmentation module.
#pragma once

#include <optional>
#include <utility>

#include "bridges/orvin_loader.h"
#include "platform/pages.h"
#include "runtime/check.h"
#include "runtime/guarded.h"

namespace pixora {

// Holds one object of the module while its tool is open. The handle gives it back, on whichever thread the
// tool is closed, opened anew or destroyed.
template <class Interface, HRESULT (OrvinLoader::*kCreate)(CompanionHandle<Interface>&)>
class LibraryTool {
public:
    explicit LibraryTool(const char* szName) : m_szName(szName) {}

    bool IsOpen() const { return m_pObject != nullptr; }
    void Close() {
        m_pObject.reset();
        m_pageKeeper.reset();
    }

    // E_POINTER while the tool is closed.
    HRESULT RequireOpen() const { return IsOpen() ? S_OK : MissingPointer(m_szName); }

    HRESULT Open() {
        if (IsOpen()) return S_OK;
        return Guarded([&] {
            if (const auto pLoader = g_OrvinLoaderPtr.Get()) (*pLoader.*kCreate)(m_pObject);
            return RequireOpen();
        });
    }

    template <class... Parameters, class... Arguments>
    HRESULT Call(HRESULT (Interface::*operation)(Parameters...), Arguments&&... arguments) {
        const platform::PageKeeper keeper;  // for a tool that never begins, and so keeps pages no longer
        return IsOpen() ? (*m_pObject.*operation)(std::forward<Arguments>(arguments)...) : RequireOpen();
    }

    // For a closed tool, which a failure leaves closed.
    template <class... Arguments>
    HRESULT Begin(const Arguments&... arguments) {
        m_pageKeeper.emplace();
        HRESULT hr = Open();
        if (SUCCEEDED(hr)) hr = m_pObject->Begin(arguments...);
        if (FAILED(hr)) Close();
        return hr;
    }

    HRESULT End() {
        if (!IsOpen()) return RequireOpen();
        LOG_HR(m_pObject->End());
        Close();
        return S_OK;
    }

private:
    const char* const m_szName;  // for the log
    std::optional<platform::PageKeeper> m_pageKeeper;
    CompanionHandle<Interface> m_pObject;
};

using CMagicSelection = LibraryTool<IMagicSelection, &OrvinLoader::CreateMagicSelection>;
using CMagneticLasso = LibraryTool<ISmartLasso, &OrvinLoader::CreateSmartLasso>;
using CAlphaMatting = LibraryTool<ISoftMasking, &OrvinLoader::CreateSoftMasking>;
using CPostProcessing = LibraryTool<IPostProcessing, &OrvinLoader::CreatePostProcessing>;

inline OrvinImage OrvinImageOf(const BufferData& image) {
    return {.nWidth = image.nWidth,
            .nHeight = image.nHeight,
            .nStride = image.nStride,
            .pSamples = image.pBuffer};
}

inline OrvinMask OrvinMaskOf(const BufferData& mask) {
    return {
        .nWidth = mask.nWidth, .nHeight = mask.nHeight, .nStride = mask.nStride, .pSamples = mask.pBuffer};
}

}  // namespace pixora
