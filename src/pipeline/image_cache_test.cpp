/*
 * Checks that blocks of pixels put away by a caching task can be read back, either one pixel at a
 * time by picture coordinates or as a whole block by index. The fixture paints a block whose
 * samples tell their column, row and block, and runs the caching task on it. The tests then ask
 * the cache directly, so a wrong offset or a wrong block shows in the colour itself.
 */
#include "pipeline/image_cache.h"

#include <gtest/gtest.h>

#include "pipeline/cache_buffer_task.h"

namespace pixora {
namespace {

using Colour = std::array<uint16_t, 3>;

// Two blocks of an 8 x 8 picture, kept with one more row than they have. A pixel says where it stands.
class ImageCacheTest : public ::testing::Test {
protected:
    // The shown rectangles overlap: block 0 is kept with rows 0 to 4 and block 1 with rows 3 to 7.
    // Rows 3 and 4 are thus held twice, and only the third sample tells which copy answered.
    static constexpr MVRECT kBlocks[] = {{0, 0, 8, 4}, {0, 4, 8, 8}};
    static constexpr MVRECT kShown[] = {{0, 0, 8, 5}, {0, 3, 8, 8}};

    // Leaves the painted block in m_picture, where a test can compare it with what the cache gives
    // back.
    HRESULT Keep(int32_t index, ImageCacheType type) {
        const MVRECT& rect = kShown[index];
        EXPECT_EQ(S_OK, CreatePixelBuffer(rect.Width(), rect.Height(), 50, 16, 65535, m_picture));
        for (int32_t y = 0; y < rect.Height(); ++y) {
            for (int32_t x = 0; x < rect.Width(); ++x) {
                uint16_t* pixel = m_picture.At(x, y);
                pixel[0] = static_cast<uint16_t>(x);
                // Rows are counted in the picture, not in the block: row 1 of block 1 gets 1 + 3 =
                // 4.
                pixel[1] = static_cast<uint16_t>(y + rect.top);
                pixel[2] = static_cast<uint16_t>(index);
            }
        }
        SourceInfo sourceInfo;
        sourceInfo.rectOutput = rect;
        sourceInfo.rectBlock = kBlocks[index];
        sourceInfo.nBlockIndex = index;
        CCacheBufferSetting setting(type);
        std::unique_ptr<BaseTaskData> data;
        const CBaseTaskProcessor* task = m_factory.GetTaskProcesor(setting);
        EXPECT_EQ(S_OK, task->SetupTaskData(sourceInfo, m_picture, setting, {}, data));
        return task->DoTask(sourceInfo, setting, *data, m_picture, m_picture);
    }

    // Members are built from top to bottom and the later ones take the earlier ones, so this order
    // has to stay.
    const TaskTable m_table{{kCacheTasks}};
    CEffectHandler m_engines;
    Kept m_kept;
    ImageServices m_services{m_kept};
    CTaskProcessorFactory m_factory{m_table, m_engines, m_services};
    CImageCacheManager& m_cache = m_services.buffer.Get<CImageCacheManager>();
    OwnedPixelBuffer m_picture;
};

TEST_F(ImageCacheTest, PixelsComeFromTheBlockThatHoldsThem) {
    Colour colour{7, 7, 7};
    EXPECT_EQ(E_FAIL, m_cache.GetCachePixel(colour, 0, 0, TAT_MAP_CACHE));
    EXPECT_EQ(S_OK, m_cache.InitCache(2, TAT_MAP_CACHE));
    EXPECT_EQ(S_OK, Keep(0, TAT_MAP_CACHE));
    // Block 0 has row 4 only as its extra row. The row belongs to block 1, which is not kept yet,
    // so the call fails and leaves the colour alone.
    EXPECT_EQ(E_FAIL, m_cache.GetCachePixel(colour, 5, 4, TAT_MAP_CACHE));
    EXPECT_EQ((Colour{7, 7, 7}), colour);
    EXPECT_EQ(S_OK, Keep(1, TAT_MAP_CACHE));

    EXPECT_EQ(S_OK, m_cache.GetCachePixel(colour, 5, 3, TAT_MAP_CACHE));
    // The colour comes in the reverse order of the samples: block, row, column.
    EXPECT_EQ((Colour{0, 3, 5}), colour);
    EXPECT_EQ(S_OK, m_cache.GetCachePixel(colour, 5, 4, TAT_MAP_CACHE));
    EXPECT_EQ((Colour{1, 4, 5}), colour);
    for (const auto& [x, y] : {std::pair{-1, 0}, {0, -1}, {8, 0}, {0, 8}}) {
        EXPECT_EQ(E_FAIL, m_cache.GetCachePixel(colour, x, y, TAT_MAP_CACHE));
    }
    EXPECT_EQ(E_FAIL, m_cache.GetCachePixel(colour, 5, 4, TONE_CURVE_MAP_CACHE));

    // A render that does not get that far
    EXPECT_EQ(S_OK, m_cache.InitCache(1, TAT_MAP_CACHE));
    // The new InitCache has dropped block 0, which held this pixel before.
    EXPECT_EQ(E_FAIL, m_cache.GetCachePixel(colour, 5, 3, TAT_MAP_CACHE));
}

TEST_F(ImageCacheTest, BlocksComeBack) {
    EXPECT_EQ(S_OK, Keep(1, SNAPSHOT_CACHE));
    OwnedPixelBuffer block;
    ASSERT_EQ(S_OK, CreatePixelBuffer(8, 5, 32, 0, 0, block));
    EXPECT_EQ(S_OK, m_cache.GetCacheBlock(block, 1, SNAPSHOT_CACHE));
    EXPECT_EQ(65535, block.nChannelBoundary);
    for (int32_t y = 0; y < 5; ++y) {
        // A row is 8 pixels of 4 samples, and the two buffers have strides of 50 and 32, so only
        // whole rows can be compared.
        EXPECT_TRUE(std::equal(block.Row(y), block.Row(y) + 32, m_picture.Row(y)));
    }
    EXPECT_EQ(E_INVALIDARG, m_cache.GetCacheBlock(block, 0, SNAPSHOT_CACHE));
    EXPECT_EQ(E_INVALIDARG, m_cache.GetCacheBlock(block, kMaxBlocks, SNAPSHOT_CACHE));
    // The first rectangle has four rows while the picture has five.
    EXPECT_EQ(E_INVALIDARG, m_cache.CacheBlock(m_picture, kBlocks[1], kBlocks[1], 1, SNAPSHOT_CACHE));
    EXPECT_EQ(E_INVALIDARG, m_cache.CacheBlock(m_picture, kShown[1], kBlocks[1], kMaxBlocks, SNAPSHOT_CACHE));
    EXPECT_EQ(E_POINTER, m_cache.CacheBlock(m_picture, kShown[1], kBlocks[1], 1, NO_CACHE));
    EXPECT_EQ(E_INVALIDARG, m_cache.InitCache(kMaxBlocks + 1, SNAPSHOT_CACHE));
}

}  // namespace
}  // namespace pixora
