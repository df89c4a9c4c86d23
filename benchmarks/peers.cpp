// `peers [NAME]` measures the peers of the benchmarks whose name contains NAME, and prints a line for each:
// our benchmark, the peer, its milliseconds and how the results compare, parted by tabs.
#include "peers.h"

#include <malloc.h>

#include <algorithm>
#include <chrono>
#include <climits>
#include <cstdio>
#include <cstring>
#include <exception>
#include <utility>
#include <vector>

namespace pixora::peers {
namespace {

struct Entry {
    const char* ours;
    const char* name;
    std::function<double()> measure;
    std::function<std::string()> compare;
};

std::vector<Entry>& Entries() {
    static std::vector<Entry> entries;
    return entries;
}

// Left alone, the C library hands each freed picture back to the system until it has seen a larger one, and a
// peer would spend most of its time on fresh pages.
void KeepFreedMemory() {
    constexpr int kLargestThreshold = 32 << 20;
    mallopt(M_MMAP_THRESHOLD, kLargestThreshold);
    mallopt(M_MMAP_MAX, 0);
    mallopt(M_TRIM_THRESHOLD, INT_MAX);
}

}  // namespace

Peer::Peer(const char* ours, const char* name, std::function<double()> measure,
           std::function<std::string()> compare) {
    Entries().push_back({ours, name, std::move(measure), std::move(compare)});
}

double BestMilliseconds(const std::function<void()>& run) {
    using Clock = std::chrono::steady_clock;
    run();
    auto best = Clock::duration::max();
    const auto end = Clock::now() + std::chrono::seconds(1);
    for (int runs = 0; runs < 3 || Clock::now() < end; ++runs) {
        const auto start = Clock::now();
        run();
        best = std::min(best, Clock::now() - start);
    }
    return std::chrono::duration<double, std::milli>(best).count();
}

cv::Mat Noise(int width, int height, int type) {
    cv::Mat picture(height, width, type);
    const double end = picture.depth() == CV_8U ? 256 : picture.depth() == CV_16U ? 65536 : 1;
    cv::randu(picture, cv::Scalar::all(0), cv::Scalar::all(end));
    return picture;
}

}  // namespace pixora::peers

int main(int count, char** arguments) {
    using namespace pixora::peers;
    KeepFreedMemory();
    cv::setNumThreads(kThreads);
    int status = 0;
    for (const Entry& peer : Entries()) {
        if (count > 1 && !std::strstr(peer.ours, arguments[1])) continue;
        try {
            const double milliseconds = peer.measure();
            std::printf("%s\t%s\t%f\t%s\n", peer.ours, peer.name, milliseconds, peer.compare().c_str());
        } catch (const std::exception& error) {
            std::fprintf(stderr, "%s beside %s: %s\n", peer.name, peer.ours, error.what());
            status = 1;
        }
    }
    return status;
}
