#include "pipeline/master_image.h"

#include <algorithm>

#include "pixel/image_stretch.h"
#include "runtime/check.h"

namespace pixora {

CMasterImage::CMasterImage(const ImageProperty& property)
    : m_Property(property), m_EffectDataPool(*property.pTaskTable) {}

CMasterImage::~CMasterImage() = default;

HRESULT CMasterImage::RegisterRatio(int32_t nBufferID, float fRatio, const HostRows& buffer) {
    if (!IsScale(fRatio)) return E_INVALIDARG;
    if (!buffer.ppBuffer != !m_Property.buffer.ppBuffer) return E_INVALIDARG;
    const auto taken = [&] {
        DbgLog("[RegisterRatio] This buffer ID: (%d) ratio: (%f) image is already exist", nBufferID, fRatio);
        return E_FAIL;
    };
    if (GetImage(nBufferID)) return taken();

    WorkingPicture picture;
    CHECK_HR(MakeWorkingPicture(buffer, picture));
    auto image = std::make_shared<CImage>(m_Property, std::move(picture), fRatio, m_EffectDataPool);
    std::lock_guard lock(m_csImage);
    return m_mapBufferImage.try_emplace(nBufferID, std::move(image)).second ? S_OK : taken();
}

HRESULT CMasterImage::UnregisterRatio(int32_t nBufferID) {
    std::shared_ptr<CImage> image;  // ends after the lock is given back
    std::lock_guard lock(m_csImage);
    const auto found = m_mapBufferImage.find(nBufferID);
    if (found == m_mapBufferImage.end()) return E_FAIL;
    image = std::move(found->second);
    m_mapBufferImage.erase(found);
    return S_OK;
}

std::shared_ptr<CImage> CMasterImage::GetImage(int32_t nBufferID) const {
    std::lock_guard lock(m_csImage);
    const auto found = m_mapBufferImage.find(nBufferID);
    return found == m_mapBufferImage.end() ? nullptr : found->second;
}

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
    if (const auto infoImage = InfoImage()) infoImage->ReleaseTaskProcessors();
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
    return image->RunAllTask(roi, [&](const TaskList& tasks) { return m_fnPrepareRun(*image, tasks); });
}

HRESULT CMasterImage::CancelRunAllTask(int32_t nBufferID) {
    const auto image = GetImage(nBufferID);
    if (image) image->CancelRunAllTask();
    if (const auto infoImage = InfoImage()) infoImage->CancelRunAllTask();
    return image ? S_OK : E_INVALIDARG;
}

// Without its information a task still renders, so only a cancel counts as a failure here.
HRESULT CMasterImage::m_fnPrepareRun(const CImage& image, const TaskList& tasks) {
    if (tasks.empty() || HasInformation(tasks)) return S_OK;
    m_ptrLastInfoTasks.clear();
    std::shared_ptr<CImage> infoImage;
    HRESULT hr = LOG_HR(CreateInfoImage(infoImage));
    if (!FAILED(hr)) {
        infoImage->SetTasks(tasks);
        infoImage->StartRunAllTask();
        if (image.IsCancelled()) return E_FAIL;  // asked after the start, which may have taken it back
        hr = infoImage->RunAllTask({});
        if (infoImage->IsCancelled()) hr = E_FAIL;
    }
    if (!FAILED(hr)) {
        m_ptrLastInfoTasks = tasks;
        return S_OK;
    }
    for (const auto& task : tasks) m_EffectDataPool.Remove(*task);
    return infoImage && infoImage->IsCancelled() ? E_FAIL : S_OK;
}

// Most renders change nothing that the information depends on. Masks may change while their settings stay.
bool CMasterImage::HasInformation(const TaskList& tasks) const {
    return std::ranges::equal(m_ptrLastInfoTasks, tasks, [](const auto& then, const auto& now) {
        const bool bSame = then->eEffectVersion == now->eEffectVersion && then->IsEqual(now.get());
        return now->eCategory != CATEGORY_MASK_ARRAY && (then == now || bSame);
    });
}

std::shared_ptr<CImage> CMasterImage::InfoImage() const {
    std::lock_guard lock(m_csImage);
    return m_ptrInfoImage;
}

// A quarter of the width, but no less than 1024 pixels, and never more than there are.
HRESULT CMasterImage::CreateInfoImage(std::shared_ptr<CImage>& infoImage) {
    infoImage = InfoImage();
    if (infoImage) return S_OK;

    const HostRows& source = m_Property.buffer;
    BufferData small{{}, source};
    small.nWidth = std::min(std::max(source.nWidth / 4, 1024), source.nWidth);
    small.nHeight =
        static_cast<int32_t>(std::max<int64_t>(1, int64_t{source.nHeight} * small.nWidth / source.nWidth));
    small.nStride = small.nWidth * PixelLayoutOf(source.ePixelFormat).BytesPerPixel();
    small.rectROI = {};
    platform::Pages pages(static_cast<size_t>(small.nStride) * small.nHeight);
    CHECK_ALLOC(pages);
    small.pBuffer = pages.Data<uint8_t>();
    CHECK_HR(CImageStretch().StretchImage(source, small, MV_STRETCH_IPP_LINEAR));

    WorkingPicture picture;
    CHECK_HR(MakeWorkingPicture(small, picture));
    if (!picture.pages) picture.pages = std::move(pages);

    ImageProperty property = m_Property;
    property.nPropertyValues[RUN_OPENCL] = 0;
    property.nPropertyValues[RUN_FAST_MASK] = 0;
    const float fRatio = static_cast<float>(small.nWidth) / static_cast<float>(source.nWidth);
    auto image = std::make_shared<CImage>(property, std::move(picture), fRatio, m_EffectDataPool);
    std::lock_guard lock(m_csImage);
    if (!m_ptrInfoImage) m_ptrInfoImage = std::move(image);
    infoImage = m_ptrInfoImage;
    return S_OK;
}

}  // namespace pixora
