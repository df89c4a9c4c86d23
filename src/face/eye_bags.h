#pragma once

#include <array>
#include <optional>

#include "face/feature_points.h"
#include "strategies/mask_plane.h"
#include "tasks/task_table.h"

namespace pixora {

// The band below one eye, between the lower lid and a copy of it further down the cheek. Its frame is the box
// around both when the eye lies level; places in it count from 0 to 255.
class EyeFrame {
public:
    // Through the places of the left corner, the lowest point and the right corner.
    struct Curve {
        int32_t nMiddleX = 0;
        std::array<int32_t, 3> y{};

        HRESULT Draw(std::array<uint32_t, 256>& table) const;
        friend bool operator==(const Curve&, const Curve&) = default;
    };

    // Of the left and the right eye; none for one that is too small or lies outside the picture.
    static std::array<std::optional<EyeFrame>, 2> Of(const FaceFeaturePoints& face, double dFeather,
                                                     const MVRECT& picture);

    MVRECT rectMask;  // with room for the soft edge
    double dWidth = 0, dHeight = 0;
    Curve lid, contour;

    // Calls visit(x, column, row) for the pixels of a row of rectMask that lie in the frame. `column` is a
    // place, `row` counts pixels from the top of the frame.
    template <class Visit>
    void ForEachPixel(int32_t y, Visit visit) const;

    friend bool operator==(const EyeFrame&, const EyeFrame&) = default;

private:
    static std::optional<EyeFrame> OfEye(const EyePoints& eye, double dNoseY, double dFeather,
                                         const MVRECT& picture);
    FeaturePoint Level(const FeaturePoint& point) const;

    double m_dSine = 0, m_dCosine = 1;
    double m_dLeft = 0, m_dTop = 0;
};

// The mean colour of the cheek below a bag.
struct EyeBagSkinColor {
    int32_t nRed = 0, nGreen = 0, nBlue = 0;
    int32_t nIntensity = 0;

    friend bool operator==(const EyeBagSkinColor&, const EyeBagSkinColor&) = default;
};

// Below the left and the right eye; none where no pixel could be measured.
using SkinColors = std::array<std::optional<EyeBagSkinColor>, 2>;

struct CEyeBagRemovalEffectData final : CBaseEffectData {
    std::map<int32_t, SkinColors> mapEyeBagSkinColor;  // of all faces that have points

    SkinColors Of(int32_t nFaceID) const {
        const auto found = mapEyeBagSkinColor.find(nFaceID);
        return found == mapEyeBagSkinColor.end() ? SkinColors() : found->second;
    }
};

// Blends the dark band below an eye towards the skin further down.
class CEyeBagRemoval final : public CBaseEffect {
public:
    // Corners and lids of both eyes are in their order, and above the nose.
    static bool IsPlausible(const FaceFeaturePoints& face);

    HRESULT MeasureSkinColor(const PixelBuffer& picture, const EyeFrame& frame,
                             std::optional<EyeBagSkinColor>& color) const;

    // Of the size of the frame's rectMask.
    HRESULT GenerateEyeBagMask(const EyeFrame& frame, double dFeather, OwnedMask& mask) const;

    // The buffer shows curROI.
    HRESULT ApplyEffect(const PixelBuffer& buffer, const MVRECT& curROI, const OwnedMask& mask,
                        const MVRECT& rectMask, const EyeBagSkinColor& color, int32_t nAmount) const;
};

TaskRows EyeBagTasks();

}  // namespace pixora
