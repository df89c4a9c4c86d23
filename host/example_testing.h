// What the trials of the examples have in common: an engine that is linked in, with a photo and its preview.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <ostream>
#include <random>

#include "example.h"
#include "pipeline/pipeline_testing.h"

namespace pixora::host {

using testing::HostPicture;

// All trials run once for each variant, on engines that it has prepared. The first is the plain one; the
// others may differ from it by the bound of an example's row.
struct Variant {
    const char* name;  // ends the names of its test suites
    void (*prepare)(IPixora2& engine);
    bool openCL = false;
};
const std::vector<Variant>& Variants();

// Makes a test SUITE.EXAMPLE for each example, in each variant.
using Trial = void (*)(const Example& example, const Variant& variant);
bool ForEachExample(const char* suite, Trial trial);

// How a render goes about its work. None of it may change a byte.
struct Way {
    int32_t workers = 1;
    int32_t blocks = 1;
    bool sideBySide = false;
    bool tied = false;  // an affinity mask, so that only workers work
    bool imageCache = false;
    bool dataCache = false;
    bool fastMask = false;
    bool regenerate = false;
    bool sharedMemory = false;  // with an OpenCL device
    InstructionSet instructions = testing::AvailableInstructionSets().back();
};
std::ostream& operator<<(std::ostream& text, const Way& way);

// The two buffers of each trial.
enum Size : int32_t { kFull, kHalf };

struct Pictures {
    static constexpr int32_t kLongerSide = 203;

    explicit Pictures(const Sample& sample, int32_t longerSide = kLongerSide);
    std::array<Picture, 2> bySize;
};

// An engine of its own with one photo.
class Desk {
public:
    Desk(const Source& full, const Source& half, const Variant& variant);
    Desk(const Pictures& pictures, const Variant& variant)
        : Desk(pictures.bySize[kFull], pictures.bySize[kHalf], variant) {}

    Editor& operator[](Size size) { return m_editors[size]; }
    IPixora2& Engine() { return *m_engine; }
    void Choose(const Way& way);

    // The list of edits as the engine holds it.
    TaskList Tasks(Size size);

    // Memory for a part of the result, or all of it. It is in the working space, where no last bit is lost.
    HostPicture Output(Size size, const MVRECT& part = {}, bool bRowsApart = false);
    HRESULT Run(Size size, const HostPicture& output, const MVRECT& part = {});
    HostPicture Render(Size size, const MVRECT& part = {}, bool bRowsApart = false);

    // Often at a border, and often thin. Of a turned crop only those at its corner equal the cut-out.
    MVRECT RandomPart(Size size, std::minstd_rand& random);

private:
    CImage& Image(Size size);

    const Reference<IPixora2> m_engine;
    Photo m_photo;
    Editor m_editors[2];
};

HostPicture CutOut(const HostPicture& whole, const MVRECT& part);

// Tells where two results differ, and by how much. Guard bytes count.
::testing::AssertionResult Same(const HostPicture& a, const HostPicture& b, int32_t bound = 0,
                                int32_t straysIn10000 = 0);

std::string Text(const MVRECT& rect);

int32_t FromEnvironment(const char* name, int32_t otherwise);

}  // namespace pixora::host
