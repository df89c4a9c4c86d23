/*
 * Runs a small task through TaskRig to see when masks are drawn anew and which part of the picture
 * they show. PlaceMaker writes the place of each sample and notes each call, CornerTask copies the
 * first sample to its output, and Corner returns it. One number thus tells whether the view starts
 * at the right pixel, and the length of the list tells whether a kept mask was used.
 */
#include "tasks/masked_task.h"

#include <gmock/gmock.h>

#include "pixel/pixel_testing.h"
#include "runtime/kernel_testing.h"
#include "tasks/setting.h"
#include "tasks/task_testing.h"

namespace pixora::testing {
namespace {

using ::testing::ElementsAre;

struct NamingSetting final : Setting<NamingSetting, CBaseMaskSettingArray, nullptr, TASK_SHOW_MASK> {
    NamingSetting(std::initializer_list<MaskRef> masks) {
        for (const MaskRef& mask : masks) AddMask(mask);
    }
};

// Each sample tells its place in the picture: 10 y + x.
struct PlaceMaker final : MaskMaker {
    Revision revision = NewRevision();
    HRESULT hrDraw = S_OK;
    mutable std::vector<MaskName> drawn;

    MaskFormat Format() const override { return {"Place", PF_GRAY8, 255}; }
    bool Knows(const MaskName&, const TaskList&) const override { return true; }
    Revision GetRevision(const MaskName&) const override { return revision; }
    HRESULT Draw(const MaskCall& call, BlockMask& slot, MVRECT&) const override {
        // Noted before the result is returned, so failed drawings count as well.
        drawn.push_back(call.name);
        for (int32_t y = 0; y < slot.rect.Height(); ++y) {
            for (int32_t x = 0; x < slot.rect.Width(); ++x) {
                slot.mask.pBuffer[y * slot.mask.nStride + x] = 10 * (slot.rect.top + y) + slot.rect.left + x;
            }
        }
        return hrDraw;
    }
};

// Writes the first sample of its first mask into its first pixel.
struct CornerTask final : MaskedEffectTask<CBaseEffect, NamingSetting> {
    HRESULT Process(const Call& call) const override {
        const MaskView& mask = call.taskData.masks.at(0);
        EXPECT_EQ(call.in.Rect(), mask.Rect());
        // ReadStrip may leave the pixel unwritten when it returns false, so the zero has to be set
        // here.
        if (!mask.ReadStrip(0, 0, 1, call.out.pBuffer)) *call.out.pBuffer = 0;
        return S_OK;
    }
};
constexpr TaskRow kRows[] = {MakeTaskRow<CornerTask>(TASK_SHOW_MASK, EFFECT_VERSION_3)};

class MaskedTask : public ::testing::Test {
protected:
    MaskedTask() {
        for (const MaskType eType : {MASK_TYPE_RAW, MASK_TYPE_WARP}) {
            m_rig.services.buffer.Get<MaskData>().makers[eType] = &m_maker;
        }
    }

    // What the task writes for that input; its failure otherwise.
    int32_t Corner(const MVRECT& input, int32_t nBlock = 0) {
        GuardedPlane<uint16_t> plane(input.Width(), input.Height());
        PixelBuffer buffer = BufferOf(plane.View());
        SourceInfo source = TaskRig::SourceOf(buffer);
        source.rectInput = input;
        source.nBlockIndex = nBlock;
        const HRESULT hr = m_rig.Run(m_setting, source, buffer, buffer);
        // A failure is negative and cannot be mistaken for a 16-bit sample.
        return FAILED(hr) ? hr : plane.At(0, 0);
    }

    // Stands before the rig, whose services point to it, so that it is destroyed after it.
    PlaceMaker m_maker;
    TaskRig m_rig{kRows};
    NamingSetting m_setting{{MASK_TYPE_RAW, 1}};
};

TEST_F(MaskedTask, DrawsOnlyWhatTheBlockLacks) {
    EXPECT_EQ(21, Corner({1, 2, 9, 9}));
    // Lies inside the rectangle just drawn, so the kept mask serves, read from (3, 4) on.
    EXPECT_EQ(43, Corner({3, 4, 7, 7}));
    EXPECT_EQ(1u, m_maker.drawn.size());

    // Starts one column left of what is held, which takes a second drawing. Block 1 has no mask
    // yet and takes the third.
    EXPECT_EQ(20, Corner({0, 2, 8, 9}));
    EXPECT_EQ(43, Corner({3, 4, 7, 7}, 1));
    m_maker.revision = NewRevision();
    // Lies inside the kept mask of block 0, so only the new revision can cause the fourth drawing.
    EXPECT_EQ(43, Corner({3, 4, 7, 7}));
    EXPECT_EQ(4u, m_maker.drawn.size());
}

TEST_F(MaskedTask, AFailedMaskFailsItAndIsDrawnAgain) {
    // The first run fails before Draw is reached. The second draws and fails, and the third must
    // draw again for the same rectangle, which makes two.
    platform::FailPagesAfter(0);
    EXPECT_EQ(E_OUTOFMEMORY, Corner({1, 2, 9, 9}));
    m_maker.hrDraw = E_FAIL;
    EXPECT_EQ(E_FAIL, Corner({1, 2, 9, 9}));
    m_maker.hrDraw = S_OK;
    EXPECT_EQ(21, Corner({1, 2, 9, 9}));
    EXPECT_EQ(2u, m_maker.drawn.size());
}

TEST_F(MaskedTask, EachSetOfWarpMasksHasItsSlot) {
    // The repeated 5 and the order do not matter to the name, which lists 2, 5. The third run
    // finds the slot of the first, as the set in between has its own.
    const NamingSetting both{{MASK_TYPE_WARP, 5}, {MASK_TYPE_WARP, 2}, {MASK_TYPE_WARP, 5}},
        one{{MASK_TYPE_WARP, 2}};
    for (const NamingSetting* setting : {&both, &one, &both}) {
        m_setting = *setting;
        Corner({0, 0, 4, 4});
    }
    EXPECT_THAT(m_maker.drawn,
                ElementsAre(MaskName{MASK_TYPE_WARP, 0, {2, 5}}, MaskName{MASK_TYPE_WARP, 0, {2}}));
    EXPECT_TRUE(m_rig.Processor(both).IsSameSetting(both, both));
    EXPECT_FALSE(m_rig.Processor(both).IsSameSetting(both, one));
}

}  // namespace
}  // namespace pixora::testing
