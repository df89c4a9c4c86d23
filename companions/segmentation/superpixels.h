// A picture cut into some thousand small pieces of nearly one colour, which end where its edges are.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "colour_planes.h"

namespace pixora::segmentation {

// Lightness, green to red and blue to yellow: equal distances look about equally large.
using LabColour = std::array<float, 3>;

inline float SquaredDistance(const LabColour& a, const LabColour& b) {
    const float dl = a[0] - b[0], da = a[1] - b[1], db = a[2] - b[2];
    return dl * dl + da * da + db * db;
}

class Superpixels {
public:
    // Pixels of one row, up to the run behind it.
    struct Run {
        int32_t left;
        int32_t piece;
    };
    struct Piece {
        LabColour colour{};  // the mean, in noise that of its likes around it
        float x = 0, y = 0;  // its middle
        int32_t nPixels = 0;
        bool bAtBorder = false;  // of the picture
    };
    // What a piece shares with a neighbour.
    struct Border {
        int32_t neighbour;
        int32_t wayBack;  // the same border, seen from there
        float length;     // in sides of a cell
        float distance;   // of the two colours, less where neighbours differ anyway
    };

    HRESULT Make(const ColourPlanes& picture);

    MVRECT Rect() const { return m_rect; }
    int32_t Side() const { return m_nSide; }  // about as long as a piece, in pixels
    const std::vector<Piece>& Pieces() const { return m_pieces; }
    std::span<const Border> Borders() const { return m_borders; }
    std::span<const int32_t> FirstBorders() const { return m_firstBorders; }  // of each piece, and the end
    std::span<const Border> BordersOf(int32_t piece) const {
        return Borders().subspan(m_firstBorders[piece], m_firstBorders[piece + 1] - m_firstBorders[piece]);
    }

    // The means of distance and of its square, along all borders.
    float MeanDistance() const { return m_meanDistance; }
    float MeanSquare() const { return m_meanSquare; }

    int32_t At(int32_t x, int32_t y) const {
        int32_t found = 0;
        ForEachRun(y, x, x + 1, [&](int32_t, int32_t, int32_t piece) { found = piece; });
        return found;
    }

    // Calls visit(left, right, piece) along a part of a row.
    template <class Visit>
    void ForEachRun(int32_t y, int32_t left, int32_t right, Visit visit) const {
        const auto end = m_runs.begin() + m_firstRuns[y + 1];
        auto run = std::upper_bound(m_runs.begin() + m_firstRuns[y], end, left,
                                    [](int32_t x, const Run& r) { return x < r.left; }) -
                   1;
        for (; run != end && run->left < right; ++run) {
            const int32_t stop = run + 1 == end ? right : std::min(right, run[1].left);
            visit(std::max(left, run->left), stop, run->piece);
        }
    }

private:
    // The first column behind a run.
    int32_t EndOf(int32_t y, size_t run) const {
        return run + 1 < m_firstRuns[y + 1] ? m_runs[run + 1].left : m_rect.right;
    }
    template <class Visit>
    void ForEachTouch(int32_t y, Visit visit) const;

    HRESULT JoinRuns(std::vector<uint32_t>& firsts) const;
    void MakePieces(std::span<const uint32_t> sets, std::span<const std::array<int32_t, 3>> colours);
    void FindBorders();
    void MeasureDistances();
    void CalmNoise();
    void CalmBusyParts();

    MVRECT m_rect;
    int32_t m_nSide = 0;
    std::vector<Run> m_runs;  // row after row
    std::vector<size_t> m_firstRuns;
    std::vector<Piece> m_pieces;
    std::vector<Border> m_borders;
    std::vector<int32_t> m_firstBorders;
    float m_meanDistance = 0, m_meanSquare = 0;
};

}  // namespace pixora::segmentation
