/*
 * Builds the tables that tell what a tone slider does to every sample. Each slider has ten fitted
 * curves, five for steps up and five for steps down, and each curve is pieced together from up to
 * four segments. The constructor evaluates the curves in order and packs each with its
 * predecessor, so that amounts between two steps can be blended from one entry. Get keeps one
 * finished set for each slider and boundary behind a lock; Fill writes the response to one amount
 * into a caller's table.
 */
#include "effects/tone/amount_tables.h"

#include <algorithm>
#include <array>
#include <map>
#include <mutex>
#include <numeric>
#include <utility>

#include "runtime/saturate.h"

namespace pixora {
namespace {

// A fitted function of the sample, both as fractions of the boundary.
struct Segment {
    // Decides how the coefficients are read. A polynomial uses all six, two exponentials use four,
    // a power uses three.
    enum { Polynomial, Exponentials, Power } form;
    double dLast;  // the last sample that it covers
    std::array<double, 6> c;

    // Takes and returns fractions of the boundary. The result may lie below 0 or above 1; Evaluate
    // cuts it.
    double operator()(double x) const {
        switch (form) {
            // Horner's scheme, with the coefficient of the highest power first: each step
            // multiplies the sum by x and adds the next one.
            case Polynomial:
                return std::accumulate(c.begin(), c.end(), 0.0,
                                       [x](double sum, double a) { return sum * x + a; });
            case Exponentials:
                return c[0] * std::exp(c[1] * x) + c[2] * std::exp(c[3] * x);
            default:
                return c[0] * std::pow(x, c[1]) + c[2];
        }
    }
};

constexpr Segment Quintic(double last, double a5, double a4, double a3, double a2, double a1, double a0) {
    return {Segment::Polynomial, last, {a5, a4, a3, a2, a1, a0}};
}
// The leading 0 lets quartics share the polynomial form, whose six places are all read.
constexpr Segment Quartic(double last, double a4, double a3, double a2, double a1, double a0) {
    return Quintic(last, 0, a4, a3, a2, a1, a0);
}
// a·e^(bx) + c·e^(dx)
constexpr Segment Exponentials(double last, double a, double b, double c, double d) {
    return {Segment::Exponentials, last, {a, b, c, d}};
}
// a·x^p + c
constexpr Segment Power(double last, double a, double p, double c) {
    return {Segment::Power, last, {a, p, c}};
}
// All powers have the coefficient 0, so the value is 1 for any sample.
constexpr Segment White() {
    return Quartic(1, 0, 0, 0, 0, 1);
}

// The end of a segment whose successor starts at a sample of 65535.
constexpr double Before(int32_t nSample) {
    // Half a sample below the start, so that cutting off the fraction gives the sample before it
    // even after small floating-point errors: Before(620) · 65535 is 619.5, hence 619. With a
    // boundary of 255 the same limit gives 2.41, hence 2.
    return (nSample - 0.5) / 65535;
}

// The last segment ends at 1.
using Fit = std::array<Segment, 4>;

// Five steps up, then five down, the smallest first.
using Fits = Fit[2 * AmountTables::kSteps];

// Steps up darken, steps down brighten. The curves up start below 0, which makes the darkest
// samples black: at the first step sample 0 would get -0.001922 · 65535, about -126, and becomes
// 0. Those down have no constant term at the start and so keep 0 at 0.
constexpr Fits kBlackPoint = {
    {{Quartic(0.01964, -59650, 3070, -53.77, 1.242, -0.001922),
      Quartic(0.5011, 0.223, -0.3573, 0.2294, 0.9416, -0.002466),
      Quartic(1, -0.01299, 0.03386, -0.03788, 1.032, -0.01499)}},
    {{Quartic(0.021838, -141600, 7745, -149.1, 1.902, -0.005627),
      Quartic(0.4762, 0.303, -0.5901, 0.4438, 0.8769, -0.006096),
      Quartic(1, -0.03044, 0.077, -0.08378, 1.071, -0.03378)}},
    {{Quartic(0.05869, -2159, 273.9, -7.387, 0.5988, -0.004305),
      Quartic(0.4786, -1.311, 0.9977, 0.06068, 0.8687, -0.01623),
      Quartic(1, -0.0584, 0.1416, -0.1505, 1.134, -0.0667)}},
    {{Quartic(0.09088, -356.7, 58.39, 1.303, 0.1852, -0.003869),
      Quartic(0.4871, -3.428, 3.164, -0.4519, 0.8333, -0.03092),
      Quartic(1, -0.0898, 0.2022, -0.2061, 1.214, -0.1203)}},
    {{Quartic(0.09442, -817, 255.8, -25.61, 1.27, -0.02489),
      Quartic(0.4996, -4.483, 4.249, -0.3623, 0.5797, -0.03763),
      Quartic(1, -0.1157, 0.1881, -0.1423, 1.276, -0.2061)}},
    {{Quartic(0.009663, -274100, 4968, -21.51, 1.16, 0),
      Quartic(0.22689, -11.18, 6.127, -1.354, 1.189, -0.000075),
      Quartic(1, -0.0674, 0.2198, -0.2384, 1.079, 0.007)}},
    {{Quartic(0.009454, -447800, 7591, -24.42, 1.273, 0),
      Quartic(0.21959, -28.56, 15.1, -3.176, 1.409, -0.00036),
      Quartic(1, -0.08405, 0.3038, -0.3451, 1.105, 0.02035)}},
    {{Quartic(0.00952, -615600, 9729, -19.54, 1.393, 0),
      Quartic(0.21513, -51.92, 26.92, -5.476, 1.659, -0.000492),
      Quartic(1, -0.1204, 0.4285, -0.4776, 1.136, 0.0335)}},
    {{Quartic(0.009412, -809800, 11700, -6.833, 1.503, 0),
      Quartic(0.20788, -80.48, 41.17, -8.212, 1.937, -0.0005961),
      Quartic(1, -0.1485, 0.5262, -0.5783, 1.153, 0.0476)}},
    {{Quartic(0.00986, -935100, 11550, 25.2, 1.617, 0),
      Quartic(0.19689, -112.2, 56.95, -11.27, 2.237, -0.0003877),
      Quartic(1, -0.1709, 0.6028, -0.6529, 1.159, 0.062)}},
};

// Each step up reaches white earlier, from 0.98 of the range at the first to 0.65 at the fifth.
// There 0.65 · 65535 is 42597.75, so 42597 is the last sample on the curve and 42598 is the first
// to become 65535. The steps down need no such end.
constexpr Fits kWhitePoint = {
    {{Quartic(0.05229, 64.92, -7.93, 0.5197, 1, 0),
      Quartic(0.24185, -0.6831, 0.003414, 0.1765, 1.004, 0.00008544),
      Quartic(0.98, -0.4486, 0.8606, -0.5952, 1.223, -0.02067), White()}},
    {{Quartic(0.05369, 148.9, -22.74, 1.723, 0.9988, 0),
      Quartic(0.24186, -0.09022, -1.501, 0.9195, 0.9859, 0.0009597),
      Quartic(0.95, -0.8496, 1.444, -0.9267, 1.413, -0.03341), White()}},
    {{Quartic(0.0525, 454, -63.46, 4.367, 0.9954, 0),
      Quartic(0.24469, 7.466, -8.829, 3.305, 0.8802, 0.004462),
      Quartic(0.85, -1.47, 2.22, -1.397, 1.73, -0.05179), White()}},
    {{Quartic(0.05116, 1110, -149.7, 9.879, 0.9866, 0),
      Quartic(0.25374, 37.73, -33.02, 9.783, 0.567, 0.01344),
      Quartic(0.75, -1.975, 2.473, -1.699, 2.151, -0.06448), White()}},
    {{Quartic(0.04813, 2684, -348.2, 22.01, 0.9658, 0),
      Quartic(0.25544, 106.7, -83.82, 21.57, 0.2077, 0.02186),
      Quartic(0.65, -4.317, 5.274, -3.934, 3.227, -0.09757), White()}},
    {{Quartic(0.568, -0.4646, 0.708, -0.3256, 0.9837, 0), Quartic(1, 0.7661, -1.766, 1.642, 0.2516, 0.1063)}},
    {{Quartic(0.5728, -0.7079, 1.119, -0.5705, 0.9804, 0),
      Quartic(1, 2.3991, -5.746, 5.368, -1.381, 0.3599)}},
    {{Quartic(0.5987, -0.8092, 1.283, -0.7163, 0.9822, 0), Quartic(1, 5.676, -14.09, 13.34, -4.838, 0.912)}},
    {{Quartic(0.5698, -0.87, 1.32, -0.7842, 0.9845, 0), Quartic(1, 11.825, -30.38, 29.33, -11.82, 2.045)}},
    {{Quartic(0.5956, -0.9618, 1.349, -0.8152, 0.9864, 0), Quartic(1, 22.306, -59.01, 58.18, -24.63, 4.154)}},
};

// In the first segment of each curve the two factors are opposite numbers, so the terms cancel at
// sample 0 and black stays black. Keep them paired when changing one.
constexpr Fits kAutoExposure = {
    {{Exponentials(0.009123, 0.2221, 38.34, -0.2221, 29.72),
      Exponentials(0.11173, 0.1585, 6.372, -0.1606, -11.84),
      Exponentials(0.8026, 0.8065, 0.2708, -0.7827, -3.141),
      Exponentials(1, 41, -0.8493, -41.1596, -0.9119)}},
    {{Exponentials(0.00662, 1.184, 38.05, -1.184, 33.61),
      Exponentials(0.20721, 0.8144, -0.01532, -0.8221, -9.851),
      Exponentials(0.8233, 0.8808, 0.1452, -0.662, -5.713),
      Exponentials(1, 0.9346, 0.067744, -391.8, -15.1)}},
    {{Exponentials(0.1, 0.6308, 2.21, -0.6308, -33.88), Exponentials(1, 0.9651, 0.03594, -0.474113, -8.479)}},
    {{Exponentials(0.05, 0.7447, 1.845, -0.7447, -76.39),
      Exponentials(1, 0.9779, 0.0227, -0.408954, -16.56)}},
    {{Exponentials(0.05, 0.8467, 2.144, -0.8467, -151), Exponentials(1, 0.9947, 0.00545, -0.156104, -21.64)}},
    {{Exponentials(0.8, 0.07856, 2.481, -0.07856, -2.102), Power(1, 0.5768, 6.54435, 0.4232)}},
    {{Exponentials(0.8, 0.02122, 3.108, -0.02122, -3.82), Power(1, 0.3614, 7.7214, 0.1895)}},
    {{Exponentials(0.9, 0.006612, 3.44, -0.006612, -6.527), Power(1, 0.1402, 15.2998, 0.1182)}},
    {{Exponentials(0.9, 0.002375, 3.521, -0.002375, -20.69), Power(1, 0.05715, 16.3462, 0.04627)}},
    {{Exponentials(0.9, 0.001291, 3.054, -0.001291, -19.67), Power(1, 0.02243, 19.2977, 0.01723)}},
};

// Most limits are given as 16-bit samples where the next segment takes over. One step down still
// keeps full white, as 0.3039 + 0.6961 = 1. Further down white falls too: at three steps 0.1402 +
// 0.1182 = 0.2584, or about 16934 of 65535.
constexpr Fits kExposure = {
    {{Exponentials(Before(620), 0.2221, 38.34, -0.2221, 29.72),
      Quartic(Before(9980), -303.7, 83.2, -9.409, 2.923, -0.001888),
      Quartic(Before(39977), -2.925, 6.389, -5.727, 3.182, -0.01721),
      Quartic(1, 0.0551, -0.2138, -0.2879, 1.181, 0.2656)}},
    {{Exponentials(Before(368), 4.156, 147.5, -4.156, 146.8),
      Quartic(Before(7891), 11.64, 54.8, -32.81, 7.846, -0.005718),
      Quintic(Before(43581), 12.53, -32.44, 33.13, -17.33, 5.206, 0.1345),
      Quartic(1, 2.181, -7.121, 8.449, -4.183, 1.674)}},
    {{Exponentials(Before(369), 15.52, 137.7, -15.52, 137.2),
      Quartic(Before(5237), -10960, 3179, -371.9, 24.28, -0.03081),
      Quartic(Before(22938), -67.49, 77.35, -33.7, 6.997, 0.3292),
      Quartic(1, -0.22281, 0.8164, -1.164, 0.7784, 0.792)}},
    {{Exponentials(Before(556), 340.2, 5.692, -340.2, 5.569),
      Exponentials(Before(5638), 0.7585, 1.929, -0.6872, -64.14),
      Exponentials(Before(23285), 0.9535, 0.09734, -0.4329, -21.37),
      Exponentials(1, 0.99601, 0.004279, -0.07897, -5.628)}},
    {{Exponentials(Before(307), 311.7, 60.83, -311.7, 60.61),
      Exponentials(Before(1877), 0.8228, 2.849, -0.8568, -158.6),
      Exponentials(Before(11075), 0.9674, 0.1429, -0.3493, -48.24),
      Exponentials(1, 0.99795, 0.002145, -0.03741, -9.616)}},
    {{Exponentials(Before(317), 0.003553, 80.81, -0.003553, -60.05),
      Exponentials(Before(4859), 0.009524, 15.42, -0.0088, -28.46),
      Quartic(Before(62062), 0.602, -0.3705, 0.4174, 0.2884, 0.005265), Power(1, 0.3039, 16.15, 0.6961)}},
    {{Quartic(Before(492), 502700, -10970, 73.11, 0.1094, 0),
      Quartic(Before(7159), -162.1, 38.85, -3.051, 0.2158, 0.0004328),
      Quartic(Before(61263), 0.9478, -1.076, 0.6086, 0.02983, 0.005906), Power(1, 0.2535, 13.17, 0.3061)}},
    {{Quartic(Before(463), 267400, -6721, 53.82, -0.01574, 0),
      Quartic(Before(7861), -82.14, 21.69, -2.055, 0.1304, 4.506e-05),
      Quartic(Before(59899), 0.5135, -0.6408, 0.3655, -0.02199, 0.004927), Power(1, 0.1402, 13.66, 0.1182)}},
    {{Quartic(Before(554), 11460, -791.9, 12.04, 0.0003012, -4.245e-06),
      Quartic(Before(7134), -51.77, 12.3, -1.102, 0.06992, -8.066e-05),
      Quartic(Before(60063), 0.1998, -0.2257, 0.1137, -0.002069, 0.00221),
      Power(1, 0.05693, 14.02, 0.04627)}},
    {{Quartic(Before(1007), 9751, -337.1, 4.241, -0.0001655, -8.754e-06),
      Quartic(Before(6059), -3.135, 1.477, -0.2404, 0.02871, -7.902e-05),
      Quartic(Before(55574), 0.02287, 0.005475, -0.01365, 0.01386, 0.0002879),
      Power(1, 0.02663, 10.06, 0.01232)}},
};

const Fits& FitsOf(AmountSlider slider) {
    switch (slider) {
        case AmountSlider::BlackPoint:
            return kBlackPoint;
        case AmountSlider::WhitePoint:
            return kWhitePoint;
        case AmountSlider::Exposure:
            return kExposure;
        // Stands for AutoExposure and gives every path a result. A new slider without a case of
        // its own would silently get these curves.
        default:
            return kAutoExposure;
    }
}

// Writes the curve for samples 0 to the boundary, which is the table's size less one. The table
// must not be empty.
void Evaluate(const Fit& fit, std::span<uint16_t> table) {
    const double dBoundary = static_cast<double>(table.size() - 1);
    // Runs on across the segments, so each sample is written once, by the first segment that
    // reaches it. The limits must therefore rise within a curve.
    size_t i = 0;
    for (const Segment& segment : fit) {
        // Curves with fewer than four segments are filled up with zeros. Their limit of 0 is
        // already behind the counter, so these places write nothing.
        const auto last = static_cast<size_t>(segment.dLast * dBoundary);
        for (; i <= last && i < table.size(); ++i) {
            const double level = segment(i / dBoundary) * dBoundary + 0.5;
            // The cast alone would stop only at 65535. With a boundary of 255, a curve value of
            // 1.01 would come out as 258 without the minimum.
            table[i] = SaturatingCast<uint16_t>(std::min(level, dBoundary));
        }
    }
}

}  // namespace

// The size of the pairs uses the number of entries, so that member must stay declared first. A
// boundary of 65535 takes 10 · 65536 pairs of four bytes, about 2.6 MB.
AmountTables::AmountTables(AmountSlider slider, int32_t nBoundary)
    : m_nEntries(nBoundary + 1), m_pairs(2 * kSteps * m_nEntries) {
    std::vector<uint16_t> lower(m_nEntries), upper(m_nEntries);
    // Stretches 0 to 4 lead up from the identity to step 5, and 5 to 9 lead down to step -5.
    // StretchOf relies on this order.
    for (int32_t stretch = 0; stretch < 2 * kSteps; ++stretch) {
        // Both sides begin at the identity, so the first stretch down must not continue from the
        // last one up.
        if (stretch % kSteps == 0) std::iota(lower.begin(), lower.end(), uint16_t{0});
        Evaluate(FitsOf(slider)[stretch], upper);
        // The parameters are 32 bits wide and unsigned so that the shift cannot overflow: a 16-bit
        // level would be promoted to a signed int, too small for 40000 shifted by 16.
        std::ranges::transform(lower, upper, m_pairs.begin() + stretch * m_nEntries,
                               [](uint32_t from, uint32_t to) { return from | to << 16; });
        // The end of this stretch is the start of the next. The other buffer still holds old
        // levels, which the next curve overwrites completely because its last segment reaches 1.
        lower.swap(upper);
    }
}

std::shared_ptr<const AmountTables> AmountTables::Get(AmountSlider slider, int32_t nBoundary) {
    static std::mutex lock;
    // Never destroyed: a render may still run while the process ends.
    using Sets = std::map<std::pair<AmountSlider, int32_t>, std::shared_ptr<const AmountTables>>;
    static Sets& sets = *new Sets;
    // Held while a set is built, so two threads never build the same one. Requests for other sets
    // wait as well.
    const std::scoped_lock guard(lock);
    // A first request inserts an empty pointer. If building the set throws, that pointer stays
    // empty and the next request tries again.
    auto& set = sets[{slider, nBoundary}];
    if (!set) set = std::make_shared<const AmountTables>(slider, nBoundary);
    return set;
}

void AmountTables::Fill(double dSteps, std::span<uint32_t> table) const {
    // An amount of -4.5 lies in stretch 9, halfway from step -4 to step -5.
    const Response response = At(dSteps);
    // A shorter table gets only its own entries; in a longer one the rest stays untouched.
    const size_t count = std::min<size_t>(table.size(), m_nEntries);
    for (size_t i = 0; i < count; ++i) table[i] = response[i];
}

}  // namespace pixora
