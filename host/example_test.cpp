// Each example alone, against the rules of a render and against its picture in the gallery.
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <optional>

#include "example_testing.h"
#include "gallery_entry.h"
#include "opencl/opencl_testing.h"
#include "pipeline/all_tasks.h"
#include "runtime/configuration.h"

namespace pixora::host {
namespace {

// What Edit brings back: the answers the tool gave while it was applied, and the picture rendered
// after it.
struct Result {
    Answers answers;
    HostPicture picture;
};

// Compares exactly, since Same allows no difference and no strays unless told otherwise.
void ExpectSame(const Result& expected, const Result& result) {
    EXPECT_EQ(expected.answers, result.answers);
    EXPECT_TRUE(Same(expected.picture, result.picture));
}

// With these caches on, a render that reuses stale data shows up as a wrong picture. The trials
// that edit or clear a desk after its first render use it for that.
const Way kAllCaches{.workers = 3, .imageCache = true, .dataCache = true, .fastMask = true};

// One example in one version on one buffer.
class Alone {
public:
    // Keeps references, so the example, the variant and the pictures must outlive this object. The
    // expected result is rendered here, once, and the trials below measure their own desks against
    // it.
    Alone(const Example& example, const Variant& variant, const Pictures& pictures, int32_t version,
          Size size)
        : m_example(example),
          m_variant(variant),
          m_pictures(pictures),
          m_use{version},
          m_size(size),
          m_expected(Fresh(m_use)) {}

    const HostPicture& Look() const { return m_expected.picture; }

    // A task without a row is skipped without a failure.
    void ExpectAnEffect() const {
        // The same desk without the tool. Either an answer or a changed byte is enough, because
        // some examples only ask questions and leave the picture as it was.
        const HostPicture unedited = Desk(m_pictures, m_variant).Render(m_size);
        EXPECT_TRUE(!m_expected.answers.empty() || !(Look() == unedited)) << "the example does nothing";
    }

    void ExpectNearThePlainVariant() const {
        // The plain variant comes first in the list. Its render may differ from this one by the
        // bound and the strays in the example's row, while the other trials compare within one
        // variant and mostly allow nothing.
        Desk plain(m_pictures, Variants().front());
        EXPECT_TRUE(Same(Edit(plain, m_use).picture, Look(), m_example.bound, m_example.strays));
    }

    void ExpectLaunchesOnlyForTwins() const {
        Desk desk(m_pictures, m_variant);
        desk[m_size].Apply(m_example.tool, m_use);
        // A task has a twin if its row, looked up among all twins, names OpenCL as its device. The
        // lookup may find no row, so the pointer is tested first.
        const bool bTwin = std::ranges::any_of(desk.Tasks(m_size), [](const auto& task) {
            const TaskRow* const row = AllTasks().Find(task->eTaskID, task->eEffectVersion, TwinRows::All);
            return row && row->device == TaskDevice::OpenCL;
        });
        // Taken after Apply, so that kernels launched while the tool itself runs do not count,
        // only those of the render. The check goes one way: a twin permits launches but does not
        // demand them.
        const auto before = testing::Layer().Launches();
        desk.Render(m_size);
        EXPECT_TRUE(bTwin || before == testing::Layer().Launches());
    }

    void ExpectSameInEveryWay() const {
        // Fields that are not named keep the defaults of Way, so each entry departs from the plain
        // way only in what it lists.
        std::vector<Way> ways{
            {.workers = 3, .blocks = 2, .tied = true},
            {.workers = 8, .blocks = 8, .sideBySide = true, .sharedMemory = true},
            {.workers = 8,
             .blocks = 5,
             .imageCache = true,
             .dataCache = true,
             .fastMask = true,
             .sharedMemory = true},
            {.workers = 3, .blocks = 3, .sideBySide = true, .imageCache = true, .dataCache = true},
        };
        for (const InstructionSet set : testing::AvailableInstructionSets()) {
            // The default set is left out because the expected picture was already rendered with
            // it. The others run with one worker and one block, so a difference points to the
            // instructions.
            if (set != Way().instructions) ways.push_back({.instructions = set});
        }
        for (const Way& way : ways) {
            SCOPED_TRACE(way);
            Desk desk(m_pictures, m_variant);
            desk.Choose(way);
            ExpectSame(m_expected, Edit(desk, m_use));
            // The first render may have filled the image cache, so a second one on the same desk
            // tests what is read back from it.
            if (way.imageCache) {
                EXPECT_TRUE(Same(Look(), desk.Render(m_size))) << "the second render";
            }
        }
    }

    void ExpectRegionsToBeCutOuts() const {
        Desk desk(m_pictures, m_variant);
        desk[m_size].Apply(m_example.tool, m_use);
        // The seed depends on version and size alone, so a failing region comes back in the next
        // run. Version 8 gives 16 at full size and 17 at half.
        std::minstd_rand random(m_use.version * 2 + m_size);
        const ROI frame = desk[m_size].Frame();
        // Begins with the smallest region, a corner pixel, and then the top row. Both touch the
        // corner of the frame, so they hold for a turned crop too. The last column does not, which
        // is why it needs an angle of zero.
        std::vector<MVRECT> parts{{0, 0, 1, 1}, {0, 0, frame.width, 1}};
        if (frame.angle == 0) parts.push_back({frame.width - 1, 0, frame.width, frame.height});
        while (parts.size() < 16) parts.push_back(desk.RandomPart(m_size, random));
        for (size_t i = 0; i < parts.size(); ++i) {
            // The remainders mix the settings: i = 9 has nine blocks, caches and no shared memory,
            // while i = 10 has one block, caches and shared memory. From i = 8 on the caches stay
            // on, so later regions meet what earlier ones have left on the same desk.
            const Way way{.workers = 2,
                          .blocks = i % 3 ? 1 : 9,
                          .imageCache = i >= 8,
                          .dataCache = i >= 8,
                          .sharedMemory = i % 4 >= 2};
            desk.Choose(way);
            const MVRECT& part = parts[i];
            ASSERT_TRUE(Same(CutOut(Look(), part), desk.Render(m_size, part))) << Text(part) << ", " << way;
        }
    }

    // Only pictures in the working space may come with their rows apart, and those the engine does not copy.
    void ExpectSameWithRowsApart() const {
        // Filled by the first pass and compared in the second. The expected picture of the class
        // will not do here, because these desks start from a rendered picture in the working space
        // and not from the photo.
        std::optional<Result> inOneBlock;
        for (const bool bRowsApart : {false, true}) {
            SCOPED_TRACE(bRowsApart ? "rows apart" : "in the working space");
            Desk unedited(m_pictures, m_variant);
            // Indexed by Size, so full must come before half. The desk below is given pointers
            // into these pictures, which therefore have to be declared before it and live longer.
            const HostPicture sources[] = {unedited.Render(kFull, {}, bRowsApart),
                                           unedited.Render(kHalf, {}, bRowsApart)};
            Desk desk(InWorkingSpace(kFull, sources[kFull]), InWorkingSpace(kHalf, sources[kHalf]),
                      m_variant);
            desk.Choose({.workers = 3, .blocks = bRowsApart ? 3 : 1});
            const Result result = Edit(desk, m_use, bRowsApart);
            if (inOneBlock) ExpectSame(*inOneBlock, result);
            inOneBlock = result;
            for (const Size size : {kFull, kHalf}) {
                // Renders the unedited picture again and compares it with the buffers the engine
                // has read from, so a write into them is noticed.
                EXPECT_TRUE(Same(unedited.Render(size), sources[size])) << "the source was written";
            }
        }
    }

    // The configuration may have the tools work in sRGB. Some refuse that; none converts the host's pixels.
    void ExpectThePhotoToStayInTheNarrowSpace() const {
        // A copy of the pixels, since the second source below points straight into the wide
        // picture. Comparing the two at the end shows whether the engine wrote to it.
        const HostPicture wide = Desk(m_pictures, m_variant).Render(m_size), before = CutOut(wide, {});
        // This switch is not part of a desk, so it must be set back after the loop, before another
        // trial renders. A refused query only continues the loop and still gets there.
        s_lEnableProPhotoRGB = 0;
        for (const Source& source : {Source(m_pictures.bySize[m_size]), InWorkingSpace(m_size, wide)}) {
            Desk desk(source, source, m_variant);
            // Unlike Desk::Render this expects no success, because a refusal is allowed here. The
            // two renders must merely agree in their result code and, if they succeed, in their
            // pixels.
            const auto render = [&](const HostPicture& output) {
                desk[m_size].Start();
                return desk.Run(m_size, output);
            };
            const HostPicture first = desk.Output(m_size), second = desk.Output(m_size);
            try {
                desk[m_size].Apply(m_example.tool, m_use);
            } catch (const std::exception&) {  // a query was refused
                continue;
            }
            const HRESULT hr = render(first);
            EXPECT_EQ(hr, render(second));
            EXPECT_TRUE(FAILED(hr) || Same(first, second)) << "the second render";
        }
        s_lEnableProPhotoRGB = 1;
        EXPECT_TRUE(Same(before, wide)) << "the photo was written";
    }

    void ExpectTheListToStayAndToClear() const {
        Desk desk(m_pictures, m_variant);
        desk.Choose(kAllCaches);
        desk[m_size].Apply(m_example.tool, m_use);
        const TaskList tasks = desk.Tasks(m_size);
        TaskList copies;  // null for settings that equal nothing, not even their copy
        for (const auto& task : tasks) {
            const std::shared_ptr<CBaseTaskInfo> copy = task->DeepCopy();
            copies.push_back(copy->IsEqual(task.get()) ? copy : nullptr);
        }
        desk.Render(m_size);
        // Compares pointers, so the engine must still hold the very same task objects, in whatever
        // order.
        EXPECT_TRUE(std::ranges::is_permutation(tasks, desk.Tasks(m_size))) << "the list has changed";
        // Walks the list taken before the render, so that each task meets its own copy even if the
        // engine has reordered its list.
        for (size_t i = 0; i < tasks.size(); ++i) {
            EXPECT_TRUE(!copies[i] || copies[i]->IsEqual(tasks[i].get()))
                << "task " << tasks[i]->eTaskID << " has changed";
        }
        // The caches are still on, so a picture kept from before the clear would be caught here.
        desk[m_size].Clear();
        EXPECT_TRUE(desk[m_size].Render().pixels == m_pictures.bySize[m_size].pixels)
            << "after a clear the source does not come back";
    }

    // One at a time, or a comparison of settings that overlooks one field would pass.
    void ExpectEachSliderToShow() const {
        constexpr int32_t kMostSliders = 12;
        Desk desk(m_pictures, m_variant);
        desk.Choose(kAllCaches);
        // The tool has to be applied first: only then is there a last tool whose sliders can be
        // counted and dragged.
        Edit(desk, m_use);
        const auto drag = [&](const Use& use) { return Result{desk[m_size].Drag(use), desk.Render(m_size)}; };
        // For each slider, the dragged desk must match a new desk that was given the half value
        // from the start, and then the first result again. Going back matters, since a cache could
        // keep the half value's data.
        for (int32_t i = 0; i < std::min(desk[m_size].SlidersOfLastTool(), kMostSliders); ++i) {
            SCOPED_TRACE("slider " + std::to_string(i) + " is dragged to the half and back");
            const Use half{m_use.version, 0.5, i};
            const Result expected = Fresh(half);
            ExpectSame(expected, drag(half));
            ExpectSame(m_expected, drag(m_use));
        }
    }

private:
    Result Edit(Desk& desk, const Use& use, bool bRowsApart = false) const {
        // Braces evaluate from left to right, so the tool is applied before the render. As
        // arguments of an ordinary function call the two could run in either order.
        return {desk[m_size].Apply(m_example.tool, use), desk.Render(m_size, {}, bRowsApart)};
    }
    Result Fresh(const Use& use) const {
        Desk desk(m_pictures, m_variant);
        // Chosen explicitly, because the instruction set and the workers are set by calls that
        // name no engine and may still stand as an earlier desk left them.
        desk.Choose({});
        return Edit(desk, use);
    }
    Source InWorkingSpace(Size size, const HostPicture& picture) const {
        const HostRows rows = picture.Rows();
        Source source(m_pictures.bySize[size]);
        // Rows apart are handed over as a table of row pointers, rows in one block as a pointer to
        // the first. Either way the source points into the picture, which must outlive it.
        if (rows.ppBuffer) {
            source.given = BufferDataChunk{{rows.ppBuffer}, rows};
        } else {
            source.given = BufferData{{rows.Row(0)}, rows};
        }
        return source;
    }

    const Example& m_example;
    const Variant& m_variant;
    const Pictures& m_pictures;
    const Use m_use;
    const Size m_size;
    // Must stay the last member. Members are initialised in the order of their declaration, and
    // Fresh reads the ones above.
    const Result m_expected;
};

// Levels of 255, on average.
double MeanDifference(const Picture& a, const Picture& b) {
    double sum = 0;
    for (size_t i = 0; i < a.pixels.size(); ++i) sum += std::abs(a.pixels[i] - b.pixels[i]);
    // Divides by three samples a pixel, for the colours. In a picture of 2 x 1, a single sample
    // that is off by 6 gives 6 / (3 * 2) = 1.
    return sum / (3.0 * a.width * a.height);
}

// What the user sees is what the export becomes, whichever picture the host keeps.
void ExpectSameAtEverySize(const Example& example) {
    constexpr int32_t kLongerSide = 600;  // no sample has an odd side then
    const Pictures pictures(example.sample, kLongerSide);
    const Picture &photo = pictures.bySize[kFull], &half = pictures.bySize[kHalf];
    // The first picture is what the host gives as the photo, the second the buffer that is edited
    // and rendered. A new engine each time keeps one case from helping the next.
    const auto render = [&](const Picture& given, const Picture& buffer) {
        const Reference<IPixora2> engine = CreateEngine(&DllGetClassObject);
        Photo known(*engine, 1, photo, given);
        Editor editor(known, 1, buffer);
        editor.Apply(example.tool);
        return editor.Render();
    };
    const Picture preview = render(photo, half), ofHalf = render(half, half);
    // The export is rendered in full and then reduced to the size of the preview, so that the two
    // can be compared sample by sample.
    const Picture exported = Resized(render(photo, photo), preview.width, preview.height);
    EXPECT_LE(MeanDifference(preview, exported), example.drift[0]) << "between preview and export";
    // Has to stop the function on failure, because MeanDifference indexes both pictures by the
    // length of the first.
    ASSERT_EQ(preview.pixels.size(), ofHalf.pixels.size());
    EXPECT_LE(MeanDifference(preview, ofHalf), example.drift[1]) << "where the picture is set at half size";
}

// The picture goes through JPEG as the stored one did, so what is left to allow is another JPEG library.
void ExpectStored(Picture& picture, const std::string& file) {
    // The process number keeps test processes that run at the same time from overwriting each
    // other's file.
    const std::string temporary =
        ::testing::TempDir() + "pixora_gallery." + std::to_string(getpid()) + ".jpg";
    WritePicture(temporary, picture);
    const Picture now = ReadPicture(temporary);
    std::filesystem::remove(temporary);
    const Picture stored = ReadPicture(ProjectFile("docs/" + file));
    // Fatal, since the loop below indexes both pictures by the size of the new one.
    ASSERT_EQ(std::pair(stored.width, stored.height), std::pair(now.width, now.height)) << file;
    int largest = 0;
    double sum = 0;
    for (size_t i = 0; i < now.pixels.size(); ++i) {
        const int difference = std::abs(now.pixels[i] - stored.pixels[i]);
        largest = std::max(largest, difference);
        sum += difference;
    }
    // Two limits for two kinds of change: the largest difference catches a small spot, the mean a
    // faint shift of the whole. At 100 x 100 pixels the differences may add up to 0.5 * 30000 =
    // 15000.
    EXPECT_LE(largest, 16) << file;
    EXPECT_LE(sum / (3.0 * now.width * now.height), 0.5) << file;
}

void ExpectAsInTheGallery(const Example& example) {
    SCOPED_TRACE("if the change is meant, run ./gallery " + example.name + " and look at the picture");
    GalleryEntry entry(example, &DllGetClassObject);
    std::ifstream file(ProjectFile("docs/gallery.md"));
    const std::string page{std::istreambuf_iterator<char>(file), {}};
    ASSERT_NE(std::string::npos, page.find(entry.line)) << "the page lacks " << entry.line;
    ExpectStored(entry.before, entry.beforeFile);
    if (entry.isEdited) ExpectStored(entry.after, entry.afterFile);
}

void TryAlone(const Example& example, const Variant& variant) {
    // Told by address, which works because main passes on references to the elements of Variants()
    // and not copies.
    const bool bPlain = &variant == &Variants().front();
    const Pictures pictures(example.sample);
    // One entry for each size. While it is empty it equals no picture, so the first version gets
    // the full set of trials.
    std::optional<HostPicture> last[2];  // of the version before
    // The versions at which the full-size picture changes. If versions 5 and 6 look alike and 7
    // differs, this holds 5 and 7.
    std::vector<int32_t> looks;
    for (int32_t version = example.firstVersion; version <= EFFECT_VERSION_LATEST; ++version) {
        for (const Size size : {kFull, kHalf}) {
            SCOPED_TRACE("version " + std::to_string(version) + (size == kFull ? ", full" : ", half") +
                         " size");
            const Alone alone(example, variant, pictures, version, size);
            // These first checks run for every version, even one whose picture is the same as
            // before and which skips the rest.
            alone.ExpectAnEffect();
            if (!bPlain) alone.ExpectNearThePlainVariant();
            if (variant.openCL) alone.ExpectLaunchesOnlyForTwins();

            // The same bytes come from the same code, which has been tried.
            if (last[size] == alone.Look()) continue;
            if (size == kFull) looks.push_back(version);
            last[size] = alone.Look();
            alone.ExpectSameInEveryWay();
            alone.ExpectRegionsToBeCutOuts();
            alone.ExpectSameWithRowsApart();
            alone.ExpectThePhotoToStayInTheNarrowSpace();
            alone.ExpectTheListToStayAndToClear();
            if (size == kHalf) alone.ExpectEachSliderToShow();
            // Stops at the first failing version and size, since later ones would probably repeat
            // the same messages.
            if (::testing::Test::HasFailure()) return;
        }
    }
    // The desks were all given these pictures, so they are compared with a sample loaded anew.
    EXPECT_TRUE(pictures.bySize[kFull].pixels == Pictures(example.sample).bySize[kFull].pixels)
        << "the photo was written";
    if (variant.openCL && !example.kernels.empty()) {
        std::set<std::string> launched;
        // Only the names count, not how often each kernel ran. A row that names no kernels is not
        // checked.
        for (const auto& [kernel, count] : testing::Layer().Launches()) launched.insert(kernel);
        EXPECT_EQ(example.kernels, launched);
    }
    // What follows does not depend on the variant, so it runs once, with the plain one.
    if (!bPlain) return;
    if (!example.looks.empty()) {
        EXPECT_EQ(example.looks, looks);
    }
    ExpectSameAtEverySize(example);
    ExpectAsInTheGallery(example);
}

// Its initialiser enters the trial in the list before main reads it.
const bool kRegistered = ForEachExample("Example", TryAlone);

}  // namespace
}  // namespace pixora::host
