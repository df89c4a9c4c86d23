// The sweep over one tile.

// Goes from top to bottom. All places are those on the grid: the picture's corner is at its nGridX, nGridY.
class Sweep {
public:
    Sweep(const GriddedPicture& picture, int32_t left, int32_t lanes, TileMemory& memory)
        : m_picture(picture), m_memory(memory), m_nLeft(left), m_nLanes(lanes) {}

    void Denoise(const MVRECT& rect, const NoiseShrinkage& shrinkage, const PictureRows& result) {
        const int32_t nBegin = rect.left - m_nLeft, nEnd = rect.right - m_nLeft;
        // The correction of clipped noise looks at up to 4 rows and 7 columns around.
        const LaneSpan blocks{(nBegin - 7 - 9) / 4 & -kLanes, ((nEnd + 7) / 4 + kLanes) & -kLanes};
        int32_t strip = (rect.top - 4 - 7) & ~1;
        m_nNextCoarse = ((strip >> 2) - 7) & ~1;
        m_nNextMeans = m_nNextCoarse;
        m_nNextRoots = 4 * m_nNextCoarse;
        for (int32_t y = 0; y < 8; ++y) {
            m_memory.removed[strip + y] = {};
            m_memory.removedMeans[m_nNextCoarse + y] = {};
        }
        for (int32_t y = rect.top; y < rect.bottom; strip += 2) {
            AverageMeans(strip, shrinkage.coarse);
            const Strip<kLanesInRow> rows(m_memory.roots, strip, m_memory.fine);
            rows.Shrink<false>(shrinkage.fine, blocks, m_memory.blockMeans, m_memory.removed, strip);
            SumEnergy(strip);
            SumEnergy(strip + 1);
            for (; y < rect.bottom && y + 3 <= strip + 1; ++y) Join(y, rect, result);
            m_memory.removed[strip + 8] = {};
            m_memory.removed[strip + 9] = {};
        }
    }

    // Counts the blocks of eight rows by the deviation of what may be noise.
    void Measure(int32_t top, NoiseCounts& counts) {
        for (int32_t y = 0; y < 8; ++y) SplitRow(top + y);
        const Strip<kLanesInRow> rows(m_memory.roots, top, m_memory.fine);
        const int32_t nBlocks = std::min(kMeasuredLanes, (m_picture.rows.width - m_nLeft) / 4 - 1);
        for (int32_t plane = 0; plane < 3; ++plane) rows.TransformColumns(plane, 0);
        for (int32_t lane = 0; lane < nBlocks; lane += kLanes) {
            Lanes sums[kNoiseBands] = {}, luminance{};
            for (int32_t plane = 0; plane < 3; ++plane) {
                rows.TransformColumns(plane, lane + kLanes);
                for (int32_t v = 0; v < 8; ++v) {
                    Lanes x[8];
                    rows.TransformRow(plane, v, 0, lane, x);
                    if (plane + v == 0) luminance = x[0] * (kToY / 64);
                    for (int32_t band = plane > 0; band < kNoiseBands; band += 2) {
                        const NoiseBand& range = kBands[band];
                        for (int32_t u = std::max(range.nFirst - v, 0); u <= std::min(range.nLast - v, 7);
                             ++u)
                            sums[band] += x[u] * x[u];
                    }
                }
            }
            for (int32_t i = 0; i < std::min(kLanes, nBlocks - lane); ++i) {
                const auto energy = [&](int32_t band) {
                    return sums[band][i] / (64.0f * kBands[band].nCount);
                };
                for (int32_t band = 0; band < kNoiseBands; ++band) counts.Add(band, energy(band));
                counts.Add(kUncut, energy(0) * (luminance[i] > kNextToWhite ? 4 : 1));
            }
        }
    }

private:
    void SplitRow(int32_t y) {
        const PictureRows& rows = m_picture.rows;
        const int32_t left = m_nLeft - m_picture.nGridX;
        const auto rowAt = [&](int32_t row) {
            return rows.At(0, std::clamp(row - m_picture.nGridY, 0, rows.height - 1));
        };
        const uint16_t* const row = rowAt(y);
        const PixelWords* const next = AsWords(rowAt(y + kRowsAhead)) + left;
        const PixelWords* words = AsWords(row) + left;
        if (left < 0 || left + 4 * m_nLanes > rows.width) {
            for (int32_t i = 0; i < 4 * m_nLanes; ++i)
                m_memory.pixels[i] = AsWords(row)[std::clamp(left + i, 0, rows.width - 1)];
            words = m_memory.pixels;
        }
        PhasedRow<kLanesInRow>& out = m_memory.roots[y];
        Quarters& quarters = m_memory.quarters[y >> 2];
        if ((y & 3) == 0) quarters = {};
        for (int32_t lane = 0; lane < m_nLanes; lane += kLanes) {
            Prefetch<0>(next + 4 * lane);
            PhasedPixels pixels;
            pixels.Read(words + 4 * lane);
            Lanes sums[3];
            for (int32_t plane = 0; plane < 3; ++plane) sums[plane] = Load(&quarters.at[plane][lane]);
            for (int32_t phase = 0; phase < 4; ++phase) {
                const Lanes colour[] = {Samples(pixels.redAlpha[phase] & 65535),
                                        Samples(pixels.blueGreen[phase] >> 16),
                                        Samples(pixels.blueGreen[phase] & 65535)};
                const Lanes r = Roots(Weighed(kToRed, colour)), g = Roots(Weighed(kToGreen, colour)),
                            b = Roots(Weighed(kToBlue, colour));
                const Lanes planes[] = {(r + b + g) * kToY, (r - b) * kToU, (r + b - 2 * g) * kToV};
                for (int32_t plane = 0; plane < 3; ++plane) {
                    Store(&out.at[plane][phase][lane], planes[plane]);
                    sums[plane] += planes[plane];
                }
            }
            for (int32_t plane = 0; plane < 3; ++plane) Store(&quarters.at[plane][lane], sums[plane]);
        }
    }

    // Eight times the means of the blocks that begin at row 4 y and at every fourth column.
    void MakeMeans(int32_t y) {
        while (m_nNextRoots < 4 * (y + 2)) SplitRow(m_nNextRoots++);
        PhasedRow<kCoarseLanes>& means = m_memory.means[y];
        for (int32_t plane = 0; plane < 3; ++plane) {
            const float* const above = m_memory.quarters[y].at[plane];
            const float* const below = m_memory.quarters[y + 1].at[plane];
            for (int32_t i = 0; i < m_nLanes - 1; ++i)
                means.at[plane][i & 3][i >> 2] =
                    ((above[i] + above[i + 1]) + (below[i] + below[i + 1])) * 0.125f;
        }
    }

    // Shrinks the means of the next rows, of which two are done then.
    void ShrinkMeans(const Shrinkage& shrinkage) {
        const int32_t top = m_nNextCoarse;
        while (m_nNextMeans < top + 8) MakeMeans(m_nNextMeans++);
        const Strip<kCoarseLanes> rows(m_memory.means, top, m_memory.coarse);
        rows.Shrink<true>(shrinkage, {0, (m_nLanes / 4 + kLanes - 1) & -kLanes}, nullptr,
                          m_memory.removedMeans, top);
        for (int32_t y = top; y < top + 2; ++y) {
            const PhasedRow<kCoarseLanes>& removed = m_memory.removedMeans[y];
            for (int32_t plane = 0; plane < 3; ++plane) {
                for (int32_t i = 0; i < m_nLanes; ++i)
                    m_memory.goneFromMeans[y].at[plane][i] = removed.at[plane][i & 3][i >> 2];
            }
            m_memory.removedMeans[y + 8] = {};
        }
        m_nNextCoarse += 2;
    }

    // What goes from the means of a strip's blocks. Those that begin between others of the grid take the
    // average.
    void AverageMeans(int32_t strip, const Shrinkage& shrinkage) {
        const int32_t y = strip >> 2, next = FirstColumn(strip) / 2;
        while (m_nNextCoarse <= y + 1) ShrinkMeans(shrinkage);
        for (int32_t plane = 0; plane < 3; ++plane) {
            const float* const above = m_memory.goneFromMeans[y].at[plane];
            const float* const below = m_memory.goneFromMeans[y + (strip >> 1 & 1)].at[plane];
            const float scale = (plane ? kColourWeight : 1) / 256.0f;
            for (int32_t i = 0; i < m_nLanes - 1; ++i)
                m_memory.blockMeans[plane][i] =
                    ((above[i] + above[i + next]) + (below[i] + below[i + next])) * scale;
        }
    }

    // The energy of what goes from red, green and blue, summed over four columns.
    void SumEnergy(int32_t y) {
        const auto& [grey, warm, purple] = m_memory.removed[y].at;
        auto& [red, green, blue] = m_memory.energy[y].at;
        for (int32_t i = 0; i < m_nLanes; ++i) {
            float r = 0, g = 0, b = 0;
            for (int32_t phase = 0; phase < 4; ++phase) {
                const float Y = grey[phase][i] * kToY, U = warm[phase][i] * kToU, V = purple[phase][i] * kToV;
                r += (Y + V + U) * (Y + V + U);
                g += (Y - 2 * V) * (Y - 2 * V);
                b += (Y + V - U) * (Y + V - U);
            }
            red[i] = r, green[i] = g, blue[i] = b;
        }
    }

    void Join(int32_t y, const MVRECT& rect, const PictureRows& result) {
        constexpr float kScale = 1 / 512.0f;  // 8 x 8 of the transforms, and 8 blocks over each pixel
        float energy[3][kLanesInRow], sums[kLanesInRow];  // of the noise in 12 x 8 pixels around
        for (int32_t plane = 0; plane < 3; ++plane) {
            const float* e[8];
            for (int32_t k = 0; k < 8; ++k) e[k] = m_memory.energy[y + k - 4].at[plane];
            for (int32_t i = 0; i < m_nLanes; ++i) {
                sums[i] =
                    ((e[0][i] + e[1][i]) + (e[2][i] + e[3][i])) + ((e[4][i] + e[5][i]) + (e[6][i] + e[7][i]));
            }
            for (int32_t i = 1; i < m_nLanes - 1; ++i)
                energy[plane][i] = (sums[i - 1] + sums[i + 1] + 2 * sums[i]) * (kScale * kScale / 128);
        }
        const int32_t nBegin = rect.left - m_nLeft;
        const PhasedRow<kLanesInRow>&roots = m_memory.roots[y], &removed = m_memory.removed[y];
        const int32_t ahead = std::min(y + kRowsAhead, rect.bottom - 1);
        const PixelWords* const nextIn =
            AsWords(m_picture.rows.At(0, ahead - m_picture.nGridY)) + m_nLeft - m_picture.nGridX;
        const PixelWords* const nextOut = AsWords(result.At(0, ahead - rect.top)) - nBegin;
        for (int32_t lane = nBegin / 4 & -kLanes; 4 * lane < nBegin + rect.Width(); lane += kLanes) {
            Prefetch<0>(nextIn + 4 * lane);
            Prefetch<1>(nextOut + 4 * lane);
            const Lanes noise[] = {Load(&energy[0][lane]), Load(&energy[1][lane]), Load(&energy[2][lane])};
            PhasedPixels pixels;
            for (int32_t phase = 0; phase < 4; ++phase) {
                const auto clean = [&](int32_t plane) {
                    return Load(&roots.at[plane][phase][lane]) -
                           Load(&removed.at[plane][phase][lane]) * kScale;
                };
                const Lanes Y = clean(0) * kToY, U = clean(1) * kToU, V = clean(2) * kToV;
                Lanes light[] = {Y + V + U, Y - 2 * V, Y + V - U};
                Unclip(light, noise);
                for (Lanes& colour : light) colour = Squares(colour);
                const auto sample = [&](int32_t colour) {
                    const Lanes value = Weighed(kFromSRGB[colour], light) + 0.5f;
                    return Words(
                        __builtin_convertvector(Least(Most(value, Lanes{}), All(65535)), SignedWords));
                };
                pixels.redAlpha[phase] = sample(0);
                pixels.blueGreen[phase] = sample(2) | sample(1) << 16;
            }
            pixels.Write(m_memory.pixels + 4 * lane);
        }
        const PixelWords* const in =
            AsWords(m_picture.rows.At(rect.left - m_picture.nGridX, y - m_picture.nGridY));
        PixelWords* const __restrict out = AsWords(result.At(0, y - rect.top));
        for (int32_t i = 0; i < rect.Width(); ++i) {
            uint64_t pixel, before;
            std::memcpy(&pixel, m_memory.pixels + nBegin + i, sizeof pixel);
            std::memcpy(&before, in + i, sizeof before);
            pixel |= before & uint64_t{0xffff} << 48;
            std::memcpy(out + i, &pixel, sizeof pixel);
        }
    }

    const GriddedPicture& m_picture;
    TileMemory& m_memory;
    const int32_t m_nLeft;
    const int32_t m_nLanes;
    int32_t m_nNextRoots = 0;
    int32_t m_nNextMeans = 0;
    int32_t m_nNextCoarse = 0;
};

void DenoiseTile(const GriddedPicture& picture, const MVRECT& rect, const NoiseShrinkage& shrinkage,
                 const PictureRows& result, TileMemory& memory) {
    const int32_t left = (rect.left - kReach) & ~15;
    const int32_t lanes = (rect.right + kReach - left + 4 * kLanes - 1) / (4 * kLanes) * kLanes;
    Sweep(picture, left, lanes, memory).Denoise(rect, shrinkage, result);
}

void CountNoise(const PictureRows& picture, int32_t top, TileMemory& memory, NoiseCounts& counts) {
    for (int32_t left = 0; left < picture.width; left += 4 * kMeasuredLanes)
        Sweep({picture}, left, kTileLanes, memory).Measure(top, counts);
}
