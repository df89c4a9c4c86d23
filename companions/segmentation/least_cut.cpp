#include "least_cut.h"

#include <algorithm>

namespace pixora::segmentation {
namespace {

// The largest flow from the nodes that lean inside to those that lean outside fills the links of the least
// cut. Nodes push what they have towards the nearest place that can take it.
class Flow {
public:
    Flow(std::span<const int32_t> firstLinks, std::vector<CutLink>& links, std::vector<int64_t>& amounts)
        : m_firstLinks(firstLinks),
          m_links(links),
          m_amounts(amounts),
          m_count(static_cast<int32_t>(amounts.size())),
          m_distances(m_count),
          m_next(m_count) {}

    std::vector<uint8_t> Run() {
        do {
            MeasureDistances();
        } while (PushAll());
        std::vector<uint8_t> inside(m_count);
        for (int32_t node = 0; node < m_count; ++node) inside[node] = m_distances[node] == m_count;
        return inside;
    }

private:
    // To the nearest node that still takes something; m_count where none can be reached.
    void MeasureDistances() {
        std::ranges::fill(m_distances, m_count);
        m_queue.clear();
        for (int32_t node = 0; node < m_count; ++node) {
            if (m_amounts[node] >= 0) continue;
            m_distances[node] = 0;
            m_queue.push_back(node);
        }
        for (size_t i = 0; i < m_queue.size(); ++i) {
            const int32_t node = m_queue[i];
            for (int32_t k = m_firstLinks[node]; k < m_firstLinks[node + 1]; ++k) {
                const CutLink& link = m_links[k];
                if (m_links[link.wayBack].cost == 0 || m_distances[link.to] < m_count) continue;
                m_distances[link.to] = m_distances[node] + 1;
                m_queue.push_back(link.to);
            }
        }
    }

    // Answers false if nothing was left to push. Stops now and then, since fresh distances save detours.
    bool PushAll() {
        std::copy_n(m_firstLinks.begin(), m_count, m_next.begin());
        m_queue.clear();
        for (int32_t node = 0; node < m_count; ++node) {
            if (m_amounts[node] > 0 && m_distances[node] < m_count) m_queue.push_back(node);
        }
        if (m_queue.empty()) return false;
        int32_t raised = 0;
        for (size_t i = 0; i < m_queue.size() && raised < m_count; ++i) {
            const int32_t node = m_queue[i];
            while (m_amounts[node] > 0 && m_distances[node] < m_count) {
                if (m_next[node] < m_firstLinks[node + 1]) {
                    Push(node, m_links[m_next[node]]);
                    if (m_amounts[node] > 0) ++m_next[node];
                } else {
                    Raise(node);
                    ++raised;
                }
            }
        }
        return true;
    }

    void Push(int32_t node, CutLink& link) {
        if (link.cost == 0 || m_distances[node] != m_distances[link.to] + 1) return;
        const auto amount = static_cast<int32_t>(std::min<int64_t>(m_amounts[node], link.cost));
        link.cost -= amount;
        m_links[link.wayBack].cost += amount;
        m_amounts[node] -= amount;
        if (m_amounts[link.to] <= 0 && m_amounts[link.to] + amount > 0) m_queue.push_back(link.to);
        m_amounts[link.to] += amount;
    }

    void Raise(int32_t node) {
        int32_t nearest = m_count - 1;
        for (int32_t k = m_firstLinks[node]; k < m_firstLinks[node + 1]; ++k) {
            if (m_links[k].cost > 0) nearest = std::min(nearest, m_distances[m_links[k].to]);
        }
        m_distances[node] = nearest + 1;
        m_next[node] = m_firstLinks[node];
    }

    const std::span<const int32_t> m_firstLinks;
    std::vector<CutLink>& m_links;    // with what still fits through each
    std::vector<int64_t>& m_amounts;  // that each node has to give, or takes if negative
    const int32_t m_count;
    std::vector<int32_t> m_distances;
    std::vector<int32_t> m_next;  // the link that each node tries next
    std::vector<int32_t> m_queue;
};

}  // namespace

std::vector<uint8_t> FindLeastCut(std::span<const int32_t> firstLinks, std::vector<CutLink> links,
                                  std::vector<int64_t> leanings) {
    return Flow(firstLinks, links, leanings).Run();
}

}  // namespace pixora::segmentation
