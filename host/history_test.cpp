// Each example among the others: whatever was before, a render equals that of a fresh engine.
//
// PIXORA_HISTORY_SEED and PIXORA_HISTORY_STEPS choose other and longer histories, PIXORA_HISTORY_SIDE the
// longer side of their photos. PIXORA_HISTORY_SECONDS lets each test of Together go on for so long, seed
// after seed.
#include <algorithm>
#include <atomic>
#include <chrono>
#include <optional>
#include <set>
#include <sstream>
#include <thread>

#include "example_testing.h"
#include "opencl/opencl_testing.h"

namespace pixora::host {
namespace {

using Clock = std::chrono::steady_clock;

struct Step {
    const Example* example = nullptr;
    Use use;
    Size size = kFull;
    bool openCL = false;  // what a detection finds may differ in the last bit
};

// On a photo that is not its own a detection may find nothing. Then a fresh engine must find nothing too.
Answers Take(const Step& step, Desk& desk) try {
    return desk[step.size].Apply(step.example->tool, step.use);
} catch (const std::exception& error) {
    return {{error.what(), {}}};
}

class History {
public:
    // Pages are refused to the whole process, so only to a history that has it to itself.
    History(const Example& example, const Variant& variant, uint32_t seed, bool isAlone = true)
        : m_example(example),
          m_variant(variant),
          m_isAlone(isAlone),
          m_pictures(example.sample, FromEnvironment("PIXORA_HISTORY_SIDE", Pictures::kLongerSide)),
          m_desk(m_pictures, variant),
          m_random(seed) {
        ChooseWay();
    }

    // As many tools as a photographer leaves on one picture.
    void PileUp() {
        for (int32_t i = 0; i < 20; ++i) Edit(FirstUseOf(AnyExample()));
    }

    // Answers how many steps it took before the time was up, or something failed.
    int32_t Run(int32_t steps, Clock::time_point end = Clock::time_point::max()) {
        int32_t taken = 0;
        for (; taken < steps && Clock::now() < end && !::testing::Test::HasFailure(); ++taken) Advance();
        EXPECT_FALSE(::testing::Test::HasFailure()) << "within " << taken << " steps:\n" << m_log.str();
        return taken;
    }

private:
    void Advance() {
        if (OneIn(12)) Clear();
        if (OneIn(8)) ChooseWay();
        if (OneIn(4)) m_size = m_size == kFull ? kHalf : kFull;
        if (!OneIn(6)) Edit(NextStep());
        if (OneIn(8)) return;  // edits pile up unseen

        const MVRECT part = OneIn(4) ? m_desk.RandomPart(m_size, m_random) : MVRECT{};
        const HostPicture expected = CutOut(Replay(), part);
        m_log << "render buffer " << m_size << (part.IsEmpty() ? "" : ", " + Text(part)) << '\n';
        if (OneIn(6)) Cancel(part, expected);
        if (OneIn(6)) RefusePages(part);
        EXPECT_TRUE(Same(expected, m_desk.Render(m_size, part)));
    }

    int32_t Below(size_t end) { return static_cast<int32_t>(m_random() % end); }
    bool OneIn(int32_t count) { return Below(count) == 0; }

    // Both buffers, since they share the warps.
    void Clear() {
        m_log << "clear\n";
        for (const Size size : {kFull, kHalf}) m_desk[size].Clear();
        m_steps.clear();
        m_answers.clear();
    }

    void ChooseWay() {
        const std::vector<InstructionSet> sets = testing::AvailableInstructionSets();
        Way way{.workers = 1 + Below(4),
                .blocks = OneIn(2) ? 1 : 2 + Below(5),
                .sideBySide = OneIn(3),
                .tied = OneIn(4),
                .imageCache = !OneIn(4),
                .dataCache = !OneIn(4),
                .fastMask = !OneIn(4),
                .regenerate = OneIn(8),
                .instructions = sets[Below(sets.size())]};
        if (m_variant.openCL) {
            const int32_t device = Below(2);
            way.sharedMemory = OneIn(2);
            m_openCL = !OneIn(4);
            m_log << "device " << device << (m_openCL ? ", " : ", switched off, ");
            UseDevice(m_desk.Engine(), device);
            SetProperty(m_desk.Engine(), PROPERTY_OPENCL, m_openCL);
        }
        m_log << way << '\n';
        m_desk.Choose(way);
    }

    const Example& AnyExample() { return AllExamples()[Below(AllExamples().size())]; }

    Step FirstUseOf(const Example& example) {
        const int32_t first = example.firstVersion;
        return {&example, {.version = first + Below(EFFECT_VERSION_LATEST - first + 1)}};
    }

    // Often the last tool once more, as when a slider is dragged: only then do caches come into play.
    Step NextStep() {
        if (!m_steps.empty() && OneIn(2)) return m_steps.back();
        return FirstUseOf(OneIn(3) ? m_example : AnyExample());
    }

    void Edit(Step step) {
        step.size = m_size;
        step.openCL = m_openCL;
        step.use.amount = Below(5) / 4.0;
        step.use.onlySlider = OneIn(3) ? Below(6) : -1;
        m_log << step.example->name << " on buffer " << step.size << ", version " << step.use.version
              << ", amount " << step.use.amount << " for slider " << step.use.onlySlider << '\n';
        m_steps.push_back(step);
        m_answers.push_back(Take(step, m_desk));
    }

    HostPicture Replay() {
        Desk fresh(m_pictures, Variants().front());  // the selected device is that of the whole process
        SetProperty(fresh.Engine(), PROPERTY_MULTI_THREAD, 0);
        for (size_t i = 0; i < m_steps.size(); ++i) {
            SetProperty(fresh.Engine(), PROPERTY_OPENCL, m_steps[i].openCL);
            EXPECT_EQ(Take(m_steps[i], fresh), m_answers[i]) << m_steps[i].example->name;
        }
        SetProperty(fresh.Engine(), PROPERTY_OPENCL, m_openCL);
        return fresh.Render(m_size);
    }

    // Before the render or at some time during it. A render that says it got through must be right.
    void Cancel(const MVRECT& part, const HostPicture& expected) {
        const Picture& shown = m_pictures.bySize[m_size];
        const int32_t aboutARender = std::max(3000, shown.width * shown.height / 20);
        const std::chrono::microseconds delay(OneIn(3) ? 0 : Below(aboutARender));
        m_log << "  first with a cancel after " << delay.count() << " microseconds\n";
        const HostPicture output = m_desk.Output(m_size, part);
        m_desk[m_size].Start();
        std::jthread user([&] {
            std::this_thread::sleep_for(delay);
            m_desk[m_size].Call(&IPixora2::Image_CancelRunAllTask);
        });
        if (delay.count() == 0) user.join();
        const HRESULT hr = m_desk.Run(m_size, output, part);
        if (delay.count() == 0) {
            EXPECT_TRUE(FAILED(hr)) << "the cancel was not heard";
        } else if (SUCCEEDED(hr)) {
            EXPECT_TRUE(Same(expected, output));
        }
    }

    // Its picture proves nothing: a task whose information could not be made renders without.
    void RefusePages(const MVRECT& part) {
        const int32_t granted = Below(OneIn(2) ? 4 : 24);
        if (!m_isAlone) return;  // only now, so that a seed gives the same edits
        m_log << "  first with pages refused after " << granted << '\n';
        const HostPicture output = m_desk.Output(m_size, part);
        m_desk[m_size].Start();
        platform::FailPagesAfter(granted);
        m_desk.Run(m_size, output, part);
        platform::FailPagesAfter(-1);
    }

    const Example& m_example;
    const Variant& m_variant;
    const bool m_isAlone;
    const Pictures m_pictures;
    Desk m_desk;
    std::minstd_rand m_random;
    Size m_size = kFull;
    bool m_openCL = false;
    std::vector<Step> m_steps;  // since the last clear
    std::vector<Answers> m_answers;
    std::ostringstream m_log;
};

void TryInAHistory(const Example& example, const Variant& variant) {
    constexpr int32_t kStepsOfAll = testing::kSanitized ? 200 : 1000, kFewest = testing::kSanitized ? 12 : 25;
    const int32_t share = kStepsOfAll / static_cast<int32_t>(AllExamples().size());
    const int32_t steps = FromEnvironment("PIXORA_HISTORY_STEPS", std::max(share, kFewest));
    const int32_t seed = FromEnvironment("PIXORA_HISTORY_SEED", 1);
    uint32_t ownSeed = seed;
    for (const char letter : example.name) ownSeed = ownSeed * 31 + letter;

    SCOPED_TRACE("seed " + std::to_string(seed));
    History(example, variant, ownSeed).Run(steps);
}

const bool kRegistered = ForEachExample("History", TryInAHistory);

// The tasks that a tool makes where nothing else was edited. None if its place among the others counts:
// spots, objects and warps build on each other, and who asks the engine something gets an answer to the edits
// so far.
std::set<TaskID> FreelyOrderedTasks(const Step& step, const Pictures& pictures) {
    Desk desk(pictures, Variants().front());
    if (!Take(step, desk).empty()) return {};
    std::set<TaskID> tasks;
    if (FaceSetting(desk[step.size].task))  // the engine gets those with the render
        tasks = {TASK_EYE_ENLARGE, TASK_FACE_THINNING, TASK_EYE_BAG_REMOVAL};
    for (const auto& task : desk.Tasks(step.size)) tasks.insert(task->eTaskID);
    for (const TaskID ordered : {TASK_APPLY_SPOT, TASK_APPLY_OBJECT, TASK_APPLY_WARP}) {
        if (tasks.contains(ordered)) return {};
    }
    tasks.erase(TASK_EXPOSURE_MASK);  // several tools have a share in it
    return tasks;
}

// Some tools in one buffer, each with tasks of its own.
std::vector<Step> UnrelatedSteps(const Pictures& pictures, std::mt19937& random) {
    const auto below = [&](size_t end) { return static_cast<int32_t>(random() % end); };
    const Size size = below(2) ? kFull : kHalf;
    std::vector<Step> steps;
    std::set<TaskID> used;
    for (int32_t tries = 4 + below(12); tries > 0; --tries) {
        const Example& example = AllExamples()[below(AllExamples().size())];
        const int32_t version =
            example.firstVersion + below(EFFECT_VERSION_LATEST - example.firstVersion + 1);
        const Step step{&example, {version, (1 + below(4)) / 4.0}, size};
        const std::set<TaskID> tasks = FreelyOrderedTasks(step, pictures);
        const auto isUsed = [&](TaskID task) { return used.contains(task); };
        if (tasks.empty() || std::ranges::any_of(tasks, isUsed)) continue;
        used.insert(tasks.begin(), tasks.end());
        steps.push_back(step);
    }
    return steps;
}

// PIXORA_HISTORY_STEPS is the number of lists.
TEST(AnyOrder, OfPushesGivesTheSamePicture) {
    const testing::SwitchesRestored restored;
    const Pictures pictures(kPortrait, 120);
    const int32_t first = FromEnvironment("PIXORA_HISTORY_SEED", 1);
    const int32_t lists = FromEnvironment("PIXORA_HISTORY_STEPS", testing::kSanitized ? 8 : 40);
    for (int32_t seed = first; seed < first + lists; ++seed) {
        std::mt19937 random(seed);
        std::vector<Step> steps = UnrelatedSteps(pictures, random);
        std::optional<HostPicture> expected;
        std::string names;
        for (int32_t order = 0; order < 2; ++order) {
            Desk desk(pictures, Variants().front());
            for (const Step& step : steps) {
                Take(step, desk);
                names += step.example->name + " " + std::to_string(step.use.version) + ", ";
            }
            const HostPicture result = desk.Render(steps.empty() ? kFull : steps.front().size);
            if (expected) {
                EXPECT_TRUE(Same(*expected, result)) << "seed " << seed << ": " << names;
            }
            expected = result;
            std::ranges::shuffle(steps, random);
            names += "against ";
        }
    }
}

// Histories that begin with a pile of tools, in all variants by turns.
class Together : public ::testing::Test {
protected:
    void RunInThreads(int32_t count) {
        std::vector<std::jthread> threads;
        for (int32_t i = 0; i < count; ++i) threads.emplace_back([=, this] { RunHistories(count == 1); });
        threads.clear();
        std::cerr << m_nextSeed - m_firstSeed << " histories, " << m_stepsTaken << " steps\n";
    }

private:
    void RunHistories(bool isAlone) {
        const int32_t steps = FromEnvironment("PIXORA_HISTORY_STEPS", testing::kSanitized ? 8 : 20);
        const int32_t seconds = FromEnvironment("PIXORA_HISTORY_SECONDS", 0);
        const auto end = seconds ? Clock::now() + std::chrono::seconds(seconds) : Clock::time_point::max();
        for (size_t i = 0; !HasFailure() && (seconds ? Clock::now() < end : i < Variants().size()); ++i) {
            const uint32_t seed = m_nextSeed++;
            SCOPED_TRACE("seed " + std::to_string(seed));
            std::mt19937 scattered(seed);  // neighbouring seeds would begin alike
            const Example& example = AllExamples()[scattered() % AllExamples().size()];
            History history(example, Variants()[seed % Variants().size()], scattered(), isAlone);
            history.PileUp();
            m_stepsTaken += history.Run(steps, end);
        }
    }

    const testing::SwitchesRestored m_restored;
    const testing::OclSession m_devices;
    const uint32_t m_firstSeed = FromEnvironment("PIXORA_HISTORY_SEED", 1);
    std::atomic<uint32_t> m_nextSeed = m_firstSeed;
    std::atomic<int64_t> m_stepsTaken = 0;
};

TEST_F(Together, OnOneEngine) {
    RunInThreads(1);
}

// One more engine keeps changing the properties that hold for all, so that it happens within every render.
void Meddle(std::stop_token stop) {
    const Reference<IPixora2> engine = CreateEngine(&DllGetClassObject);
    for (uint32_t i = 0; !stop.stop_requested(); ++i) {
        SetProperty(*engine, PROPERTY_THREADED_KERNELS, i % 2);
        SetProperty(*engine, PROPERTY_OPENCL_LEVEL, i / 256 % 2 * 3);  // seldom, since it empties the caches
        std::this_thread::sleep_for(std::chrono::microseconds(200));
    }
}

// They share the companions, the kept pages and the OpenCL devices.
TEST_F(Together, OnTwoEnginesInTwoThreads) {
    const std::jthread meddler(Meddle);
    RunInThreads(2);
}

}  // namespace
}  // namespace pixora::host
