#pragma once

#include <climits>

#include "least_cut.h"
#include "superpixels.h"

namespace pixora::segmentation {

struct PieceClick {
    std::vector<int32_t> pieces;  // that lie under it
    bool bSubtract = false;
    int32_t nTolerance = 25;   // more makes what it changes larger
    int32_t nReach = INT_MAX;  // how many pieces away it may change something
};

// Clicks on the pieces of a picture, which say what lies inside an object and what does not. All others
// follow by their colour, and by their ways to the clicks, which are long where they cross edges.
class PieceSelection {
public:
    explicit PieceSelection(const Superpixels& picture);

    void Forget() {
        m_seeds.assign(m_picture.Pieces().size(), Seed::None);
        m_known.clear();
    }

    // Comes before each click on the picture. inside[i] is 1 for a selected piece; earlier clicks that were
    // taken back or that it contradicts no longer count.
    void Follow(const std::vector<uint8_t>& inside);

    // Finds the pieces that change sides, and those under the click.
    HRESULT Click(const PieceClick& click, const std::vector<uint8_t>& inside, std::vector<int32_t>& changes);

private:
    enum class Seed : uint8_t { None, Inside, Outside };
    using Marks = std::vector<uint8_t>;  // one for each piece
    struct State {                       // before or after a click
        Marks inside;
        std::vector<Seed> seeds;
    };
    struct Situation {
        const PieceClick& click;
        const Marks& inside;  // before it
        Marks drawn;          // those of them that no click accounts for, as after a lasso or a brush
    };
    struct Distances {
        std::vector<float> ways;     // their lengths
        std::vector<float> edges;    // the strongest that must be crossed
        std::vector<float> colours;  // from the nearest example
    };
    struct Region {
        std::vector<int32_t> changes;
        float fSize = 0;   // the logarithm of its area
        float fMerit = 0;  // more for what a click probably means
    };
    struct Reading {
        std::vector<float> leanings;
        float fLarger = 0;  // how much more they had to favour the click for the region
        Region region;
    };

    int32_t Count() const { return static_cast<int32_t>(m_seeds.size()); }
    std::vector<int32_t> Seeds(Seed kind) const;
    Marks MarksOf(std::span<const int32_t> pieces) const;
    void ForgetContradicted(const Marks& inside);
    void Remember(const Marks& inside);
    std::vector<int32_t> ReachFrom(std::vector<int32_t> pieces, Marks among, int32_t nSteps = INT_MAX) const;
    template <class Extend>
    std::vector<float> WaysFrom(std::span<const int32_t> seeds, std::span<const int32_t> guessed,
                                float fGuess, Seed barred, Extend extend) const;
    std::vector<float> ColourDistances(std::span<const int32_t> examples) const;
    template <class Holds>
    std::vector<int32_t> Expected(Holds holds) const;
    HRESULT FindDistances(Seed side, std::span<const int32_t> expected, std::span<const int32_t> alike,
                          Distances& distances) const;
    std::vector<float> Leanings(const Situation& now, const Distances& within,
                                const Distances& without) const;
    Marks Cut(std::span<const float> leanings, float fMore) const;
    std::vector<int32_t> ChangesOf(const Situation& now, const Marks& cut) const;
    std::vector<int32_t> FindChanges(const Situation& now, std::span<const float> leanings,
                                     float fLarger) const;
    Region Judge(const Situation& now, std::span<const float> leanings, bool bGround,
                 std::vector<int32_t> changes) const;
    bool TakesIn(std::span<const int32_t> ground, std::span<const int32_t> things) const;
    HRESULT Read(const Situation& now, const Distances& within, std::span<const int32_t> outside,
                 bool bGround, Reading& reading) const;
    float ShareWith(const Marks& inside, float fPixels) const;
    float Depth(std::span<const int32_t> pieces, std::span<const int32_t> around) const;

    const Superpixels& m_picture;
    std::vector<CutLink> m_links;
    std::vector<Seed> m_seeds;
    std::vector<State> m_known;
};

}  // namespace pixora::segmentation
