#pragma once

namespace pixora {

class CDataCacheManager;
class CImageCacheManager;
struct MaskData;
struct SharpnessInfoData;

// What the tasks of an image may use of it. All belongs to the image and outlives its task processors.
struct ImageServices {
    CDataCacheManager* pDataCacheManager = nullptr;
    CImageCacheManager* pImageCacheManager = nullptr;
    MaskData* pMaskData = nullptr;
    SharpnessInfoData* pSharpnessInfo = nullptr;
};

}  // namespace pixora
