/*
 * Divides a picture into connected pieces of similar colour and measures how much neighbouring
 * pieces differ. Centres on a grid gather the pixels that resemble them and move to their means
 * over a few rounds; if the result is too broken up, the picture is smoothed and the centres are
 * found again. Rows are then cut into runs of one centre, touching runs are joined into sets, and
 * sets become pieces with lists of borders. Make calls these steps in a fixed order, as they read
 * members that earlier ones filled. Rows are worked on in parallel, but results are gathered by
 * index, not by who finishes first.
 */
#include "superpixels.h"

#include <cmath>
#include <cstring>
#include <limits>
#include <numeric>
#include <optional>

#include "pixel/srgb_curve.h"
#include "platform/vectors.h"
#include "runtime/check.h"
#include "runtime/each_row.h"

namespace pixora {
namespace {

// Whole numbers, so that sums do not depend on their order.
constexpr int32_t kLabUnit = 64;
// Buffers for samples and numbers are this much longer than their contents, which leaves room for
// working in whole groups of eight up to the end of a row.
constexpr int32_t kLanes = 8;
using Float8 [[gnu::vector_size(32)]] = float;
using Short8 [[gnu::vector_size(16)]] = int16_t;
using LabSamples = std::array<const int16_t*, 3>;

// A mean over the pixels gathered, so position and colour are fractions.
struct Centre {
    std::array<float, 3> colour;  // in Lab units
    float x, y;
};

}  // namespace
}  // namespace pixora

// FindNearest takes the types declared above, so they have to stay ahead of this include.
#define PIXORA_INL "superpixels.inl"
#include "runtime/instruction_sets.inl"

namespace pixora::segmentation {
namespace {

// A goal, not a limit: Cells derives the side of a cell from it, and pieces are later split off or
// merged.
constexpr int32_t kPieces = 4000;
// Five rounds move the centres. The sixth is the final assignment of pixels, done by FindRow at
// full resolution.
constexpr int32_t kRounds = 6;
constexpr float kCompactness = 10;  // the colour distance that weighs as much as the side of a cell
constexpr float kLeastSeen = 2;     // as a mean colour distance; less is no measure of what makes an edge

// More samples along the side of a cell would move its centre by less than a pixel.
constexpr int32_t kSamplesPerSide = 12;

// Turns sRGB bytes into Lab through two tables, one for the curve of the samples and one for the
// roots, so that no pixel needs a power or a cube root.
class LabTables {
public:
    LabTables() {
        for (int32_t i = 0; i < 256; ++i) m_linear[i] = static_cast<float>(DecodeSRGB(i / 255.0));
        for (int32_t i = 0; i <= kSteps; ++i) {
            const double t = static_cast<double>(i) / kSteps;
            // Below the limit a straight line replaces the root, which is too steep near 0. Black
            // gets 64 * 16 / 116 = 8.83, from which Convert makes a lightness of 116 * 8.83 - 1024
            // = 0.
            m_roots[i] =
                static_cast<float>(kLabUnit * (t > 0.008856 ? std::cbrt(t) : 7.787 * t + 16 / 116.0));
        }
    }

    std::array<int16_t, 3> Convert(uint8_t blue, uint8_t green, uint8_t red) const {
        const float b = m_linear[blue], g = m_linear[green], r = m_linear[red];
        // The weights of each sum add up to 1. This keeps the argument of Root between 0 and 1,
        // and gives grey pixels three equal roots and so no colour.
        const float x = Root(0.4339f * r + 0.3762f * g + 0.1899f * b),
                    y = Root(0.2126f * r + 0.7152f * g + 0.0722f * b),
                    z = Root(0.0177f * r + 0.1095f * g + 0.8728f * b);
        return {Whole(116 * y - 16 * kLabUnit), Whole(500 * (x - y)), Whole(200 * (y - z))};
    }

private:
    static constexpr int32_t kSteps = 4096;

    float Root(float t) const { return m_roots[static_cast<int32_t>(t * (kSteps - 1) + 0.5f)]; }
    // Fits in 16 bits: roots lie between about 8.8 and 64, so the widest value, 500 * (x - y),
    // stays below 27600 either way.
    static int16_t Whole(float value) { return static_cast<int16_t>(value); }

    std::array<float, 256> m_linear;
    std::array<float, kSteps + 1> m_roots;
};

// Some samples of a row.
class LabRow {
public:
    // Converts every step-th pixel from `first` on. The count is rounded up: a width of 10 with
    // first 1 and step 3 gives (10 - 1 + 2) / 3 = 3 samples, at 1, 4 and 7.
    void Take(const ColourPlanes& picture, int32_t y, int32_t first, int32_t step) {
        static const LabTables tables;
        const int32_t count = (picture.Rect().Width() - first + step - 1) / step;
        for (auto& samples : m_samples) samples.resize(count + kLanes);
        const uint8_t *const blue = picture.Row(0, y) + first, *const green = picture.Row(1, y) + first,
                             *const red = picture.Row(2, y) + first;
        for (int32_t i = 0; i < count; ++i) {
            const auto colour = tables.Convert(blue[step * i], green[step * i], red[step * i]);
            for (int32_t c = 0; c < 3; ++c) m_samples[c][i] = colour[c];
        }
    }
    // The pointers hold until the next Take, which may move the buffers.
    LabSamples From(int32_t i) const { return {&m_samples[0][i], &m_samples[1][i], &m_samples[2][i]}; }

private:
    std::array<std::vector<int16_t>, 3> m_samples;
};

struct ColourSums {
    std::array<int64_t, 3> colour{};
    int64_t x = 0, y = 0, count = 0;
};

// Cells of equal size, and a centre for each, which gathers the pixels around it that resemble it.
class Cells {
public:
    explicit Cells(const ColourPlanes& picture)
        : m_picture(picture), m_width(picture.Rect().Width()), m_height(picture.Rect().Height()) {
        const double area = static_cast<double>(m_width) * m_height;
        // For 4000 x 3000 pixels, 12000000 / 4000 = 3000, whose root rounds to a side of 55. That
        // makes 73 columns and 55 rows, 4015 cells. Small pictures stop at a side of 4 and get
        // fewer.
        m_side = std::max(static_cast<int32_t>(std::lround(std::sqrt(area / kPieces))), 4);
        m_columns = std::max((m_width + m_side / 2) / m_side, 1);
        m_rows = std::max((m_height + m_side / 2) / m_side, 1);
        // Multiplies squared distances in pixels, to be added to squared colour distances. With a
        // side of 55 it is (640 / 55)², about 135.
        m_weight = std::pow(kLabUnit * kCompactness / static_cast<float>(m_side), 2.0f);
    }

    const ColourPlanes& Picture() const { return m_picture; }
    int32_t Side() const { return m_side; }

    HRESULT FindCentres() {
        // A side of 55 gives a step of 4 and samples at 2, 6, 10 and so on, in both directions.
        const int32_t step = std::max(m_side / kSamplesPerSide, 1), first = step / 2;
        std::vector<LabRow> samples((m_height - first + step - 1) / step);
        CHECK_HR(ForEachRow({0, 0, 1, static_cast<int32_t>(samples.size())},
                            [&](int32_t i) { samples[i].Take(m_picture, first + step * i, first, step); }));
        // The index of the first sample at or after a place. With first 2 and step 4, place 6
        // gives 7 / 4 = 1, the sample at 6, and place 7 gives 8 / 4 = 2, the one at 10. Cells that
        // meet at a place thus share no sample and miss none.
        const auto sampleAt = [=](int32_t place) { return std::max(place - first + step - 1, 0) / step; };

        for (int32_t row = 0; row < m_rows; ++row) {
            for (int32_t column = 0; column < m_columns; ++column) {
                const int32_t x = (Left(column) + Left(column + 1)) / 2, y = (Top(row) + Top(row + 1)) / 2;
                LabRow pixel;
                // A step as wide as the picture takes just the one pixel at x.
                pixel.Take(m_picture, y, x, m_width);
                const LabSamples colour = pixel.From(0);
                m_centres.push_back({{float(*colour[0]), float(*colour[1]), float(*colour[2])},
                                     static_cast<float>(x),
                                     static_cast<float>(y)});
            }
        }

        // For each cell, one sum for each centre around it. A task writes only to the cells of its
        // own row, so no locks are needed although cells share centres.
        std::vector<std::array<ColourSums, 9>> sums(m_centres.size());
        for (int32_t round = 1; round < kRounds; ++round) {
            CHECK_HR(RunParts(m_rows, [&](int32_t row) {
                Finder finder(*this);
                for (int32_t column = 0; column < m_columns; ++column) sums[row * m_columns + column] = {};
                for (int32_t j = sampleAt(Top(row)); j < sampleAt(Top(row + 1)); ++j) {
                    for (int32_t column = 0; column < m_columns; ++column) {
                        const int32_t left = sampleAt(Left(column)), end = sampleAt(Left(column + 1));
                        const LabSamples colours = samples[j].From(left);
                        const int32_t y = first + step * j;
                        const int32_t* const nearest =
                            finder.Find(colours, column, row, end - left, first + step * left, step, y);
                        for (int32_t i = 0; i < end - left; ++i) {
                            // The index is a position in the order of ForEachAround, not the
                            // number of a centre. MoveCentres goes through the same order to find
                            // the owner.
                            ColourSums& sum = sums[row * m_columns + column][nearest[i]];
                            for (int32_t c = 0; c < 3; ++c) sum.colour[c] += colours[c][i];
                            sum.x += first + step * (left + i);
                            sum.y += y;
                            ++sum.count;
                        }
                    }
                }
                return S_OK;
            }));
            MoveCentres(sums);
        }
        return S_OK;
    }

    // Whether noise would break the pieces into crumbs, as one row of pixels in each row of cells shows.
    HRESULT IsGrainy(bool& bGrainy) const {
        constexpr int64_t kMostChanges = 4;  // in a row, for each cell; clean photos have 1 to 2.5
        std::vector<int64_t> changes(m_rows);
        CHECK_HR(RunParts(m_rows, [&](int32_t row) {
            // Looks at the middle row of each row of cells, at full resolution, which is far
            // cheaper than assigning the whole picture.
            const int32_t y = (Top(row) + Top(row + 1)) / 2;
            LabRow colours;
            colours.Take(m_picture, y, 0, 1);
            std::vector<int32_t> numbers(m_width);
            Finder(*this).FindRow(colours, y, numbers.data());
            // Counts the places where the nearest centre changes from one pixel to the next.
            for (int32_t x = 1; x < m_width; ++x) changes[row] += numbers[x] != numbers[x - 1];
            return S_OK;
        }));
        // The limit grows with the number of cells: 73 columns and 55 rows allow 4 * 73 * 55 =
        // 16060 changes.
        bGrainy = std::reduce(changes.begin(), changes.end()) > kMostChanges * m_columns * m_rows;
        return S_OK;
    }

    // Gives each pixel of a row the number of its centre.
    class Finder {
    public:
        // Holds the buffer that Find writes to, so parallel tasks need one each, and a result
        // lasts only until the next Find.
        explicit Finder(const Cells& cells) : m_cells(cells), m_nearest(cells.m_width + kLanes) {}

        // Numbers count among the centres around the cell.
        const int32_t* Find(const LabSamples& colours, int32_t column, int32_t row, int32_t count, int32_t x,
                            int32_t step, int32_t y) {
            // At the rim of the grid there are fewer than nine centres, in a corner of a larger
            // grid four, so the count is taken anew for each cell.
            m_count = 0;
            m_cells.ForEachAround(column, row, [&](int32_t centre) { m_around[m_count++] = centre; });
            std::array<const Centre*, 9> centres;
            for (int32_t i = 0; i < m_count; ++i) centres[i] = &m_cells.m_centres[m_around[i]];
            m_find(colours, count, static_cast<float>(x), static_cast<float>(step), centres.data(), m_count,
                   static_cast<float>(y), m_cells.m_weight, m_nearest.data());
            return m_nearest.data();
        }

        void FindRow(const LabRow& colours, int32_t y, int32_t* __restrict numbers) {
            // The row of cells that holds y, the inverse of Top. With 10 pixels in 3 rows Top
            // gives 0, 4 and 7; here y = 3 gives 9 / 10 = 0 and y = 4 gives 12 / 10 = 1.
            const int32_t row = static_cast<int32_t>(int64_t{y} * m_cells.m_rows / m_cells.m_height);
            for (int32_t column = 0; column < m_cells.m_columns; ++column) {
                const int32_t left = m_cells.Left(column), right = m_cells.Left(column + 1);
                const int32_t* const nearest =
                    Find(colours.From(left), column, row, right - left, left, 1, y);
                // Turns positions around the cell into numbers that hold for the whole picture, so
                // that runs in different cells can be compared.
                for (int32_t x = left; x < right; ++x) numbers[x] = m_around[nearest[x - left]];
            }
        }

    private:
        const Cells& m_cells;
        const decltype(&plain::FindNearest) m_find = INSTRUCTION_SETS(FindNearest)::Choose();
        std::array<int32_t, 9> m_around;
        int32_t m_count = 0;
        std::vector<int32_t> m_nearest;
    };

private:
    static int32_t Share(int32_t i, int32_t count, int32_t length) {
        // Rounds up, in 64 bits for the product. The last share ends exactly at the length, so the
        // cells cover the picture without gaps and differ by at most one pixel.
        return static_cast<int32_t>((int64_t{i} * length + count - 1) / count);
    }
    int32_t Left(int32_t column) const { return Share(column, m_columns, m_width); }
    int32_t Top(int32_t row) const { return Share(row, m_rows, m_height); }

    template <class Visit>
    void ForEachAround(int32_t column, int32_t row, Visit visit) const {
        // Goes row by row and skips what lies outside the grid. The sums and Finder rely on this
        // order being the same in each call.
        for (int32_t j = std::max(row - 1, 0); j <= std::min(row + 1, m_rows - 1); ++j) {
            for (int32_t i = std::max(column - 1, 0); i <= std::min(column + 1, m_columns - 1); ++i)
                visit(j * m_columns + i);
        }
    }

    void MoveCentres(const std::vector<std::array<ColourSums, 9>>& sums) {
        // Adds up what up to nine cells gathered for the same centre. This runs after the parallel
        // part, when the sums are complete.
        std::vector<ColourSums> totals(m_centres.size());
        for (int32_t cell = 0; cell < static_cast<int32_t>(sums.size()); ++cell) {
            int32_t i = 0;
            ForEachAround(cell % m_columns, cell / m_columns, [&](int32_t centre) {
                const ColourSums& part = sums[cell][i++];
                ColourSums& total = totals[centre];
                for (int32_t c = 0; c < 3; ++c) total.colour[c] += part.colour[c];
                total.x += part.x;
                total.y += part.y;
                total.count += part.count;
            });
        }
        for (size_t i = 0; i < totals.size(); ++i) {
            const ColourSums& total = totals[i];
            // A centre that no sample chose stays where it is; its mean would divide by zero.
            if (total.count == 0) continue;
            const auto mean = [&](int64_t sum) {
                return static_cast<float>(static_cast<double>(sum) / static_cast<double>(total.count));
            };
            m_centres[i] = {{mean(total.colour[0]), mean(total.colour[1]), mean(total.colour[2])},
                            mean(total.x),
                            mean(total.y)};
        }
    }

    // Only a reference, so the picture has to outlive the cells.
    const ColourPlanes& m_picture;
    const int32_t m_width, m_height;
    int32_t m_side, m_columns, m_rows;
    float m_weight;
    std::vector<Centre> m_centres;
};

// Cells whose pieces hold together. In noise they would break into crumbs, which join each other, so a grainy
// picture is smoothed first, in turn into one of two others.
HRESULT FindCells(const ColourPlanes& picture, std::array<ColourPlanes, 2>& smoothed,
                  std::optional<Cells>& cells) {
    constexpr int32_t kMostTimes = 8;
    CHECK_HR(cells.emplace(picture).FindCentres());
    // Stops after eight smoothings even if the last result is still grainy, so noise cannot keep
    // it going.
    for (int32_t i = 0; i < kMostTimes; ++i) {
        bool bGrainy = false;
        CHECK_HR(cells->IsGrainy(bGrainy));
        if (!bGrainy) break;
        // Smoothing reads the picture of the present cells, so the result must go into the other
        // one. The pictures belong to the caller, since the cells that remain refer to one of
        // them.
        ColourPlanes& smoother = smoothed[i % 2];
        CHECK_HR(smoother.TakeSmoothed(cells->Picture(), picture.Rect()));
        CHECK_HR(cells.emplace(smoother).FindCentres());
    }
    return S_OK;
}

using Run = Superpixels::Run;
using RunColour = std::array<int32_t, 3>;  // the sum of its pixels

// The runs of some neighbouring rows, filled by one task. rowEnds counts within the band and is
// shifted when the bands are put together.
struct Band {
    std::vector<Run> runs;
    std::vector<RunColour> colours;
    std::vector<size_t> rowEnds;
};

// Numbers 5 5 5 7 7 become two runs, one from 0 with 5 and one from 3 with 7. Where a run ends is
// not stored, as the next one starts there.
void AddRuns(const LabRow& colours, std::span<const int32_t> numbers, Band& band) {
    const LabSamples samples = colours.From(0);
    const int32_t width = static_cast<int32_t>(numbers.size());
    for (int32_t x = 0; x < width;) {
        const int32_t left = x, number = numbers[x];
        RunColour sums{};
        for (; x < width && numbers[x] == number; ++x) {
            for (int32_t c = 0; c < 3; ++c) sums[c] += samples[c][x];
        }
        band.runs.push_back({left, number});
        band.colours.push_back(sums);
    }
    band.rowEnds.push_back(band.runs.size());
}

// Cuts the rows into runs, which have the numbers of their centres for pieces.
HRESULT FindRuns(const Cells& cells, std::vector<Run>& runs, std::vector<size_t>& firstRuns,
                 std::vector<RunColour>& colours) {
    const MVRECT rect = cells.Picture().Rect();
    std::vector<Band> bands(RegionPartCount());
    // Bands are kept by index, so joining them below gives the runs in reading order whichever
    // finishes first.
    CHECK_HR(ForEachBand(rect, static_cast<int32_t>(bands.size()), [&](const MVRECT& rows, int32_t index) {
        Cells::Finder finder(cells);
        LabRow samples;
        std::vector<int32_t> numbers(rect.Width());
        for (int32_t y = rows.top; y < rows.bottom; ++y) {
            samples.Take(cells.Picture(), y, 0, 1);
            finder.FindRow(samples, y, numbers.data());
            AddRuns(samples, numbers, bands[index]);
        }
        return S_OK;
    }));
    size_t count = 0;
    for (const Band& band : bands) count += band.runs.size();
    runs.clear();
    runs.reserve(count);
    colours.reserve(count);
    firstRuns.assign(1, 0);
    for (const Band& band : bands) {
        // The shift is the count before this band, so this has to come ahead of the insert. Row
        // ends 2, 5 in one band and 3 in the next give 0, 2, 5, 8, and row y owns the runs from
        // entry y up to entry y + 1.
        for (const size_t end : band.rowEnds) firstRuns.push_back(runs.size() + end);
        runs.insert(runs.end(), band.runs.begin(), band.runs.end());
        colours.insert(colours.end(), band.colours.begin(), band.colours.end());
    }
    return S_OK;
}

// Sets of runs, each named by its first.
class RunSets {
public:
    explicit RunSets(size_t count) : m_parents(count) { std::iota(m_parents.begin(), m_parents.end(), 0); }

    // Shortens the path as it climbs, so later searches are quicker. This writes to the parents
    // even though it looks like a mere question.
    uint32_t Find(uint32_t run) {
        while (m_parents[run] != run) run = m_parents[run] = m_parents[m_parents[run]];
        return run;
    }
    void Join(uint32_t a, uint32_t b) {
        a = Find(a);
        b = Find(b);
        // The lower root wins, so a set is named by its first run in reading order. MakePieces
        // needs this to meet the name before the other members.
        m_parents[std::max(a, b)] = std::min(a, b);
    }

private:
    std::vector<uint32_t> m_parents;
};

// Weighs by length, so many short borders do not outvote a long one. Without borders the result is
// 0.
template <class Measure>
float MeanAlong(std::span<const Superpixels::Border> borders, Measure measure) {
    double sum = 0, length = 0;
    for (const auto& border : borders) {
        sum += double{border.length} * measure(border);
        length += border.length;
    }
    return length > 0 ? static_cast<float>(sum / length) : 0;
}

}  // namespace

HRESULT Superpixels::Make(const ColourPlanes& picture) {
    // Declared before the cells, which may refer to one of these and so must be destroyed first.
    std::array<ColourPlanes, 2> smoothed;
    std::optional<Cells> cells;
    CHECK_HR(FindCells(picture, smoothed, cells));
    m_rect = picture.Rect();
    m_nSide = cells->Side();
    std::vector<RunColour> colours;
    CHECK_HR(FindRuns(*cells, m_runs, m_firstRuns, colours));
    std::vector<uint32_t> sets;
    CHECK_HR(JoinRuns(sets));
    MakePieces(sets, colours);
    FindBorders();
    MeasureDistances();
    // The cells refer to another picture only if smoothing was needed, so comparing addresses
    // tells whether there was noise.
    const bool bGrainy = &cells->Picture() != &picture;
    if (bGrainy) CalmNoise();
    CalmBusyParts();
    return S_OK;
}

// Calls visit(above, below, pixels) for the runs of a row and the one above it that touch.
template <class Visit>
void Superpixels::ForEachTouch(int32_t y, Visit visit) const {
    // Walks both rows at once, from one end of a run to the next; y must be at least 1. Ends 3, 8
    // above and 5, 8 below give stretches of 3, 2 and 3 pixels. Where both end together both move
    // on, so runs that meet only at a corner do not touch.
    size_t above = m_firstRuns[y - 1], below = m_firstRuns[y];
    for (int32_t x = 0; x < m_rect.right;) {
        const int32_t endAbove = EndOf(y - 1, above), endBelow = EndOf(y, below);
        const int32_t end = std::min(endAbove, endBelow);
        visit(above, below, end - x);
        above += endAbove == end;
        below += endBelow == end;
        x = end;
    }
}

// Names for each run the first of those that it is connected with and shares a centre with.
HRESULT Superpixels::JoinRuns(std::vector<uint32_t>& firsts) const {
    RunSets sets(m_runs.size());
    const auto joinRow = [&](int32_t y) {
        ForEachTouch(y, [&](size_t above, size_t below, int32_t) {
            if (m_runs[above].piece == m_runs[below].piece) sets.Join(above, below);
        });
    };
    // Sets of different bands have no runs in common, until the seams join them.
    const int32_t bandCount = RegionPartCount();
    CHECK_HR(ForEachBand(m_rect, bandCount, [&](const MVRECT& rows, int32_t) {
        // The first row of a band is left out, since joining it would change sets of the band
        // above while another task works on them.
        for (int32_t y = rows.top + 1; y < rows.bottom; ++y) joinRow(y);
        return S_OK;
    }));
    for (int32_t i = 1; i < bandCount; ++i) {
        // Has to split by the same count as above, or a seam would be missed. With fewer rows than
        // bands some are empty and have none.
        const MVRECT rows = SplitRows(m_rect, i, bandCount);
        if (!rows.IsEmpty() && rows.top > 0) joinRow(rows.top);
    }
    firsts.resize(m_runs.size());
    // Only after the last join is a name final. A run is the first of its set exactly if it is
    // named by itself.
    for (uint32_t run = 0; run < firsts.size(); ++run) firsts[run] = sets.Find(run);
    return S_OK;
}

// A set too small for a piece joins the one left of its first pixel, or else above it.
void Superpixels::MakePieces(std::span<const uint32_t> sets, std::span<const RunColour> colours) {
    const int32_t width = m_rect.Width(), height = m_rect.Height();
    std::vector<int32_t> sizes(m_runs.size());
    for (int32_t y = 0; y < height; ++y) {
        for (size_t run = m_firstRuns[y]; run < m_firstRuns[y + 1]; ++run)
            sizes[sets[run]] += EndOf(y, run) - m_runs[run].left;
    }
    // A fifth of a cell: 55 * 55 / 5 = 605 pixels.
    const int32_t smallest = m_nSide * m_nSide / 5;
    std::vector<ColourSums> sums;
    m_pieces.clear();
    for (int32_t y = 0; y < height; ++y) {
        for (size_t run = m_firstRuns[y]; run < m_firstRuns[y + 1]; ++run) {
            const int32_t left = m_runs[run].left, right = EndOf(y, run);
            int32_t& piece = m_runs[run].piece;
            // The piece field still holds the number of a centre and is overwritten here in
            // reading order. The first run of a set comes before its others, so its piece is
            // already known when they ask for it.
            if (sets[run] != run) {
                piece = m_runs[sets[run]].piece;
            } else if (sizes[run] >= smallest || run == 0) {
                // Run 0 becomes a piece whatever its size, since it has nothing to its left or
                // above it to join.
                piece = static_cast<int32_t>(m_pieces.size());
                m_pieces.emplace_back();
                sums.emplace_back();
            } else if (left > 0) {
                piece = m_runs[run - 1].piece;
            } else {
                piece = m_runs[m_firstRuns[y - 1]].piece;
            }
            m_pieces[piece].nPixels += right - left;
            m_pieces[piece].bAtBorder |= left == 0 || right == width || y == 0 || y == height - 1;
            for (int32_t c = 0; c < 3; ++c) sums[piece].colour[c] += colours[run][c];
            // The sum of the columns of a run: 2 to 4 gives 3 * (2 + 5 - 1) / 2 = 9. The product
            // is even for any length, so the division is exact.
            sums[piece].x += int64_t{right - left} * (left + right - 1) / 2;
            sums[piece].y += int64_t{right - left} * y;
        }
    }
    for (size_t i = 0; i < m_pieces.size(); ++i) {
        Piece& piece = m_pieces[i];
        const auto mean = [&](int64_t sum) {
            return static_cast<float>(static_cast<double>(sum) / piece.nPixels);
        };
        // Sums were in Lab units; from here on colours are in plain Lab.
        for (int32_t c = 0; c < 3; ++c) piece.colour[c] = mean(sums[i].colour[c]) / kLabUnit;
        piece.x = mean(sums[i].x);
        piece.y = mean(sums[i].y);
    }
}

// Counts the shared pixel sides of each pair of pieces, then lays out the borders of all pieces in
// one array, with m_firstBorders telling where those of each begin.
void Superpixels::FindBorders() {
    struct Shared {
        int32_t neighbour;
        int32_t pixels;
    };
    std::vector<std::vector<Shared>> shared(m_pieces.size());  // with the neighbours of higher number
    const auto add = [&](int32_t a, int32_t b, int32_t pixels) {
        // Runs side by side can belong to one piece, once small sets have joined their neighbours.
        if (a == b) return;
        std::vector<Shared>& list = shared[std::min(a, b)];
        const int32_t neighbour = std::max(a, b);
        const auto known = std::ranges::find(list, neighbour, &Shared::neighbour);
        if (known == list.end()) {
            list.push_back({neighbour, pixels});
        } else {
            known->pixels += pixels;
        }
    };
    for (int32_t y = 0; y < m_rect.bottom; ++y) {
        for (size_t run = m_firstRuns[y] + 1; run < m_firstRuns[y + 1]; ++run)
            add(m_runs[run - 1].piece, m_runs[run].piece, 1);
        if (y == 0) continue;
        ForEachTouch(y, [&](size_t above, size_t below, int32_t pixels) {
            add(m_runs[above].piece, m_runs[below].piece, pixels);
        });
    }

    // Counts are stored one place further on, so that the running sum turns them into starts: 2, 1
    // and 1 borders become 0, 2, 3, 4.
    m_firstBorders.assign(m_pieces.size() + 1, 0);
    for (size_t piece = 0; piece < shared.size(); ++piece) {
        std::ranges::sort(shared[piece], {}, &Shared::neighbour);
        m_firstBorders[piece + 1] += static_cast<int32_t>(shared[piece].size());
        for (const Shared& s : shared[piece]) ++m_firstBorders[s.neighbour + 1];
    }
    std::partial_sum(m_firstBorders.begin(), m_firstBorders.end(), m_firstBorders.begin());
    m_borders.resize(m_firstBorders.back());
    std::vector<int32_t> next(m_firstBorders.begin(), m_firstBorders.end() - 1);
    for (int32_t piece = 0; piece < static_cast<int32_t>(shared.size()); ++piece) {
        for (const auto& [neighbour, length] : shared[piece]) {
            const float share = static_cast<float>(length) / m_nSide;
            // A border is stored twice, once for either piece, and both entries hold the index of
            // the other. Going through the pieces in order fills the lists by rising neighbour.
            const int32_t here = next[piece]++, there = next[neighbour]++;
            // Length is in sides of a cell, so 110 pixels at a side of 55 are 2. The distance
            // stays 0 until MeasureDistances fills it in.
            m_borders[here] = {neighbour, there, share, 0};
            m_borders[there] = {piece, here, share, 0};
        }
    }
}

// Has to run again whenever the colours of pieces change. It writes over the distances, so it must
// not follow CalmBusyParts, whose scaling would be lost.
void Superpixels::MeasureDistances() {
    for (size_t i = 0; i < m_pieces.size(); ++i) {
        for (int32_t k = m_firstBorders[i]; k < m_firstBorders[i + 1]; ++k) {
            const LabColour& neighbour = m_pieces[m_borders[k].neighbour].colour;
            m_borders[k].distance = std::sqrt(SquaredDistance(m_pieces[i].colour, neighbour));
        }
    }
}

// Strong noise leaves differences between pieces that have one colour. Mixes the colours of neighbours,
// hardly where they differ far more than most.
void Superpixels::CalmNoise() {
    constexpr int32_t kRounds = 2;
    for (int32_t round = 0; round < kRounds && !m_borders.empty(); ++round) {
        std::vector<float> distances;
        for (const Border& border : m_borders) distances.push_back(border.distance);
        const auto middle = distances.begin() + distances.size() / 2;
        // Puts the median in its place without sorting the rest, so it can be read only after
        // this.
        std::ranges::nth_element(distances, middle);
        // The small addend keeps the division below from being one by zero when more than half of
        // the distances are 0.
        const float usual = 2 * *middle + 1e-3f;

        std::vector<LabColour> colours;
        for (size_t i = 0; i < m_pieces.size(); ++i) {
            LabColour sum = m_pieces[i].colour;
            float weights = 1;
            for (const Border& border : BordersOf(static_cast<int32_t>(i))) {
                // Falls quickly with distance: at the median the weight is about exp(-1/4) = 0.78,
                // at four times the median about exp(-4) = 0.02, so clear edges stay.
                const float weight = std::exp(-std::pow(border.distance / usual, 2.0f));
                for (size_t c = 0; c < sum.size(); ++c)
                    sum[c] += weight * m_pieces[border.neighbour].colour[c];
                weights += weight;
            }
            colours.push_back({sum[0] / weights, sum[1] / weights, sum[2] / weights});
        }
        // Written back only when the round is done, so a mix never includes colours already mixed
        // in the same round.
        for (size_t i = 0; i < m_pieces.size(); ++i) m_pieces[i].colour = colours[i];
        MeasureDistances();
    }
}

// Among leaves or in fur, neighbours differ without an edge between them.
void Superpixels::CalmBusyParts() {
    const auto distance = [](const Border& border) { return border.distance; };
    // The lower limit keeps an even picture from dividing by zero and from having its faint
    // differences blown up.
    const float mean = std::max(MeanAlong(m_borders, distance), kLeastSeen);
    // Measured for all pieces before any distance changes, or the result would depend on the order
    // of the pieces.
    std::vector<float> around(m_pieces.size());
    for (size_t i = 0; i < around.size(); ++i)
        around[i] = MeanAlong(BordersOf(static_cast<int32_t>(i)), distance);
    for (size_t i = 0; i < around.size(); ++i) {
        // The factor is 2 where the surroundings are even, 0.67 where they are as usual and 0.29
        // where they differ three times as much. The quieter side decides, so the outline of a
        // busy thing against a plain ground is not weakened, and both entries of a border stay
        // equal.
        for (int32_t k = m_firstBorders[i]; k < m_firstBorders[i + 1]; ++k)
            m_borders[k].distance *= mean / (mean / 2 + std::min(around[i], around[m_borders[k].neighbour]));
    }
    // Taken after the scaling, so that both means match the distances now stored. Only the plain
    // mean has a lower limit; the mean square can be 0.
    m_meanDistance = std::max(MeanAlong(m_borders, distance), kLeastSeen);
    m_meanSquare =
        MeanAlong(m_borders, [](const Border& border) { return border.distance * border.distance; });
}

}  // namespace pixora::segmentation
