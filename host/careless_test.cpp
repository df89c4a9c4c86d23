// A host that gets everything wrong: it makes the calls of the examples, and all others, with spoiled
// arguments, out of order, on odd pictures and into odd outputs. The engine may refuse all of it. It may not
// crash, take more than ten seconds, write beside the result, or answer S_OK for a result that it has not
// written.
//
// Each session follows from its seed alone. PIXORA_CARELESS_SEED is the first one, and
// PIXORA_CARELESS_SECONDS lets the test go on for so long, then with OpenCL too; with 0 it runs one session
// and tells every call.
#include <chrono>
#include <list>
#include <optional>

#include "careless_engine_testing.h"
#include "careless_errands_testing.h"
#include "careless_pixels_testing.h"
#include "example_testing.h"
#include "opencl/opencl_testing.h"

namespace pixora::host {
namespace {

// Plays random sessions against the engine and judges it by the bytes that it leaves behind. A
// Session draws its choices from one Spoiler, so the order of the draws is part of what a seed
// replays. Run() replaces the pictures, then mixes tools, errands and renders, with Interrupt()
// calling out of turn. RenderOnce() copies the bytes of an output before the render, and Compare()
// looks for differences afterwards. Sources are compared with their copies when the session ends.
constexpr int32_t kImage = 1;

// What a render has done to its output.
struct Traces {
    int32_t unwritten = 0;  // pixels that it had to write
    int32_t strays = 0;     // bytes that it had to leave
};

// Both rectangles count from 0, 0, and `must` has to lie within the layout, since nothing clamps
// it here. A pixel is unwritten if all its bytes are as before. Strays are sought up to the
// stride: with 4 bytes per pixel, a right edge of 10 and a stride of 48, bytes 40 to 47 have to
// stay, and below the bottom edge the whole row.
Traces Compare(const Pixels& output, const std::vector<uint8_t>& before, const MVRECT& must,
               const MVRECT& may) {
    const BufferLayout& layout = output.layout;
    const int32_t bytes = BytesPerPixel(layout.ePixelFormat);
    Traces traces;
    for (int32_t y = 0; y < layout.nHeight; ++y) {
        const uint8_t* const now = output.rows[y];
        const uint8_t* const then = &before[static_cast<size_t>(layout.nStride) * y];
        for (int32_t x = 0; y < must.bottom && x < must.right; ++x)
            traces.unwritten += std::equal(now + x * bytes, now + (x + 1) * bytes, then + x * bytes);
        for (int32_t i = y < may.bottom ? may.right * bytes : 0; i < layout.nStride; ++i)
            traces.strays += now[i] != then[i];
    }
    return traces;
}

struct Tally {
    int64_t sessions = 0, tools = 0, renders = 0, pictures = 0;
};

#define CALL(method, ...) m_careless.Call(#method, &IPixora2::method __VA_OPT__(, ) __VA_ARGS__)

// The short life of one engine with one photo.
class Session {
public:
    // Members are built in the order of their declaration: the dice first, then the example, whose
    // sample OddPictures() reads, then the pictures that photo and editors point into. The die for
    // OpenCL is thrown before `mayUseOpenCL` is looked at, so a run without OpenCL does not shift
    // the draws that follow.
    Session(uint32_t seed, bool tells, bool mayUseOpenCL, Tally& tally)
        : m_dice(seed, tells),
          m_tally(tally),
          m_openCL(m_dice.OneIn(10) && mayUseOpenCL),
          m_example(AnyExample()),
          m_shown(OddPictures()),
          m_engine(CreateEngine(&DllGetClassObject)),
          m_careless(*m_engine, m_dice,
                     testing::kSanitized || m_openCL ? 60 : 10),  // a device compiles first
          m_photo(m_careless, kImage, m_shown[kFull]),
          m_editors{{m_photo, kFull, m_shown[kFull]}, {m_photo, kHalf, m_shown[kHalf]}} {}

    void Run() {
        if (m_openCL) UseDevice(*m_engine, 0);
        for (int32_t i = m_dice.Below(6); i > 0; --i) FlipProperty();
        m_careless.habits.ignoresFailures = true;
        SetPictures();
        // A record has many fields, and a small picture leaves time to reach them all.
        const bool insists = m_shown[kFull].pixels.size() < 8000 && m_dice.OneIn(4);
        // With four bytes per pixel, a picture of 40 x 40 takes 6400 bytes and may insist; one of
        // 50 x 50 takes 10000 and may not. The first failed expectation ends the rounds.
        for (int32_t i = insists ? 40 : 1 + m_dice.Below(5); i > 0 && !::testing::Test::HasFailure(); --i) {
            // Otherwise the edits of 40 rounds would pile up. One round in four still adds to what
            // is there.
            if (insists && !m_dice.OneIn(4)) m_editors[m_size].Clear();
            if (m_dice.OneIn(4)) m_size = m_size == kFull ? kHalf : kFull;
            UseTool(insists || m_dice.OneIn(2) ? m_example : AnyExample());
            if (m_dice.OneIn(3)) RunErrand();
            const int64_t pictures = m_tally.pictures;
            do Render();
            while (m_dice.OneIn(3));
            // An edit that fails every render would shield those behind it.
            if (m_tally.pictures == pictures && !m_dice.OneIn(4)) CALL(Image_ClearTask, kImage, m_size);
            if (m_dice.OneIn(4)) Interrupt();
        }
        // The list also holds pictures that have been replaced since, and those must be untouched
        // as well.
        for (const auto& [pixels, bytes] : m_sources)
            EXPECT_TRUE(pixels.Bytes() == bytes) << "a source was written";
        SetProperty(*m_engine, PROPERTY_PERFORMANCE, 0);  // it holds for the whole process
        ++m_tally.sessions;
    }

private:
    const Example& AnyExample() { return AllExamples()[m_dice.Below(AllExamples().size())]; }

    // The sample is loaded once per process and kept for later sessions. One session in 20 gets a
    // strip 2500 pixels long; of the others a quarter keep the size of the sample, and the rest
    // get sides of 1 to 100, tiny ones more often.
    std::array<Picture, 2> OddPictures() {
        static std::map<std::string, Picture> samples;
        Picture& sample = samples[m_example.sample.name];
        if (sample.pixels.empty()) sample = LoadSample(m_example.sample, 203);
        const auto side = [&] {
            return m_dice.OneIn(3) ? m_dice.Any({1, 1, 2, 3, 9}) : 1 + m_dice.Below(100);
        };
        Picture full = sample;
        if (m_dice.OneIn(20)) {
            full = m_dice.OneIn(2) ? Resized(sample, 2500, m_dice.Any({1, 3})) : Resized(sample, 2, 2500);
        } else if (!m_dice.OneIn(4)) {
            // The width has a statement of its own because C++ leaves the order of arguments open:
            // two calls of side() in one list could swap their draws from compiler to compiler.
            const int32_t width = side();
            full = Resized(sample, width, side());
        }
        if (m_dice.OneIn(10)) std::ranges::fill(full.pixels, m_dice.Any({0, 128, 255}));
        // Rounding up keeps each side at 1 or more: 100 pixels in parts of 3 give (100 + 2) / 3 =
        // 34, and 1 pixel in parts of 16 gives 16 / 16 = 1.
        const int32_t part = m_dice.Any({2, 2, 3, 16});
        return {full, Resized(full, (full.width + part - 1) / part, (full.height + part - 1) / part)};
    }

    // The picture that the tools see, in some other form. Now and then it stays noise.
    Pixels& AddSource(Picture& shown) {
        const bool apart = m_rowsApart != m_dice.OneIn(50);
        const PixelFormat format = m_dice.OneIn(20) ? m_dice.Any({PF_BGR24, PF_BGR48, PF_GRAY8, PF_GRAY16})
                                   : apart || m_dice.OneIn(2) ? PF_BGRA64
                                                              : PF_BGRA32;
        auto& [pixels, bytes] =
            m_sources.emplace_back(Pixels(m_dice, shown.width, shown.height, format, apart), 0);
        if (apart) pixels.layout.eColorSpace = ROMMRGB_SPACE;  // the only one that may come so
        const int32_t sampleBytes = pixels.layout.nColorDepth / 8;
        for (int32_t y = m_dice.OneIn(6) ? shown.height : 0; y < shown.height; ++y) {
            // The shown picture has 8-bit samples, and both bytes of a 16-bit one get the same
            // value: 200 becomes 200 * 257 = 51400. The limit of four samples per pixel keeps the
            // index inside the source row. Formats with fewer channels take the bytes as they
            // come, without conversion.
            for (int32_t i = 0; i < shown.width * std::min(BytesPerPixel(format), 4 * sampleBytes); ++i)
                pixels.rows[y][i] = shown.Row(y)[i / sampleBytes];
        }
        // The copy for the check in Run() is taken before the engine sees the pixels. Spoiling
        // comes after the filling, which needs the true layout.
        bytes = pixels.Bytes();
        if (m_dice.OneIn(12)) m_dice.Spoil(pixels.layout);
        if (m_dice.OneIn(20)) pixels.layout.nChannelBoundary = m_dice.Any({1, 255, 4095, 65534});
        const BufferLayout& l = pixels.layout;
        m_dice.Log() << "picture of " << l.nWidth << " x " << l.nHeight << ", format " << l.ePixelFormat
                     << ", space " << l.eColorSpace << ", up to " << l.nChannelBoundary << '\n';
        return pixels;
    }

    void SetPictures() {
        m_dice.OneIn(4) ? CALL(ReleaseAllImage) : CALL(ReleaseImage, kImage);
        float scale = m_dice.Any({1.0f, 1.0f, 1.0f, 1.0f, 2.0f, 0.7f});
        if (m_dice.OneIn(12)) m_dice.Spoil(scale);
        m_rowsApart = m_dice.OneIn(4);
        Pixels& photo = AddSource(m_shown[kFull]);
        const BufferData block = photo.Block();
        const BufferDataChunk chunk = photo.Chunk();
        photo.rowsApart ? CALL(SetImageChunk, kImage, &chunk, scale) : CALL(SetImage, kImage, &block, scale);
        for (const Size size : {kFull, kHalf}) RegisterBuffer(size);
    }

    // m_buffers takes the size that the record tells, spoiled or not, because Render() derives the
    // expected result from it. After a refusal the entry becomes empty, and Crop() then asks the
    // engine nothing.
    void RegisterBuffer(Size size) {
        CALL(UnregisterImageRatio, kImage, size);
        float ratio = static_cast<float>(m_shown[size].width) / m_shown[kFull].width;
        if (m_dice.OneIn(12)) m_dice.Spoil(ratio);
        Pixels& pixels = AddSource(m_shown[size]);
        const BufferData block = pixels.Block();
        const BufferDataChunk chunk = pixels.Chunk();
        m_buffers[size] = {0, 0, block.nWidth, block.nHeight};
        const HRESULT hr = pixels.rowsApart ? CALL(RegisterImageRatioChunk, kImage, size, ratio, &chunk)
                                            : CALL(RegisterImageRatio, kImage, size, ratio, &block);
        if (FAILED(hr)) return void(m_buffers[size] = {});
        // Comes after a success only, since both lookups are dereferenced. For 100 x 100 pixels
        // the divisors 1, 2 and 7 give 10001, 5001 and 1429, so the first value exceeds the whole
        // picture. The 1 that is added keeps a single pixel divided by 7 from giving 0.
        static_cast<CPixora&>(*m_engine).FindImage(kImage)->GetImage(size)->SetPixelsPerBlock(
            block.nWidth * block.nHeight / m_dice.Any({1, 1, 2, 7}) + 1);
    }

    void FlipProperty() {
        int32_t id = m_dice.Any({PROPERTY_ALL_CACHES, PROPERTY_ALL_CACHES, PROPERTY_CACHE_IMAGE,
                                 PROPERTY_CACHE_DATA, PROPERTY_FAST_MASK, PROPERTY_BLOCK_PROCESSING,
                                 PROPERTY_VIDEO_MODE, PROPERTY_THREADED_KERNELS, PROPERTY_REGENERATE_DATA});
        if (m_dice.OneIn(4)) id = m_dice.Below(PROPERTY_OPENCL_LEVEL + 2);
        if (id == PROPERTY_OPENCL && !m_openCL) return;  // it would find the device of an earlier session
        int32_t value = m_dice.Any({0, 1, 1, 1, -1});
        if (m_dice.OneIn(8)) m_dice.Spoil(value);
        m_dice.Log() << "property " << id << " = " << value << '\n';
        CALL(ConfigProperty, id, m_dice.OneIn(30) ? 3u : 4u, &value);
    }

    // A call that nobody expects now.
    void Interrupt() {
        // The entries are closures over this one record, and the last line runs a single one.
        // Carelessly() hands this method to the habits, so it can also strike in the middle of a
        // tool.
        TrTaskInfo task;
        const std::function<void()> calls[] = {
            [&] { FlipProperty(); },
            [&] { SetPictures(); },
            [&] { RegisterBuffer(m_size); },
            [&] { CALL(Image_ClearTask, kImage, m_size); },
            [&] { CALL(Image_PopTask, kImage, m_size, &task); },
            [&] { CALL(Image_ClearAllEffectInfo, kImage, m_dice.Below(2)); },
            [&] { CALL(Image_CancelRunAllTask, kImage, m_size); },
            [&] { CALL(Image_RunAllTask, kImage, m_size, ROI{}); },
            [&] { CALL(ReleaseAllLensBlurBuffers); },
            [&] {
                // With -1 the range ends before it begins; from 0 the unsigned sum wraps round to
                // 4294967295.
                const uint32_t first = m_dice.Below(4);
                CALL(Image_EraseTask, kImage, m_size, first, first + m_dice.Any({1, 1, 2, -1}));
            },
            [&] {
                // The copy may go to either buffer. Output records are left out, as they point to
                // the memory of one particular render.
                if (CALL(Image_GetTask, kImage, m_size, m_dice.Below(6), &task) == S_OK &&
                    task.eTaskID != TASK_OUTPUT_BUFFER)
                    CALL(Image_PushTask, kImage, m_dice.Below(2), &task);
            },
        };
        calls[m_dice.Below(std::size(calls))]();
    }

    void UseTool(const Example& example) {
        const Use use{.version = EFFECT_VERSION_LATEST - m_dice.Below(m_dice.OneIn(2) ? 1 : 6),
                      .amount = m_dice.Any({1.0, 1.0, 1.0, 0.3, 0.0})};
        m_dice.Log() << example.name << ", version " << use.version << ", amount " << use.amount << '\n';
        Carelessly([&] { m_editors[m_size].Apply(example.tool, use); });
    }

    void RunErrand() {
        m_dice.Log() << "an errand\n";
        Carelessly([&] { Errands(m_careless, m_editors[m_size], m_dice).RunOne(); });
    }

    // A refused call can make Check() throw, which is an acceptable end for the work and is merely
    // logged. Either way the habits are then replaced, which takes Interrupt() out of them before
    // the next render, and EndTool() is reached.
    void Carelessly(const std::function<void()>& work) {
        m_careless.habits = {m_dice.Any({0, 1, 2, 2, 5}), !m_dice.OneIn(4), [this] { Interrupt(); }};
        try {
            work();
        } catch (const std::exception& error) {
            m_dice.Log() << error.what() << '\n';
        }
        m_careless.habits = {.ignoresFailures = true};
        m_careless.EndTool();
        ++m_tally.tools;
    }

    // Answers the first crop among the tasks of the buffer, or nothing. It asks m_engine directly,
    // so that no spoiled argument falsifies the answer. E_FAIL marks the end of the list and is
    // the way out when there is no crop; any other failure concerns one index and is passed over.
    std::optional<ROI> Crop() {
        TrTaskInfo task;
        for (uint32_t i = 0; !m_buffers[m_size].IsEmpty(); ++i) {
            const HRESULT hr = m_engine->Image_GetTask(kImage, m_size, i, &task);
            if (hr == E_FAIL) break;
            const CropRegion& crop = task.cropRotateSetting;
            if (hr == S_OK && task.eTaskID == TASK_CROP_ROTATE)
                return ROI{crop.nLeft, crop.nTop, crop.nWidth, crop.nHeight, crop.fAngle};
        }
        return {};
    }

    // Anywhere in the frame, or just over its border.
    ROI OddRegion(const ROI& frame) {
        // Picks start and length along one axis. On a side of 100, a start of -1 with a length of
        // 101 or 102 ends at the border or one past it, while a start of 30 may take 1 to 70. The
        // clamp keeps the argument of Below() at 1 or more, even for the sides of a spoiled crop.
        const auto span = [&](int32_t start, int32_t length) {
            const int32_t side = std::clamp(length, 1, 3000),
                          from = m_dice.OneIn(3) ? -1 : m_dice.Below(side);
            return std::pair(static_cast<int32_t>(int64_t{start} + from),
                             m_dice.OneIn(3) ? side - from + m_dice.Below(2) : 1 + m_dice.Below(side - from));
        };
        const auto [x, width] = span(frame.x, frame.width);
        const auto [y, height] = span(frame.y, frame.height);
        ROI region{x, y, width, height, frame.angle};
        if (m_dice.OneIn(6)) m_dice.Spoil(region);
        return region;
    }

    void Render() {
        const std::optional<ROI> crop = Crop();
        const MVRECT buffer = m_buffers[m_size];
        const ROI frame = crop.value_or(ROI{0, 0, buffer.right, buffer.bottom});
        const ROI region = m_dice.OneIn(2) ? ROI{} : OddRegion(frame);
        const bool isWhole = region == ROI{.angle = region.angle};
        const ROI wanted = isWhole ? frame : region;
        m_dice.Log() << "render " << wanted.width << " x " << wanted.height << " at " << wanted.x << ", "
                     << wanted.y << ", angle " << wanted.angle << (isWhole ? ", all" : "")
                     << (crop ? ", cropped\n" : "\n");

        // A crop fills its size. Without one a region is clipped, and a turned one gives the box around it.
        const auto clipped = [&](int64_t start, int32_t length, int32_t end) {
            // In a buffer 100 wide, without a crop, a length of 50 from -1 gives 49 - 0 = 49
            // columns, from 90 it gives 100 - 90 = 10, and from 100 it gives none. The sums have
            // 64 bits because a spoiled region may lie near the limits of 32.
            return static_cast<int32_t>(crop ? length
                                             : std::clamp<int64_t>(start + length, 0, end) -
                                                   std::clamp<int64_t>(start, 0, end));
        };
        Result result{{0, 0, clipped(wanted.x, wanted.width, buffer.right),
                       clipped(wanted.y, wanted.height, buffer.bottom)}};
        // The size of that box is not worked out here: one pixel is demanded, and the others may
        // be written or not.
        if (!crop && wanted.angle != 0) result = {{0, 0, 1, 1}, false};

        // A pixel may happen to be as it was, but not twice, and not three of them.
        int32_t unwritten = RenderOnce(region, result);
        if (unwritten == 1 || unwritten == 2) unwritten = RenderOnce(region, result, true);
        EXPECT_EQ(unwritten, 0) << "S_OK, but pixels are missing";
    }

    struct Result {
        MVRECT rect;
        bool isExact = true;  // otherwise the least
    };

    // Answers how many pixels a success has left out.
    int32_t RenderOnce(const ROI& region, const Result& result, bool carefully = false) {
        const auto blunders = [&](int32_t rarity) { return !carefully && m_dice.OneIn(rarity); };
        const MVRECT room = result.isExact ? result.rect : m_buffers[m_size];
        const auto side = [&](int32_t length) {
            return std::max(1, std::clamp(length, 1, 2600) + (blunders(12) ? m_dice.Any({-1, 1, 5}) : 0));
        };
        // The cap holds an output to 500000 pixels: a width of 2500 leaves 200 rows. The width
        // cannot exceed 2605, so the cap never falls to 0.
        const int32_t width = side(room.right), height = std::min(side(room.bottom), 500'000 / width);
        Pixels& output = m_outputs.emplace_back(
            m_dice, width, height, m_dice.Any({PF_BGR24, PF_BGRA32, PF_BGRA64}), m_dice.OneIn(3));
        BufferLayout told = output.layout;
        if (blunders(12)) m_dice.Spoil(told);
        // Told to be wider, it has room in its padding.
        const bool asItIs = told.nWidth <= width && told.nStride == output.layout.nStride &&
                            told.ePixelFormat == output.layout.ePixelFormat;

        TrTaskInfo task;
        task.eTaskID = TASK_OUTPUT_BUFFER;
        task.outputBufferSetting = {output.rows[0], output.rows.data(), output.rowsApart,  told.nWidth,
                                    told.nHeight,   told.nStride,       told.ePixelFormat, told.eColorSpace};
        const std::vector<uint8_t> before = output.Bytes();
        const bool isPushed = CALL(Image_PushTask, kImage, m_size, &task) == S_OK;
        if (!blunders(8)) CALL(Image_StartRunAllTask, kImage, m_size);
        const HRESULT hr = CALL(Image_RunAllTask, kImage, m_size, region);
        ++m_tally.renders;
        if (!asItIs || !isPushed) return 0;

        const MVRECT all{0, 0, width, height};
        const auto within = [&](const MVRECT& rect) {
            return MVRECT{0, 0, std::clamp(rect.right, 0, width), std::clamp(rect.bottom, 0, height)};
        };
        const Traces traces =
            Compare(output, before, within(result.rect), result.isExact ? within(result.rect) : all);
        // This stands before the test of `hr`, since a refused render must leave the surroundings
        // alone too. Inside the result it may have written a part.
        EXPECT_EQ(traces.strays, 0) << "bytes beside the result were written";
        if (FAILED(hr)) return 0;
        ++m_tally.pictures;
        EXPECT_EQ(within(result.rect), result.rect) << "S_OK, but the result has no room";
        return traces.unwritten;
    }

    // Members are destroyed from the bottom up, so their order matters: the editors unregister and
    // the photo is released while the engine lives, the engine goes before the pixels that it was
    // given, and this one goes last.
    const testing::SwitchesRestored m_restored;
    Spoiler m_dice;
    Tally& m_tally;
    const bool m_openCL;
    const Example& m_example;
    std::array<Picture, 2> m_shown;
    std::list<std::pair<Pixels, std::vector<uint8_t>>> m_sources;  // and their bytes
    std::list<Pixels> m_outputs;                                   // a refused render keeps its output
    const Reference<IPixora2> m_engine;
    CarelessEngine m_careless;
    Photo m_photo;
    Editor m_editors[2];
    MVRECT m_buffers[2];  // empty: not registered
    Size m_size = kFull;
    bool m_rowsApart = false;
};

TEST(CarelessHost, HarmsNothing) {
    constexpr int32_t kEnoughForAll = 400, kSessions = testing::kSanitized ? 100 : kEnoughForAll;
    // At -1 the number of sessions decides. At 0 the time is up at once, so the loop runs a single
    // time. Above 0 the clock decides.
    const int32_t seconds = FromEnvironment("PIXORA_CARELESS_SECONDS", -1);
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
    const testing::OclSession devices;
    Tally tally;
    uint32_t seed = FromEnvironment("PIXORA_CARELESS_SEED", 1);
    do {
        std::cerr << "seed " << seed << '\n';  // before, since a crash says nothing
        Session(seed++, seconds == 0, seconds >= 0, tally).Run();
    } while (!HasFailure() &&
             (seconds < 0 ? tally.sessions < kSessions : std::chrono::steady_clock::now() < end));

    std::cerr << tally.sessions << " sessions, " << tally.tools << " tools, " << tally.renders << " renders, "
              << tally.pictures << " of them with a picture\n";
    if (tally.sessions >= kSessions) {
        EXPECT_GT(tally.pictures, tally.renders / 4) << "too little gets past the first checks";
    }
    // A sanitized run without a time stops at 100 sessions and skips this.
    if (tally.sessions >= kEnoughForAll) {
        EXPECT_EQ(CarelessEngine::Unreached(), std::set<std::string>()) << "these want an errand";
    }
}

}  // namespace
}  // namespace pixora::host
