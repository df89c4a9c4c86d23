#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "pipeline/image.h"
#include "pipeline/image_property.h"
#include "pipeline/information_image.h"

namespace pixora {

// One picture of the host: its buffers at several sizes, and what they share. The engine object's lock keeps
// renders and registrations apart; all else may come from any thread.
class CMasterImage {
public:
    explicit CMasterImage(const ImageProperty& property);
    ~CMasterImage();
    CMasterImage(const CMasterImage&) = delete;
    CMasterImage& operator=(const CMasterImage&) = delete;

    // Adds a buffer that shows the picture at fRatio of its full size. E_INVALIDARG for a ratio that is not
    // above 0 and for rows apart where the picture has them in one block or the reverse, E_FAIL for an
    // identifier that is taken. A failure leaves nothing behind.
    HRESULT RegisterRatio(int32_t nBufferID, float fRatio, const HostRows& buffer);

    // Behind both, nobody reads the pixels of the buffers any more.
    HRESULT UnregisterRatio(int32_t nBufferID);  // E_FAIL: no such buffer
    void UnregisterAll();

    // Null for an unknown buffer. While the picture lives, so does what this answers: a buffer that is
    // unregistered meanwhile is closed.
    std::shared_ptr<CImage> GetImage(int32_t nBufferID) const;
    std::vector<std::shared_ptr<CImage>> AllImages() const;

    // Renders the region into the outputs of the buffer's task list. E_INVALIDARG for an unknown buffer.
    HRESULT RunAllTask(int32_t nBufferID, const ROI& roi);

    // Never waits for a render.
    HRESULT CancelRunAllTask(int32_t nBufferID);

    HRESULT ApplyProperty(const PropertyBlock& values);

    // Masks, face points and warps, as IPixora2 tells of them. The records have passed CheckRecord.
    HRESULT AddEffectInfo(int32_t nBufferID, const BaseMaskInfo& maskInfo);
    HRESULT ClearEffectInfo(int32_t nBufferID, int32_t effectID, const void* pParam);
    HRESULT ClearEffectInfo(int32_t nBufferID, const BaseMaskClearInfo& clearInfo);
    HRESULT ClearAllEffectInfo(int32_t nBufferID);

    // What all buffers share.
    Kept& KeptByPicture() { return m_kept; }
    RecordTarget FullPicture() const;

    // They keep their engines alive.
    HRESULT ReleaseTaskProcessors();

private:
    HRESULT ForgetUnusedStrokes();

    const platform::PageKeeper m_pageKeeper;  // ends last, when all pages of the picture are released
    const ImageProperty m_Property;
    Kept m_kept;  // must outlive the images
    InformationImage m_information{m_Property, m_kept};

    mutable std::mutex m_csImage;  // guards the map; held only to look up, add or remove
    std::map<int32_t, std::shared_ptr<CImage>> m_mapBufferImage;
};

}  // namespace pixora
