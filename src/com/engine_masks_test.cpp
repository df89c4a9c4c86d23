/*
 * Sends masks to a real engine and judges the outcome by HRESULTs and rendered pixels. The fixture
 * registers one picture with one buffer, both under identifier 0, and two masks through which
 * Render exposes the picture while showing a mask of the test's choice. Most tests render before
 * and after some disturbance and compare the pixels, so a mask that was half stored, lost or
 * doubled shows up. The disturbances are bad records, refused allocations, missing masks and
 * extreme numbers; one test watches the heap instead.
 */
#include <malloc.h>

#include <ctime>
#include <limits>

#include "com/engine_testing.h"
#include "runtime/kernel_testing.h"
#include "runtime/memory_testing.h"

namespace pixora::testing {
namespace {

constexpr int32_t kWidth = 400, kHeight = 300, kUnknown = 9;

// A picture with a brush mask and a gradient, both with identifier 1.
class EngineMasks : public ::testing::Test {
protected:
    // The picture has to come first, since RegisterImageRatio looks it up. Checks here are EXPECT
    // because a constructor cannot use the ASSERT macros, which return from the function.
    EngineMasks() {
        EXPECT_EQ(S_OK, m_engine->SetImage(0, &m_photo, 1.0f));
        EXPECT_EQ(S_OK, m_engine->RegisterImageRatio(0, 0, 1.0f, &m_photo));
        EXPECT_EQ(S_OK, Send(MASK_TYPE_BRUSH, BrushMaskInfo{1}, {{1, 100, 100, 20, 30, 60}}));
        EXPECT_EQ(S_OK, Send(MASK_TYPE_GRADIENT, GradientInfo{1, 200, 150, 100, 30}));
    }

    template <class Entry>
    HRESULT Send(int32_t eType, const std::vector<Entry>& entries,
                 const std::vector<BrushPointInfo>& points = {}) {
        BaseMaskInfo record(eType);
        // The record only borrows both vectors, which is enough because they live until Add has
        // returned.
        record.pMaskEntries = entries.data();
        record.nMaskEntryCount = static_cast<int32_t>(entries.size());
        record.pBrushPoints = points.data();
        record.nBrushPointCount = static_cast<int32_t>(points.size());
        return Add(&record);
    }
    // Wraps a single entry in a vector. A call that already passes a vector picks the overload
    // above, which is the more specialised template.
    template <class Entry>
    HRESULT Send(int32_t eType, const Entry& entry, const std::vector<BrushPointInfo>& points = {}) {
        return Send(eType, std::vector{entry}, points);
    }
    HRESULT Add(const BaseMaskInfo* pRecord, int32_t nImage = 0, int32_t nBuffer = 0) {
        return m_engine->Image_AddEffectInfo(nImage, nBuffer, pRecord);
    }
    HRESULT Clear(const BaseMaskClearInfo& record, int32_t nImage = 0, int32_t nBuffer = 0) {
        return m_engine->Image_ClearEffectInfo(nImage, nBuffer, &record);
    }

    // Exposes through both masks and shows one.
    HRESULT Render(HostPixels& output, MaskRef shown = {MASK_TYPE_BRUSH, 1}, MaskColor color = {65535}) {
        TrTaskInfo task = output.OutputTask();
        task.showMaskSetting = {shown, color};
        ToneMaskSetting& exposure = task.toneMaskSetting;
        for (const int32_t eType : {TASK_BRUSH, TASK_GRADIENT}) {
            // nCount is the slot being filled and moves on only in the last line of the pass.
            // Starting from 0, the brush fills slot 0 and the gradient slot 1, and nCount ends at
            // 2.
            exposure.entries[exposure.nCount].dExposure = 1;
            exposure.nMaskType[exposure.nCount] = eType;
            exposure.nMaskID[exposure.nCount++] = 1;
        }
        // The pushes differ in eTaskID alone, so the settings for all three tasks must be complete
        // before this loop.
        for (const TaskID id : {TASK_OUTPUT_BUFFER, TASK_SHOW_MASK, TASK_TONE_MASK}) {
            task.eTaskID = id;
            EXPECT_EQ(S_OK, m_engine->Image_PushTask(0, 0, &task));
        }
        return m_engine->Image_RunAllTask(0, 0, {});
    }
    std::vector<uint8_t> Picture() {
        HostPixels output(kWidth, kHeight);
        EXPECT_EQ(S_OK, Render(output));
        return output.pixels;
    }

    // The engine gets this buffer by pointer. Being declared first, it is destroyed after
    // m_engine.
    HostPixels m_photo{kWidth, kHeight, 90};
    const EnginePtr m_engine = MakeEngine();
};

TEST_F(EngineMasks, BadRecordsLeaveNothing) {
    const std::vector<uint8_t> before = Picture();
    const auto raw = [&](uint8_t* pPlane, int32_t nWidth, int32_t nHeight, int32_t nStride) {
        // The good entry stands before the bad one, so a call that stored entries while still
        // checking would leave mask 5 behind. The last line of the test asks for that mask and
        // expects E_INVALIDARG.
        const RawMaskInfo good{5, m_photo}, bad{6, {{pPlane}, {nWidth, nHeight, nStride}}};
        return Send(MASK_TYPE_RAW, std::vector{good, bad});
    };
    uint8_t* const pPlane = m_photo.pBuffer;
    const BaseMaskInfo gradients(MASK_TYPE_GRADIENT), unknown(7);
    BaseMaskInfo noEntries(MASK_TYPE_BRUSH), noPoints(MASK_TYPE_BRUSH);
    noEntries.nMaskEntryCount = noPoints.nBrushPointCount = 1;
    const BrushPointInfo point{1, 200, 200, 20, 30, 60};
    // With a valid point list, the missing entry array is the one thing wrong with this record.
    noEntries.pBrushPoints = &point;
    noEntries.nBrushPointCount = 1;
    const EffectInfo noList{TASK_BRUSH_LIST, {}, {nullptr, 1}}, onePoint{TASK_BRUSH, point},
        other{MASK_TYPE_BRUSH, point};
    BrushMaskClearInfo brush;
    const int32_t nMaskID = brush.nMaskID = 1;
    constexpr float kNoNumber = std::numeric_limits<float>::quiet_NaN();

    // The calls run here, top to bottom, as the array is initialised; the loop below only
    // compares. A failure prints the row index, so a mismatch in the third row reads 2.
    const std::pair<HRESULT, HRESULT> cases[] = {
        {E_POINTER, Add(nullptr)},
        {E_POINTER, Add(&noEntries)},
        {E_POINTER, Add(&noPoints)},
        {E_POINTER, raw(nullptr, kWidth, kHeight, kWidth)},
        {E_POINTER, m_engine->Image_AddEffectInfo(0, 0, static_cast<const EffectInfo*>(nullptr))},
        {E_POINTER, m_engine->Image_AddEffectInfo(0, 0, &noList)},
        {E_POINTER, m_engine->Image_ClearEffectInfo(0, 0, nullptr)},
        {E_POINTER, m_engine->Image_ClearEffectInfo(0, 0, MASK_TYPE_BRUSH, nullptr)},
        {E_POINTER, Clear(MaskClearInfo(MASK_TYPE_BRUSH))},
        {E_POINTER, Clear(BaseMaskClearInfo(MASK_TYPE_GRADIENT))},

        {E_INVALIDARG, Add(&gradients, kUnknown)},
        {E_INVALIDARG, m_engine->Image_AddEffectInfo(kUnknown, 0, &onePoint)},
        {E_INVALIDARG, Clear(brush, kUnknown)},
        {E_INVALIDARG, m_engine->Image_ClearEffectInfo(kUnknown, 0, MASK_TYPE_BRUSH, &nMaskID)},
        {E_INVALIDARG, m_engine->Image_ClearAllEffectInfo(kUnknown, 0)},
        {E_INVALIDARG, Add(&unknown)},
        {E_INVALIDARG,
         Send(MASK_TYPE_GRADIENT, std::vector<GradientInfo>{{1, 5, 5, 5, 5}, {2, 5, 5, kNoNumber}})},
        {E_INVALIDARG, raw(pPlane, kWidth - 1, kHeight, kWidth)},
        {E_INVALIDARG, raw(pPlane, kWidth, kHeight - 1, kWidth)},
        {E_INVALIDARG, raw(pPlane, 0, 0, kWidth - 1)},
        {E_INVALIDARG, Clear(MaskClearInfo(MASK_TYPE_SELECTION))},
        {E_INVALIDARG, Clear(MaskClearInfo(MASK_TYPE_RAW))},

        {E_INVALIDARG, Add(&gradients, 0, kUnknown)},
        {E_INVALIDARG, m_engine->Image_AddEffectInfo(0, kUnknown, &onePoint)},
        {E_INVALIDARG, m_engine->Image_ClearAllEffectInfo(0, kUnknown)},
        {E_POINTER, Clear(brush, 0, kUnknown)},
        {S_OK, m_engine->Image_ClearEffectInfo(0, kUnknown, MASK_TYPE_BRUSH, &nMaskID)},

        {S_OK, m_engine->Image_AddEffectInfo(0, 0, &other)},
        {S_OK, m_engine->Image_ClearEffectInfo(0, 0, MASK_TYPE_GRADIENT, &nMaskID)},
        {S_OK, Clear(MaskClearInfo(MASK_TYPE_GRADIENT))},
    };
    for (const auto& one : cases) EXPECT_EQ(one.first, one.second) << &one - cases;
    // Covers the rows that answer S_OK as well: they too must leave brush 1 and gradient 1 as they
    // were.
    EXPECT_TRUE(Picture() == before);
    HostPixels output(kWidth, kHeight);
    EXPECT_EQ(E_INVALIDARG, Render(output, {MASK_TYPE_RAW, 5}));
}

TEST_F(EngineMasks, AStrokeWithoutMemoryStandsNowhere) {
    const auto send = [&](int32_t nMaskID) {
        return Send(MASK_TYPE_BRUSH, BrushMaskInfo{nMaskID},
                    {{nMaskID, 100, 200, 20, 30, 20}, {nMaskID, 180, 200, 20, 30, 20}});
    };
    const auto shown = [&](int32_t nMaskID) {
        HostPixels output(kWidth, kHeight);
        EXPECT_EQ(S_OK, Render(output, {MASK_TYPE_BRUSH, nMaskID}));
        return output.pixels;
    };
    int32_t nMaskID = 10;
    send(nMaskID);
    const auto expected = shown(nMaskID);
    RefuseEachAllocation([&](Refusal& refusal) {
        // A fresh identifier for each attempt, 11, 12 and so on, keeps strokes of earlier attempts
        // out of the picture that is compared with mask 10.
        ++nMaskID;
        if (FAILED(refusal.During([&] { return send(nMaskID); }))) {
            // The same stroke is sent again after a failure. Had the failed call left points
            // behind, the mask would hold more than one stroke and could differ from the expected
            // picture.
            EXPECT_EQ(S_OK, send(nMaskID));
        }
        EXPECT_TRUE(shown(nMaskID) == expected);
    });
}

// A host may send the selection of each click under a new identifier.
TEST_F(EngineMasks, ClearedSelectionsTakeNoMemory) {
    const std::vector<MaskRun> runs(10000, {5, 5, 20});
    const size_t nBefore = mallinfo2().uordblks;  // 0 under the address sanitizer, as below
    // The rounds send 100 times 10000 runs, a million in all. If they stayed in memory at even one
    // byte each, the heap would grow by the full 1,000,000 bytes and the strict comparison would
    // fail.
    for (int32_t nMaskID = 0; nMaskID < 100; ++nMaskID) {
        const SelectionMaskInfo selection{.nMaskID = nMaskID, .nRunCount = 10000, .pRuns = runs.data()};
        EXPECT_EQ(S_OK, Send(MASK_TYPE_SELECTION, selection));
        EXPECT_EQ(S_OK, m_engine->Image_ClearAllEffectInfo(0, 0));
    }
    EXPECT_LT(mallinfo2().uordblks, nBefore + 1'000'000);
}

TEST_F(EngineMasks, ARenderWithoutItsMaskWritesNothing) {
    const std::vector<uint8_t> before = Picture();
    // Points for mask 2 arrive without a BrushMaskInfo entry. The call is accepted, yet showing
    // brush 2 below has to fail.
    ASSERT_EQ(S_OK, Send(MASK_TYPE_BRUSH, std::vector<BrushMaskInfo>{}, {{2, 100, 100, 20, 30, 60}}));
    ASSERT_EQ(S_OK, Send(MASK_TYPE_ELLIPSE, EllipseInfo{1, 100, 100, 50, 50}));
    MaskClearInfo ellipse(MASK_TYPE_ELLIPSE);
    ellipse.nMaskID = 1;
    ASSERT_EQ(S_OK, Clear(ellipse));

    HostPixels output(kWidth, kHeight);
    EXPECT_EQ(E_INVALIDARG, Render(output, {MASK_TYPE_GRADIENT, 2}));
    EXPECT_EQ(E_INVALIDARG, Render(output, {MASK_TYPE_BRUSH, 2}));
    EXPECT_EQ(E_INVALIDARG, Render(output, {MASK_TYPE_ELLIPSE, 1}));
    EXPECT_EQ(E_NOTIMPL, Render(output, {7, 1}));
    EXPECT_EQ(E_INVALIDARG, Render(output, {MASK_TYPE_BRUSH, 1}, {255, 0, 0, 255, SRGB64_SPACE}));
    // The five failed renders share this output, so a single pixel written by one of them would
    // show against a fresh buffer.
    EXPECT_TRUE(output.pixels == HostPixels(kWidth, kHeight).pixels);
    EXPECT_TRUE(Picture() == before);
}

TEST_F(EngineMasks, ExtremeValuesRenderAtOnce) {
    int32_t nMaskID = 1;
    const auto expectRendered = [&](MaskType eType, auto entry, std::vector<BrushPointInfo> points = {}) {
        // The first identifier is 2, which leaves brush 1 and gradient 1 intact for the exposure
        // in Render. Each nValue makes 12 cases, so INT32_MIN has 2 to 13, and a failure that
        // prints 14 is nX with the value 0.
        entry.nMaskID = ++nMaskID;
        for (BrushPointInfo& point : points) point.nMaskID = nMaskID;
        HostPixels output(kWidth, kHeight);
        // std::clock counts processor time of the whole process, not elapsed time, so work on
        // several threads adds up against the limit.
        const std::clock_t start = std::clock();
        EXPECT_EQ(S_OK, Send(eType, entry, points)) << nMaskID;
        EXPECT_EQ(S_OK, Render(output, {eType, nMaskID})) << nMaskID;
        EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC * (kSanitized ? 10 : 1)) << nMaskID;
    };
    for (const int32_t nValue : {INT32_MIN, 0, 101, INT32_MAX}) {
        using Point = BrushPointInfo;
        for (const auto field :
             {&Point::nX, &Point::nY, &Point::nInnerRadius, &Point::nOuterRadius, &Point::nFlow}) {
            const Point usual{0, 50, 100, 20, 30, 60}, next{0, 150, 120, 20, 30, 60, 1};
            Point extreme = usual;
            extreme.*field = nValue;
            // The usual point lies between two extreme ones, so the value is met both at the start
            // and at the end of the list.
            expectRendered(MASK_TYPE_BRUSH, BrushMaskInfo{}, {extreme, next, extreme});
        }
        for (const auto field : {&EllipseInfo::nCenterX, &EllipseInfo::nCenterY, &EllipseInfo::nRadiusX,
                                 &EllipseInfo::nRadiusY}) {
            EllipseInfo ellipse{0, 200, 150, 120, 60, 50, -1e6};
            ellipse.*field = nValue;
            expectRendered(MASK_TYPE_ELLIPSE, ellipse);
        }
        expectRendered(MASK_TYPE_GRADIENT, GradientInfo{0, nValue, 150, 100, -1e6f});
        // The cast is needed because braces refuse a narrowing from a variable int32_t to float.
        // INT32_MAX becomes 2147483648 here, the nearest float.
        expectRendered(MASK_TYPE_GRADIENT, GradientInfo{0, 200, nValue, static_cast<float>(nValue), 30});
        expectRendered(MASK_TYPE_RAW, RawMaskInfo{.mask = m_photo, .nFeather = nValue});
    }
}

}  // namespace
}  // namespace pixora::testing
