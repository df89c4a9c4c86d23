/*
 * Tests the launch of kernels, the program cache and the memory pool through small kernel files
 * written beside the module. KernelFile writes such a file, launches it with OclLaunch and removes
 * it at the end. Layer() counts calls and makes chosen ones fail, so the tests can check how often
 * programs are built and what follows a failure. Where memory matters, a test runs at level 0 with
 * buffer objects and at level 3 with shared memory.
 */
#include "opencl/kernel.h"

#include <unistd.h>

#include <fstream>

#include "opencl/opencl_testing.h"
#include "runtime/kernel_testing.h"

namespace pixora {
namespace {

namespace fs = std::filesystem;
using testing::GuardedPlane;
using testing::Layer;
using testing::OclSession;

constexpr char kAdd[] = R"(
__kernel void Add(RANGE, READS(int, in), WRITES(int, out), int amount) {
    PLACE(x, y);
    ROW(out, y)[x] = ROW(in, y)[x] + amount;
})";

// A plain kernel file for as long as it lives.
class KernelFile {
public:
    explicit KernelFile(const std::string& name, const char* text = kAdd)
        : m_name(name + std::to_string(getpid()) + ".cl") {
        Write(text);
    }
    ~KernelFile() { fs::remove(Path()); }

    fs::path Path() const { return platform::g_ModuleDirectory + "OCLKernels/" + m_name; }
    void Write(const char* text) const { std::ofstream(Path()) << text; }

    HRESULT Add(CMemoryPool& pool, Plane<int32_t> in, Plane<int32_t> out, int32_t amount,
                const char* kernel = "Add") const {
        return OclGuarded("Add", [&] {
            // The false asks for the plain file, without the .ecl ending.
            OclLaunch(pool, {m_name.c_str(), kernel, false}, in.width, in.height,
                      {OclReads(in), OclWrites(out), OclValue(amount)});
        });
    }
    HRESULT Try(const OclTarget& target, const char* kernel = "Add") const {
        CMemoryPool pool(target);
        int32_t value = 1;
        // Input and output are the same integer outside the pool, so both are lent as one block.
        const HRESULT hr = Add(pool, {&value, 1, 1, 1}, {&value, 1, 1, 1}, 2, kernel);
        // Success gives 1 + 2 = 3; a failed launch must leave the host value alone.
        EXPECT_EQ(value, FAILED(hr) ? 1 : 3);
        return hr;
    }

private:
    const std::string m_name;
};

TEST(OpenCLPrograms, AreBuiltOnceForEachFileAndDevice) {
    const OclSession session;
    const KernelFile first("first"), second("second");
    const struct {
        const KernelFile& file;
        uint32_t nDevice;
        int nBuilds;
    } steps[] = {{first, 0, 1}, {first, 0, 1}, {second, 0, 2}, {first, 0, 2}, {first, 1, 3}};
    for (const auto& [file, nDevice, nBuilds] : steps) {
        EXPECT_EQ(file.Try(session.Select(0, nDevice)), S_OK);
        EXPECT_EQ(Layer().Calls()["clBuildProgram"], nBuilds);
    }
}

TEST(OpenCLPrograms, FailuresAreNotRemembered) {
    const OclSession session;
    const OclTarget target = session.Select();
    const KernelFile file("mended");
    fs::remove(file.Path());
    EXPECT_EQ(file.Try(target), PIXORA_E_OPENCL);
    // An empty file and one that does not compile.
    for (const char* const text : {"", "__kernel void Add( {"}) {
        file.Write(text);
        EXPECT_EQ(file.Try(target), PIXORA_E_OPENCL) << text;
    }
    file.Write(kAdd);
    for (const char* const entry :
         {"clCreateProgramWithSource", "clBuildProgram", "clCreateKernelsInProgram", "clGetKernelInfo"}) {
        // Each entry on the way from source to kernel fails once, with a file that is good by now.
        Layer().FailAfter(entry, 0);
        EXPECT_EQ(file.Try(target), PIXORA_E_OPENCL) << entry;
    }
    EXPECT_EQ(file.Try(target, "Unknown"), PIXORA_E_OPENCL);
    // Succeeds only if none of the failures above was kept in the cache.
    EXPECT_EQ(file.Try(target), S_OK);
}

TEST(OpenCLPrograms, ShipScrambled) {
    int nFiles = 0;
    for (const auto& file : fs::directory_iterator(platform::g_ModuleDirectory + "OCLKernels")) {
        const fs::path& path = file.path();
        if (path.extension() != ".ecl") continue;
        std::ifstream stream(path, std::ios::binary);
        // Plain kernel source would contain this word.
        EXPECT_EQ(std::string(std::istreambuf_iterator<char>(stream), {}).find("__kernel"),
                  std::string::npos);
        ++nFiles;
    }
    // Without this, a folder with no such files would pass.
    EXPECT_GE(nFiles, 2);
}

TEST(OpenCLLaunch, BlocksStayOnTheDeviceAndLentPlanesComeBack) {
    const OclSession session;
    const KernelFile file("add");
    for (const int32_t nLevel : {0, 3}) {
        CMemoryPool pool(session.Select(nLevel));
        EXPECT_EQ(pool.Target().bSharedMemory, nLevel == 3);
        GuardedPlane<int32_t> lent(67, 5, 1);
        GuardedPlane<int32_t> expected = lent.FillWithNoise(1, 1000);
        const auto block = pool.AllocPlane<int32_t>(100, 9);
        // The host has to have the block before it may fill it.
        pool.ToHost(block.first);
        std::fill_n(block.first, 900, -1);
        // A window of 67 by 5 inside the larger block, so that writes outside it would show up
        // among the -1 values.
        const Plane<int32_t> view{block.At(3, 2), 67, 5, block.stride};

        Layer().Reset();
        ASSERT_EQ(file.Add(pool, lent.View(), view, 1), S_OK);
        ASSERT_EQ(file.Add(pool, view, view, 10), S_OK);
        // The block was written and then read by two launches without a map in between.
        EXPECT_EQ(Layer().Maps(), 0);
        EXPECT_EQ(view.first[0], -1) << "the layer keeps the device's memory apart";
        // Only now does a result go to a plane outside the pool, so the host must see it on
        // return.
        ASSERT_EQ(file.Add(pool, view, lent.View(), 100), S_OK);
        pool.ToHost(view.At(66, 4));

        for (int32_t y = 0; y < 5; ++y) {
            // A sample n becomes n + 1, then n + 11 in the view and n + 111 in the lent plane.
            // Adding 100 to the view must therefore give the same as adding 111 to the noise.
            for (int32_t x = 0; x < 67; ++x) ASSERT_EQ(*view.At(x, y) + 100, expected.At(x, y) += 111);
        }
        EXPECT_EQ(lent, expected);
        // The 900 - 335 = 565 places around the window are untouched.
        EXPECT_EQ(std::count(block.first, block.first + 900, -1), 900 - 67 * 5);
    }
}

TEST(OpenCLPool, HandsOutTheSmallestBlockThatFitsAndDropsOutgrownOnes) {
    const OclSession session;
    for (const int32_t nLevel : {0, 3}) {
        const size_t nBefore = platform::PagesInUse();
        CMemoryPool pool(session.Select(nLevel));
        OclBlock large = pool.Alloc(40960), small = pool.Alloc(8192);
        const void* const pSmall = small.get();
        large.reset();
        small.reset();
        // Both blocks are free and large enough, and the smaller one is chosen. It is free again
        // at the end of this line.
        EXPECT_EQ(pool.Alloc(100).get(), pSmall);
        // Neither free block fits. The one of 40960 bytes is dropped for the new one, and the
        // small one stays.
        large = pool.Alloc(81920);
        EXPECT_EQ(platform::PagesInUse() - nBefore, 81920u + 8192);
        pool.ReleaseAll();
        // ReleaseAll frees the small block but not the one that large still holds.
        EXPECT_EQ(platform::PagesInUse() - nBefore, 81920u);
    }
}

}  // namespace
}  // namespace pixora
