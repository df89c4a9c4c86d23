/*
 * Takes the red out of an eye by blending the pixels of a turned ellipse towards a dark grey. The
 * task checks the eye, moves it to where the lens correction puts it, and hands it to the engine
 * with the position of the block. The engine works on one block at a time, so it shifts the centre
 * into the block and visits only the rows and columns that the eye can reach.
 */
#include "retouch/red_eye.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "geometry/lens_model.h"
#include "pixel/angles.h"
#include "pixel/rgb_context.h"
#include "runtime/copy_plane.h"
#include "runtime/each_row.h"
#include "runtime/rect.h"
#include "runtime/round.h"
#include "tasks/effect_task.h"
#include "tasks/task_manager.h"

namespace pixora {
namespace {

struct Ellipse {
    double dMajor, dMinor;

    // 1 on the rim. Without a width or a height it holds no pixel.
    double SquaredDistance(double dx, double dy) const {
        // An axis of zero would divide by zero below; infinity puts every pixel outside instead.
        if (dMajor == 0 || dMinor == 0) return std::numeric_limits<double>::infinity();
        return dx * dx / (dMajor * dMajor) + dy * dy / (dMinor * dMinor);
    }
};

HRESULT CheckEye(const CRedEyeRecoverySetting& eye) {
    if (!IsWithin(eye.nDarkenLevel, 0, 100)) return E_INVALIDARG;
    // The inner axes may not exceed the outer ones. A negative outer axis fails as well, since
    // nothing lies between 0 and it.
    if (IsWithin(eye.nMajor, 0, eye.nOutMajor) && IsWithin(eye.nMinor, 0, eye.nOutMinor)) return S_OK;
    DbgLog("m_fnGrayRedEye incorrect parameters");
    return E_INVALIDARG;
}

// The host marks the eye in the uncorrected picture.
CRedEyeRecoverySetting BehindTheLens(CRedEyeRecoverySetting eye, const SourceInfo& source) {
    const TaskList* const tasks = source.render.pTasks;
    if (!tasks || !HasTaskId(*tasks, TASK_LENS_CORRECT)) return eye;
    const auto& lens = static_cast<const CLensCorrectSetting&>(**FindTask(*tasks, TASK_LENS_CORRECT));
    if (!LensGeometry::Moves(lens)) return eye;

    WarpPoint point{eye.nCx, eye.nCy, eye.nMajor};
    // The lens maps the centre and one radius. The ratio of that radius then scales all four axes:
    // if 20 becomes 22, an outer axis of 30 becomes 33.
    LensGeometry(lens, source.picture.nWidth, source.picture.nHeight).MapPoint(LENS_TO_DESTINATION, point);
    eye.nCx = point.nX;
    eye.nCy = point.nY;
    // Without a radius there is no ratio to scale by, so only the centre moves.
    if (eye.nMajor == 0) return eye;
    // Copied first, because the loop overwrites nMajor before it scales the other axes.
    const double before = eye.nMajor;
    for (int32_t* pAxis : {&eye.nMajor, &eye.nMinor, &eye.nOutMajor, &eye.nOutMinor}) {
        *pAxis = Round(1.0 * *pAxis * point.nRadius / before);
    }
    return eye;
}

struct CSetRedeyeRecovery final : EffectTask<CRedEyeRecover, CRedEyeRecoverySetting> {
    HRESULT Process(const Call& call) const override {
        CHECK_HR(CheckEye(call.setting));  // before the lens rounds a fault away
        const MVRECT& block = call.source.rectInput;
        return engine().RedeyeRecovery(call.in, call.out, BehindTheLens(call.setting, call.source),
                                       block.left, block.top);
    }
};

}  // namespace

EyeLuminance::EyeLuminance() {
    double matrix[9];
    CSRGBColorContext(GammaMode::Linear).GetRGBToXYZMatrix(matrix);
    // The middle row of the matrix gives Y, the luminance.
    std::copy_n(matrix + 3, 3, m_dWeights);
}

HRESULT CRedEyeRecover::RedeyeRecovery(const PixelBuffer& pixelBufferSrc, const PixelBuffer& pixelBufferDst,
                                       const CRedEyeRecoverySetting& eye, int32_t nLeft, int32_t nTop) const {
    CHECK_PTR(pixelBufferSrc.pBuffer);
    CHECK_PTR(pixelBufferDst.pBuffer);
    CHECK_HR(CheckEye(eye));
    // The eye is edited in place in the destination, which therefore needs the whole picture
    // content first.
    if (pixelBufferSrc.pBuffer != pixelBufferDst.pBuffer)
        CHECK_HR(CopyPlane<uint16_t>(pixelBufferSrc.View(), pixelBufferDst.View()));

    // Widened before subtracting, so extreme coordinates don't overflow. The centre may lie
    // outside the block.
    const int64_t cx = int64_t{eye.nCx} - nLeft, cy = int64_t{eye.nCy} - nTop;
    // The longer axis covers the ellipse at any angle. The right and bottom edges are exclusive,
    // hence the added 1: centre 50 and reach 10 give columns 40 to 60.
    const int64_t reach = std::max(eye.nOutMajor, eye.nOutMinor);
    const MVRECT rect =
        PartWithin(pixelBufferDst.Rect(), cx - reach, cy - reach, cx + reach + 1, cy + reach + 1);
    if (rect.IsEmpty()) return S_OK;

    const double angle = TurnInRadians(eye.fAngle), sine = std::sin(angle), cosine = std::cos(angle);
    // The inner axes grow by half and are rounded: 10 becomes 15, and 5 becomes 8.
    const Ellipse pupil{std::trunc(1.5 * eye.nMajor + 0.5), std::trunc(1.5 * eye.nMinor + 0.5)};
    const Ellipse rim{1.0 * eye.nOutMajor, 1.0 * eye.nOutMinor};
    // The gain falls from 4 at level 0 to 1 at level 100, so a higher level gives a darker grey.
    const double redGain = 4 - 3 * (eye.nDarkenLevel / 100.0), white = pixelBufferDst.nChannelBoundary;
    return ForEachRow(rect, [&](int32_t y) {
        for (int32_t x = rect.left; x < rect.right; ++x) {
            const auto right = static_cast<double>(x - cx), down = static_cast<double>(y - cy);
            // Turns the offset from the centre into the eye's own axes, rounded to whole pixels.
            const double dx = angle == 0 ? right : std::floor(cosine * right + sine * down + 0.5);
            const double dy = angle == 0 ? down : std::floor(cosine * down - sine * right + 0.5);
            if (rim.SquaredDistance(dx, dy) > 1) continue;

            uint16_t* const pixel = pixelBufferDst.At(x, y);
            // Only a third of the red's excess over the stronger of blue and green counts. At gain
            // 1, a red of 30,000 over 9,000 gives 16,000.
            const double other = std::max(pixel[0], pixel[1]), red = other + (redGain * pixel[2] - other) / 3;
            const double grey = std::clamp(0.25 * m_luminance(red, pixel[1], pixel[0]), 0.0, white);
            const double distance = pupil.SquaredDistance(dx, dy);
            // The share of the old colour. It is 0 up to a squared distance of 0.5, 0.45 at 0.75
            // and 0.9 on the pupil's edge; from there to the rim it is 0.95.
            const double kept = distance > 1 ? 0.95 : 0.9 * std::max(distance - 0.5, 0.0) / 0.5;
            for (int32_t c = 0; c < 3; ++c) pixel[c] = Round<uint16_t>(pixel[c] * kept + grey * (1 - kept));
        }
    });
}

TaskRows RedEyeTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetRedeyeRecovery>(TASK_RED_EYE_RECOVERY, EFFECT_VERSION_3)};
    return kRows;
}

}  // namespace pixora
