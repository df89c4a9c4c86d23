/*
 * Turns trials into GoogleTest tests and gives them engines to work on and ways to compare
 * results. Trials are entered in a list during static initialisation; main then combines each with
 * every variant and example, and runs them. A trial works through a Desk, which holds an engine,
 * one photo and an editor for each buffer size. Choose sets how the next renders work, and Render
 * allocates the output, starts the editor and runs it. CutOut and Same then judge the pixels, down
 * to the bytes beside them.
 */
#include "example_testing.h"

#include <algorithm>
#include <cstdlib>

#include "com/engine_object.h"
#include "opencl/opencl_testing.h"
#include "platform/threads.h"

namespace pixora::host {
namespace {

// The photo is added under this number, and Image finds it again by the same one.
constexpr int32_t kImageID = 1;

class ExampleTest : public ::testing::Test {
public:
    explicit ExampleTest(std::function<void()> body) : m_body(std::move(body)) {}
    void TestBody() override { m_body(); }

private:
    const std::function<void()> m_body;
    // Both members are built before the body runs and destroyed after it, so they span exactly one
    // test.
    const testing::SwitchesRestored m_restored;
    const testing::OclSession m_devices;
};

std::vector<std::pair<const char*, Trial>>& Trials() {
    // Local to the function, so that it exists at the first call. Other files add to it while they
    // are initialised, and the order among files is not fixed.
    static std::vector<std::pair<const char*, Trial>> trials;
    return trials;
}

Reference<IPixora2> PreparedEngine(const Variant& variant) {
    Reference<IPixora2> engine = CreateEngine(&DllGetClassObject);
    // Runs before the photo is added, because Desk initialises its engine first.
    variant.prepare(*engine);
    return engine;
}

uint32_t AllProcessors() {
    uint32_t mask = 0;
    for (int32_t i = 0; i < 32; ++i) {
        // Tries each processor alone and joins the valid ones: with processors 0 to 3 the mask is
        // 15. The unsigned one keeps the shift by 31 defined.
        if (const uint32_t one = uint32_t{1} << i; platform::IsValidAffinityMask(one)) mask |= one;
    }
    return mask;
}

}  // namespace

const std::vector<Variant>& Variants() {
    // The plain variant must stay first, as trials take the front for it. The list is static
    // because tests keep references to its elements and compare their addresses.
    static const std::vector<Variant> variants{
        {"", [](IPixora2&) {}},
        {"OpenCL", [](IPixora2& engine) { UseDevice(engine, 0); }, true},
    };
    return variants;
}

bool ForEachExample(const char* suite, Trial trial) {
    Trials().emplace_back(suite, trial);
    return true;
}

std::ostream& operator<<(std::ostream& text, const Way& way) {
    return text << way.workers << " workers, " << way.blocks << " blocks"
                << (way.sideBySide ? " side by side" : "") << (way.tied ? ", tied" : "")
                << (way.imageCache ? ", image cache" : "") << (way.dataCache ? ", data cache" : "")
                << (way.fastMask ? ", fast mask" : "") << (way.regenerate ? ", data made anew" : "")
                << (way.sharedMemory ? ", shared memory" : "") << ", instruction set "
                << static_cast<int>(way.instructions);
}

Pictures::Pictures(const Sample& sample, int32_t longerSide) {
    const Picture& full = bySize[kFull] = LoadSample(sample, longerSide);
    // Rounds up, so a side of 203 becomes 102 and a side of 1 does not vanish.
    bySize[kHalf] = Resized(full, (full.width + 1) / 2, (full.height + 1) / 2);
}

// Engine, photo and editors are built in this order, each from the one before, and destroyed in
// reverse, so the engine goes last.
Desk::Desk(const Source& full, const Source& half, const Variant& variant)
    : m_engine(PreparedEngine(variant)),
      m_photo(*m_engine, kImageID, full),
      m_editors{{m_photo, kFull, full}, {m_photo, kHalf, half}} {}

CImage& Desk::Image(Size size) {
    return *static_cast<CPixora&>(*m_engine).FindImage(kImageID)->GetImage(size);
}

void Desk::Choose(const Way& way) {
    testing::UseInstructionSet(way.instructions);
    // Inverted: blocks run side by side when the kernels are not threaded themselves.
    SetProperty(Engine(), PROPERTY_THREADED_KERNELS, !way.sideBySide);
    SetProperty(Engine(), PROPERTY_THREAD_AFFINITY, way.tied ? AllProcessors() : 0);
    SetProperty(Engine(), PROPERTY_CACHE_IMAGE, way.imageCache);
    SetProperty(Engine(), PROPERTY_CACHE_DATA, way.dataCache);
    SetProperty(Engine(), PROPERTY_FAST_MASK, way.fastMask);
    SetProperty(Engine(), PROPERTY_REGENERATE_DATA, way.regenerate);
    SetProperty(Engine(), PROPERTY_OPENCL_LEVEL, way.sharedMemory ? 3 : 0);
    testing::UseWorkers(way.workers);  // the calls above have bound this thread to the engine's pool
    for (const Size size : {kFull, kHalf}) {
        const BufferData& pixels = m_editors[size].Pixels();
        // The added one makes up for the division rounding down. For 20300 pixels in 3 blocks it
        // gives 6767, and three of those cover the buffer, where 6766 would leave a small fourth.
        Image(size).SetPixelsPerBlock(pixels.nWidth * pixels.nHeight / way.blocks + 1);
    }
}

TaskList Desk::Tasks(Size size) {
    // Its length doubles as the next index to ask for. The first answer other than S_OK ends the
    // list.
    TaskList tasks;
    std::shared_ptr<CBaseTaskInfo> task;
    while (Image(size).GetTask(static_cast<uint32_t>(tasks.size()), task) == S_OK) tasks.push_back(task);
    return tasks;
}

HostPicture Desk::Output(Size size, const MVRECT& part, bool bRowsApart) {
    const ROI frame = m_editors[size].Frame();
    // An empty part stands for the whole frame here, in Run and in CutOut.
    const MVRECT rect = part.IsEmpty() ? MVRECT{0, 0, frame.width, frame.height} : part;
    return {rect.Width(), rect.Height(), PF_BGRA64, ROMMRGB_SPACE, bRowsApart};
}

HRESULT Desk::Run(Size size, const HostPicture& output, const MVRECT& part) {
    Editor& editor = m_editors[size];
    OutputBufferSetting record;
    output.Output().WriteRecord(record);
    if (part.IsEmpty()) return editor.Run(record);
    const ROI frame = editor.Frame();
    // A part counts from the corner of the frame, the engine's rectangle from that of the buffer.
    // With a frame at 10, 20 the part from 5, 0 to 15, 8 becomes 10 x 8 pixels at 15, 20.
    return editor.Run(record,
                      {frame.x + part.left, frame.y + part.top, part.Width(), part.Height(), frame.angle});
}

HostPicture Desk::Render(Size size, const MVRECT& part, bool bRowsApart) {
    HostPicture output = Output(size, part, bRowsApart);
    m_editors[size].Start();
    const HRESULT hr = Run(size, output, part);
    // Not fatal, so the picture is returned even after a failed render and the caller's comparison
    // still runs.
    EXPECT_EQ(S_OK, hr) << "the render answers 0x" << std::hex << hr;
    return output;
}

MVRECT Desk::RandomPart(Size size, std::minstd_rand& random) {
    const ROI frame = m_editors[size].Frame();
    const auto below = [&](int32_t end) { return static_cast<int32_t>(random() % end); };
    const auto span = [&](int32_t side) {
        // One time in four the length is at most 2; otherwise anything up to the whole side.
        const int32_t length = 1 + below(below(4) == 0 ? std::min(side, 2) : side);
        // Near border, far border, and twice a random place. For a side of 100 and a length of 30
        // these are 0, 70 and two values from 0 to 70, so at least half of the parts touch a
        // border.
        const int32_t starts[] = {0, side - length, below(side - length + 1), below(side - length + 1)};
        const int32_t start = frame.angle == 0 ? starts[below(4)] : 0;
        return std::pair(start, start + length);
    };
    const auto [left, right] = span(frame.width);
    const auto [top, bottom] = span(frame.height);
    return {left, top, right, bottom};
}

HostPicture CutOut(const HostPicture& whole, const MVRECT& part) {
    const MVRECT rect = part.IsEmpty() ? whole.Rows().Rect() : part;
    HostPicture cut(rect.Width(), rect.Height(), PF_BGRA64, ROMMRGB_SPACE);
    cut.Paste(whole, rect);
    return cut;
}

::testing::AssertionResult Same(const HostPicture& a, const HostPicture& b, int32_t bound,
                                int32_t straysIn10000) {
    const HostRows rowsA = a.Rows(), rowsB = b.Rows();
    if (rowsA.Rect() != rowsB.Rect())
        return ::testing::AssertionFailure() << Text(rowsA.Rect()) << " against " << Text(rowsB.Rect());
    // A cut-out has the same pixels but untouched surroundings, so a picture that differs from its
    // own cut-out was written outside its rows.
    if (!(a == CutOut(a, {})) || !(b == CutOut(b, {})))
        return ::testing::AssertionFailure() << "bytes beside the pixels were written";

    int32_t count = 0, largest = 0;
    // Starts inside out, so the first difference sets all four sides.
    MVRECT box{rowsA.nWidth, rowsA.nHeight, 0, 0};
    for (int32_t y = 0; y < rowsA.nHeight; ++y) {
        const auto* const rowA = reinterpret_cast<const uint16_t*>(rowsA.Row(y));
        const auto* const rowB = reinterpret_cast<const uint16_t*>(rowsB.Row(y));
        for (int32_t i = 0; i < rowsA.nWidth * 4; ++i) {
            const int32_t difference = std::abs(rowA[i] - rowB[i]);
            if (difference <= bound) continue;
            ++count;
            largest = std::max(largest, difference);
            // Four samples make a pixel: i = 9 lies in pixel 2, so the box reaches from 2 to 3.
            // Rows come in order, so the bottom is simply the latest.
            box = {std::min(box.left, i / 4), std::min(box.top, y), std::max(box.right, i / 4 + 1), y + 1};
        }
    }
    // Strays are counted against the three colour samples of a pixel. At 200 x 100 pixels and 5 in
    // 10000, 30 may exceed the bound. The 64-bit factor comes first to keep the product from
    // overflowing.
    if (count <= int64_t{3} * rowsA.nWidth * rowsA.nHeight * straysIn10000 / 10000)
        return ::testing::AssertionSuccess();
    return ::testing::AssertionFailure()
           << count << " samples differ, by up to " << largest << " levels, within " << Text(box);
}

int32_t FromEnvironment(const char* name, int32_t otherwise) {
    const char* const text = std::getenv(name);
    // Text that is not a number reads as 0, not as the fallback.
    return text ? std::atoi(text) : otherwise;
}

std::string Text(const MVRECT& rect) {
    return (::testing::Message() << rect.Width() << " x " << rect.Height() << " at " << rect.left << ", "
                                 << rect.top)
        .GetString();
}

}  // namespace pixora::host

// Only here are the rows of all files known.
int main(int argc, char** argv) {
    using namespace pixora::host;
    testing::InitGoogleTest(&argc, argv);
    for (const auto& [suite, trial] : Trials()) {
        for (const Variant& variant : Variants()) {
            for (const Example& example : AllExamples()) {
                // References, as bind would otherwise copy, and the trials tell the plain variant
                // by its address.
                const std::function<void()> body = std::bind(trial, std::cref(example), std::cref(variant));
                // The suite's name ends in the variant's, as in ExampleOpenCL. The factory holds
                // its own copy of the body, since it is called only once the tests run.
                testing::RegisterTest((std::string(suite) + variant.name).c_str(), example.name.c_str(),
                                      nullptr, nullptr, __FILE__, __LINE__,
                                      [body] { return new ExampleTest(body); });
            }
        }
    }
    return RUN_ALL_TESTS();
}
