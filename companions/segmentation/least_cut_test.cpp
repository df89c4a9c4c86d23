/*
 * Checks FindLeastCut on small random graphs by trying every possible cut. Graph makes links in
 * the layout the function expects, and its Cost prices a cut independently of the solver. The seed
 * is fixed, so a failing trial number leads to the same graph on every run.
 */
#include "least_cut.h"

#include <gtest/gtest.h>

#include <random>

namespace pixora::segmentation {
namespace {

struct Graph {
    std::vector<int32_t> firstLinks;
    std::vector<CutLink> links;
    std::vector<int64_t> leanings;

    explicit Graph(std::minstd_rand& random, int32_t count) : leanings(count) {
        std::vector costs(count, std::vector(count, 0));
        for (int32_t a = 0; a < count; ++a) {
            leanings[a] = static_cast<int64_t>(random() % 41) - 20;
            // Symmetric, so a link and its way back exist together and cost the same; about two
            // pairs in three stay unlinked.
            for (int32_t b = 0; b < a; ++b) costs[a][b] = costs[b][a] = random() % 3 ? 0 : random() % 15 + 1;
        }
        std::vector numbers(count, std::vector(count, 0));
        for (int32_t a = 0; a < count; ++a) {
            firstLinks.push_back(static_cast<int32_t>(links.size()));
            for (int32_t b = 0; b < count; ++b) {
                numbers[a][b] = static_cast<int32_t>(links.size());
                if (costs[a][b] > 0) links.push_back({b, 0, costs[a][b]});
            }
        }
        firstLinks.push_back(static_cast<int32_t>(links.size()));
        // Needs a second pass, as the number of an opposite link may not be known until all links
        // stand.
        for (int32_t a = 0; a < count; ++a) {
            for (int32_t k = firstLinks[a]; k < firstLinks[a + 1]; ++k)
                links[k].wayBack = numbers[links[k].to][a];
        }
    }

    // Bit i of the sides tells whether node i lies inside.
    int64_t Cost(uint32_t sides) const {
        int64_t cost = 0;
        for (size_t a = 0; a < leanings.size(); ++a) {
            const bool bInside = sides >> a & 1;
            // A leaning of -7 costs 7 inside and nothing outside; 7 does the reverse.
            if (bInside == (leanings[a] < 0)) cost += std::abs(leanings[a]);
            for (int32_t k = firstLinks[a]; k < firstLinks[a + 1]; ++k)
                cost += bInside && !(sides >> links[k].to & 1) ? links[k].cost : 0;
        }
        return cost;
    }
};

TEST(LeastCut, NoOtherCutCostsLess) {
    std::minstd_rand random(5);
    for (int32_t trial = 0; trial < 300; ++trial) {
        const int32_t count = trial % 10 + 1;
        const Graph graph(random, count);
        const std::vector<uint8_t> inside = FindLeastCut(graph.firstLinks, graph.links, graph.leanings);
        uint32_t sides = 0;
        for (int32_t i = 0; i < count; ++i) sides |= inside[i] << i;
        int64_t least = graph.Cost(0);
        for (uint32_t other = 1; other < 1u << count; ++other) least = std::min(least, graph.Cost(other));
        // Costs are compared, not sides, because several cuts can tie for the least.
        ASSERT_EQ(least, graph.Cost(sides)) << trial;
    }
}

}  // namespace
}  // namespace pixora::segmentation
