// The blur and HDR objects at their own door. What they make of pictures is tried in whole renders, in
// host/examples/blur_test.cpp.
#include "pixora/companions/blur.h"

#include <gtest/gtest.h>

#include <vector>

#include "pixora/companions/hdr.h"
#include "roles_testing.h"
#include "runtime/memory_testing.h"

namespace pixora::testing {
namespace {

// A block of 40 x 9 pixels in a picture that is large enough for cells.
class BlurObjects : public ::testing::Test {
protected:
    // The cast keeps the low 16 bits, so the values wrap: sample 1 is 977, and sample 9 is 79137 -
    // 65536 = 13601. Each call gives the same samples, so a fresh Pattern() can both restore
    // m_samples and show whether it was touched.
    static std::vector<uint16_t> Pattern() {
        std::vector<uint16_t> samples(40 * 9 * 4);
        for (size_t i = 0; i < samples.size(); ++i) samples[i] = static_cast<uint16_t>(i * i * 977);
        return samples;
    }

    // Must stay ahead of the records below, whose initialisers take its data pointer. Tests may
    // overwrite the samples but must not resize the vector, or the records would point at freed
    // memory.
    std::vector<uint16_t> m_samples = Pattern();
    // Has no pixels: the Generate calls succeed with a size alone.
    const BlurImageDesc m_picture{1000, 100};
    // Bokeh records give the block's size first and the picture's size last. The path record below
    // has them the other way round. In both the block stands at (7, 3), and 320 is 40 pixels of 8
    // bytes.
    const BlurImageDesc m_bokeh{40, 9, 320, m_samples.data(), 7, 3, 1000, 100};
    const BlurImageDesc m_path{1000, 100, 320, m_samples.data(), 7, 3, 40, 9};
    const HdrImage m_block{40, 9, 320, 0, m_samples.data(), 1000, 100};
    const std::shared_ptr<IBlur> m_pBlur = MakeRole<IBlur>(companions::MakeBlur, IID_IBlur);
    const std::shared_ptr<IHdr> m_pHdr = MakeRole<IHdr>(companions::MakeHdr, IID_IHdr);
};

TEST_F(BlurObjects, RefuseBadRecordsAndCallsOutOfOrder) {
    const auto bokeh = [&](const BlurImageDesc* p) {
        return m_pBlur->GetBokehImage(p, BOKEH_PLAIN, BOKEH_DISC, 50);
    };
    const auto zoom = [&](const BlurImageDesc* p) { return m_pBlur->GetZoomBlurImage(p, 50, 0); };
    const auto expectRefusals = [](const BlurImageDesc& good, auto get) {
        using D = BlurImageDesc;
        // Each value breaks one rule: 318 is less than a row of 320 bytes, 321 is no whole number
        // of samples, and y = 92 puts the end of 9 rows at 101, one past the height of 100.
        // INT32_MAX would overflow a 32-bit sum of x and width.
        for (const auto& [field, nValue] : {std::pair{&D::stride, 318},
                                            {&D::stride, 321},
                                            {&D::x, -1},
                                            {&D::x, INT32_MAX},
                                            {&D::y, 92},
                                            {&D::regionHeight, 0}}) {
            // A fresh copy each time, so that a refusal can come from this one field alone.
            D bad = good;
            bad.*field = nValue;
            EXPECT_EQ(get(&bad), E_INVALIDARG) << nValue;
        }
        D empty = good;
        empty.data = nullptr;
        EXPECT_EQ(get(&empty), E_POINTER);
        EXPECT_EQ(get(nullptr), E_POINTER);
    };
    EXPECT_EQ(bokeh(&m_bokeh), E_FAIL);
    ASSERT_EQ(m_pBlur->GenerateBokeh(&m_picture), S_OK);
    expectRefusals(m_bokeh, bokeh);
    // The object is prepared for bokeh by now, but that does not serve the zoom blur.
    EXPECT_EQ(zoom(&m_path), E_FAIL);
    ASSERT_EQ(m_pBlur->GenerateZoomBlur(&m_picture, 0, 0), S_OK);
    expectRefusals(m_path, zoom);
    EXPECT_EQ(m_pBlur->GenerateZoomBlur(nullptr, 0, 0), E_POINTER);
    // A refused Generate also drops the earlier preparation, so the zoom blur that was ready
    // before is out of order again.
    EXPECT_EQ(zoom(&m_path), E_FAIL);

    ASSERT_EQ(m_pBlur->GenerateBokeh(&m_picture), S_OK);
    EXPECT_EQ(m_pBlur->GetBokehSteps(&m_bokeh, m_samples.data(), nullptr, BOKEH_PLAIN, BOKEH_DISC, 50),
              E_POINTER);

    const CircleFocus circle;
    // A mask row of 40 pixels at 2 bytes each needs 80 bytes, so 78 is too few.
    const FocusMaskTarget narrow{40, 9, 78, 0, m_samples.data()};
    EXPECT_EQ(m_pBlur->DrawCircleFocusMask(&narrow, 40, 9, &circle), E_INVALIDARG);
    EXPECT_EQ(m_pBlur->DrawCircleFocusMask(nullptr, 40, 9, &circle), E_POINTER);
    // Both the stride and the focus are bad here, and the null pointer decides the answer.
    EXPECT_EQ(m_pBlur->DrawLinearFocusMask(&narrow, 40, 9, nullptr), E_POINTER);

    EXPECT_EQ(m_pHdr->Process(&m_block), E_FAIL);
    EXPECT_EQ(m_pHdr->SetSnapshot(nullptr), E_POINTER);
    EXPECT_EQ(m_pHdr->GetOverlap(nullptr, 1, 1), E_POINTER);
    // None of the refused calls may have written a sample.
    EXPECT_EQ(m_samples, Pattern());
}

TEST_F(BlurObjects, HdrOverlapsByTheRadiiInUse) {
    m_pHdr->SetRadius(999);
    m_pHdr->SetDetailRadius(10);
    // With strength 0 and gain 1 no radius counts. Gain 2 brings in the detail radius: 10 gives
    // 60. Strength brings in the other one, where 300 is far below what 999 would give at that
    // rate, so the radius is limited. With both in use the larger counts, not the sum. A side of 5
    // pixels holds the overlap down to 2.
    for (const auto& [nStrength, fGain, nSide, nExpected] :
         {std::tuple{0, 1.0f, 6000, 0u}, {0, 2.0f, 6000, 60u}, {1, 2.0f, 6000, 300u}, {1, 1.0f, 5, 2u}}) {
        // Begins at a value that no row expects, so an overlap of 0 has to be written to pass.
        uint32_t nOverlap = 7;
        m_pHdr->SetStrength(nStrength);
        m_pHdr->SetDetailGain(fGain);
        EXPECT_EQ(m_pHdr->GetOverlap(&nOverlap, 3, nSide), S_OK);
        EXPECT_EQ(nOverlap, nExpected);
    }
}

TEST_F(BlurObjects, AnswerEachRefusedAllocation) {
    m_pHdr->SetStrength(50);
    m_pHdr->SetDetailGain(2);
    m_pHdr->SetSnapshot(&m_block);
    std::vector<uint16_t> half = m_samples, quarter = m_samples;
    const std::function<HRESULT()> kCalls[] = {
        [&] { return m_pHdr->Process(&m_block); },
        [&] {
            // The comma drops the result of the preparation, so what the lambda answers is the
            // result of the second call.
            return m_pBlur->GenerateBokeh(&m_picture),
                   m_pBlur->GetBokehSteps(&m_bokeh, half.data(), quarter.data(), BOKEH_LIGHTS, BOKEH_DISC,
                                          100);
        },
        [&] {
            return m_pBlur->GenerateMotionBlur(&m_picture, 20, 30, 1000, 100),
                   m_pBlur->GetMotionBlurImage(&m_path);
        }};
    for (const auto& call : kCalls) {
        // The calls work in place, so the samples are put back before each run. Copying into the
        // vector keeps its storage, which the records point to.
        std::ranges::copy(Pattern(), m_samples.begin());
        ASSERT_EQ(call(), S_OK);
        const std::vector<uint16_t> expected = m_samples;
        RefuseEachAllocation([&](Refusal& refusal) {
            std::ranges::copy(Pattern(), m_samples.begin());
            const bool bDone = SUCCEEDED(refusal.During(call));
            // Holds in both directions: success must come with exactly the picture of the
            // undisturbed run, and a failure must not leave that finished picture behind. The half
            // and quarter buffers are not compared.
            EXPECT_EQ(bDone, m_samples == expected);
        });
    }
}

}  // namespace
}  // namespace pixora::testing
