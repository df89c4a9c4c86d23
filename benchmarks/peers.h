// What other libraries need for the work of our benchmarks; `./bench --peers` prints both side by side. Each
// subject has a file in this folder, which the build finds, and ends it with a list of its peers.
#pragma once

#include <functional>
#include <opencv2/core.hpp>
#include <string>

namespace pixora::peers {

constexpr int kThreads = 8;

// Enters itself into the comparison. `ours` names our benchmark, with as many of its arguments as matter.
// measure() does the same work on as many pixels and answers BestMilliseconds of it; compare() tells in a few
// words whose result is better, where that is not plain. Both throw for a result that is wrong.
struct Peer {
    Peer(
        const char* ours, const char* name, std::function<double()> measure,
        std::function<std::string()> compare = [] { return std::string(); });
};

// The fastest of several runs, after one that warms the peer up.
double BestMilliseconds(const std::function<void()>& run);

// Over the whole range of an 8-bit or 16-bit type; from 0 to 1 for floats.
cv::Mat Noise(int width, int height, int type = CV_16UC4);

}  // namespace pixora::peers
