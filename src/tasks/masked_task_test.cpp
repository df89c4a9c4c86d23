#include "tasks/masked_task.h"

#include <gtest/gtest.h>

#include "tasks/masked_setting.h"

namespace pixora {
namespace {

struct Entry {
    static auto Parameters(auto&) { return std::tuple<>(); }
};
struct MaskedSettingForTest final
    : MaskedSetting<MaskedSettingForTest, &TrTaskInfo::clarityMaskSetting, 1, TASK_CLARITY_MASK, Entry> {
    explicit MaskedSettingForTest(std::initializer_list<MaskRef> masks) {
        for (const MaskRef& mask : masks) AddMask(mask);
    }
};

// Adds 1 for each point that a block has not drawn yet.
struct CountingMaker final : MaskMaker {
    int32_t nPoints = 3;
    bool bFull = false;
    Revision nRevision = 0;
    HRESULT hrDraw = S_OK;

    Revision RevisionOf(int32_t) const override { return nRevision; }
    HRESULT StartsFull(int32_t nMaskID, bool& full) const override {
        full = bFull;
        return nMaskID == 1 ? S_OK : E_INVALIDARG;
    }
    HRESULT Draw(const MaskCall&, BlockMask& block) const override {
        auto& last = *(reinterpret_cast<uint16_t*>(block.mask.pBuffer + block.mask.nStride) - 1);
        for (; block.nPointsDrawn < nPoints; ++block.nPointsDrawn) ++last;
        return hrDraw;
    }
};

class MaskedTask : public ::testing::Test {
protected:
    MaskedTask() {
        for (const MaskType type : {MASK_TYPE_BRUSH, MASK_TYPE_ELLIPSE}) m_data.makers[type] = &m_maker;
        m_input.nWidth = 8;
        m_input.nHeight = 4;
        m_source.rectInput = {0, 0, 8, 4};
    }

    // Draws the mask for a block and answers its last sample in the first row.
    int32_t Draw(MaskType type = MASK_TYPE_BRUSH) {
        m_data.m_mapMasks[m_source.nBlockIndex][{type, 1}].bDirty = true;
        MaskTaskData taskData;
        const MaskedSettingForTest setting{{type, 1}};
        EXPECT_EQ(S_OK, PrepareMasks(m_source, setting, m_input, &m_data, taskData));
        const BufferData& mask = taskData.masks.at(0);
        return *(reinterpret_cast<const uint16_t*>(mask.pBuffer + mask.nStride) - 1);
    }

    CountingMaker m_maker;
    MaskData m_data;
    PixelBuffer m_input;
    SourceInfo m_source;
};

TEST_F(MaskedTask, BrushKeepsWhatABlockHasDrawn) {
    EXPECT_EQ(3, Draw());
    m_maker.nPoints = 5;
    EXPECT_EQ(5, Draw());
    m_source.nBlockIndex = 1;  // was left out so far
    EXPECT_EQ(5, Draw());

    m_source.rectInput = {0, 4, 8, 8};
    m_maker.nPoints = 2;
    EXPECT_EQ(2, Draw());
    m_maker.bFull = true;
    EXPECT_EQ(4095 + 2, Draw());
    m_input.nHeight = 3;
    m_maker.nPoints = 1;
    EXPECT_EQ(4095 + 1, Draw());
}

TEST_F(MaskedTask, OtherMasksStartAnew) {
    m_maker.bFull = true;
    EXPECT_EQ(4095 + 3, Draw(MASK_TYPE_ELLIPSE));
    m_maker.bFull = false;
    EXPECT_EQ(0, Draw(MASK_TYPE_ELLIPSE));
    m_maker.hrDraw = S_FALSE;
    m_maker.nPoints = 9;
    EXPECT_EQ(0, Draw(MASK_TYPE_ELLIPSE));
}

TEST_F(MaskedTask, AFailedMaskIsDrawnFromTheStart) {
    const MaskedSettingForTest setting{{MASK_TYPE_BRUSH, 1}};
    MaskTaskData taskData;
    const BlockMask& block = m_data.m_mapMasks[0][{MASK_TYPE_BRUSH, 1}];
    m_maker.hrDraw = E_FAIL;
    EXPECT_EQ(E_FAIL, PrepareMasks(m_source, setting, m_input, &m_data, taskData));
    EXPECT_TRUE(block.bDirty);
    m_maker.hrDraw = S_OK;
    EXPECT_EQ(3, Draw());
}

TEST_F(MaskedTask, MissingMasksKeepTheirPlace) {
    const MaskedSettingForTest setting{{MASK_TYPE_RAW, 7}, {MASK_TYPE_BRUSH, 1}};
    m_data.m_mapMasks[0][{MASK_TYPE_BRUSH, 1}];
    MaskTaskData taskData;
    ASSERT_EQ(S_OK, PrepareMasks(m_source, setting, m_input, &m_data, taskData));
    ASSERT_EQ(2u, taskData.masks.size());
    EXPECT_EQ(nullptr, taskData.masks[0].pBuffer);
    EXPECT_NE(nullptr, taskData.masks[1].pBuffer);
    EXPECT_EQ(4095, taskData.masks[1].nChannelBoundary);
}

TEST_F(MaskedTask, WhatCannotBeDrawnFails) {
    const auto prepare = [&](int32_t type, int32_t id, MaskData* data) {
        m_data.m_mapMasks[0][{type, id}];
        MaskTaskData taskData;
        return PrepareMasks(m_source, MaskedSettingForTest{{type, id}}, m_input, data, taskData);
    };
    EXPECT_EQ(E_POINTER, prepare(MASK_TYPE_BRUSH, 1, nullptr));
    EXPECT_EQ(E_POINTER, prepare(MASK_TYPE_GRADIENT, 1, &m_data));  // nobody draws them
    EXPECT_EQ(E_INVALIDARG, prepare(MASK_TYPE_BRUSH, 2, &m_data));
    EXPECT_EQ(E_NOTIMPL, prepare(5, 1, &m_data));

    MaskTaskData taskData;
    EXPECT_EQ(S_OK, PrepareMasks(m_source, MaskedSettingForTest{}, m_input, nullptr, taskData));
    EXPECT_TRUE(taskData.masks.empty());
}

TEST_F(MaskedTask, SameMasks) {
    const MaskedSettingForTest brush{{MASK_TYPE_BRUSH, 1}}, other{{MASK_TYPE_BRUSH, 2}}, none{};
    EXPECT_TRUE(NameSameMasks(brush, brush));
    EXPECT_FALSE(NameSameMasks(brush, other));
    EXPECT_FALSE(NameSameMasks(brush, none));
    m_maker.nRevision = NewRevision();
    EXPECT_EQ(m_maker.nRevision, NewestMaskRevision(brush, m_data));
    EXPECT_EQ(0, NewestMaskRevision(none, m_data));
}

}  // namespace
}  // namespace pixora
