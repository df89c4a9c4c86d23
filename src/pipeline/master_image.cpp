/*
 * Keeps the buffers of one picture in a map by identifier and passes renders, cancels and property
 * changes on to them. Lookups copy shared pointers under a short lock, so an image outlives its
 * removal while a caller still holds it. The images share the kept strokes and the information
 * image; strokes without a use are dropped before a buffer is added, after one is removed and
 * after a render.
 */
#include "pipeline/master_image.h"

#include "runtime/check.h"
#include "runtime/guarded.h"

namespace pixora {

CMasterImage::CMasterImage(const ImageProperty& property) : m_Property(property) {}

CMasterImage::~CMasterImage() = default;

HRESULT CMasterImage::RegisterRatio(int32_t nBufferID, float fRatio, const HostRows& buffer) {
    if (!IsScale(fRatio)) return E_INVALIDARG;
    if (!buffer.ppBuffer != !m_Property.buffer.ppBuffer) return E_INVALIDARG;
    const auto taken = [&] {
        DbgLog("[RegisterRatio] This buffer ID: (%d) ratio: (%f) image is already exist", nBufferID, fRatio);
        return E_FAIL;
    };
    // This early look spares the work below for a taken identifier. The lock is not held in
    // between, so try_emplace decides in the end, and it leaves an image that is already there
    // alone.
    if (GetImage(nBufferID)) return taken();
    CHECK_HR(ForgetUnusedStrokes());  // those of a buffer that left while memory was short

    WorkingPicture picture;
    CHECK_HR(MakeWorkingPicture(buffer, picture));
    auto image = std::make_shared<CImage>(m_Property, std::move(picture), fRatio, m_kept, m_information);
    std::lock_guard lock(m_csImage);
    return m_mapBufferImage.try_emplace(nBufferID, std::move(image)).second ? S_OK : taken();
}

HRESULT CMasterImage::UnregisterRatio(int32_t nBufferID) {
    std::unique_lock lock(m_csImage);
    const auto removed = m_mapBufferImage.extract(nBufferID);
    lock.unlock();
    if (removed.empty()) return E_FAIL;
    // Closed outside the lock, so that lookups from other threads need not wait for it.
    removed.mapped()->Close();
    LOG_HR(Guarded([&] { return ForgetUnusedStrokes(); }));  // a buffer that takes its place gets them anew
    return S_OK;
}

void CMasterImage::UnregisterAll() {
    decltype(m_mapBufferImage) removed;
    std::unique_lock lock(m_csImage);
    removed.swap(m_mapBufferImage);
    lock.unlock();
    for (const auto& entry : removed) entry.second->Close();
}

std::shared_ptr<CImage> CMasterImage::GetImage(int32_t nBufferID) const {
    std::lock_guard lock(m_csImage);
    const auto found = m_mapBufferImage.find(nBufferID);
    return found == m_mapBufferImage.end() ? nullptr : found->second;
}

// A snapshot: callers work on it without the lock, and a buffer that is added later is not in it.
std::vector<std::shared_ptr<CImage>> CMasterImage::AllImages() const {
    std::lock_guard lock(m_csImage);
    std::vector<std::shared_ptr<CImage>> images;
    for (const auto& entry : m_mapBufferImage) images.push_back(entry.second);
    return images;
}

HRESULT CMasterImage::ApplyProperty(const PropertyBlock& values) {
    for (const auto& image : AllImages()) image->ApplyProperty(values);
    return S_OK;
}

HRESULT CMasterImage::ReleaseTaskProcessors() {
    m_information.WithRenderer([](Renderer& renderer) { renderer.Factory().ReleaseTaskProcessors(); });
    for (const auto& image : AllImages()) image->ReleaseTaskProcessors();
    return S_OK;
}

// ---- Renders ----

HRESULT CMasterImage::RunAllTask(int32_t nBufferID, const ROI& roi) {
    const auto image = GetImage(nBufferID);
    if (!image) {
        DbgLog("Image_RunAllTask Buffer ID: (%d) get fail..", nBufferID);
        return E_INVALIDARG;
    }
    const auto held = image->Hold();  // strokes that are sent meanwhile come after those that it forgets
    const HRESULT hr = image->RunAllTask(roi);
    // A failure here is only logged, so the caller gets the result of the render itself.
    LOG_HR(Guarded([&] { return ForgetUnusedStrokes(); }));
    return hr;
}

HRESULT CMasterImage::CancelRunAllTask(int32_t nBufferID) {
    const auto image = GetImage(nBufferID);
    return image ? image->CancelRunAllTask() : E_INVALIDARG;
}

}  // namespace pixora
