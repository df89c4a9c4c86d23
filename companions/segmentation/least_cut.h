#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace pixora::segmentation {

// From one node of a graph to another, and how much it costs to part them.
struct CutLink {
    int32_t to;
    int32_t wayBack;  // the number of the opposite link
    int32_t cost;
};

// Divides a graph in two so that the costs add up to the least, and answers 1 for the nodes inside.
// leanings[i] is what node i costs outside less what it costs inside. The links of a node begin at its place
// in firstLinks, which has one more entry than there are nodes.
std::vector<uint8_t> FindLeastCut(std::span<const int32_t> firstLinks, std::vector<CutLink> links,
                                  std::vector<int64_t> leanings);

}  // namespace pixora::segmentation
