// Where the mesh takes the cells of a row from, in x. Of bands that overlap the later one counts.
inline void FindSourceColumns(const MeshLines& mesh, int32_t y, int32_t width, float* __restrict sources) {
    std::fill_n(sources, width, 0.0f);
    double from = mesh.columns[0].At(y);
    for (size_t c = 0; c + 1 < mesh.columns.size(); ++c) {
        const double to = mesh.columns[c + 1].At(y);
        const Crossing band = Crossing::Between(from, to, mesh.sourceX[c], mesh.sourceX[c + 1]);
        const auto source = static_cast<float>(mesh.sourceX[c]);
        for (int32_t x = band.first; x <= band.last; ++x) sources[x] = band.SourceOf(x, source);
        from = to;
    }
}

// The same in y.
inline void FindSourceRows(const MeshLines& mesh, int32_t y, int32_t width, float* __restrict sources) {
    std::fill_n(sources, width, 0.0f);
    for (const RowBand& band : mesh.bands) {
        if (y < band.top || y > band.bottom) continue;
        const Crossing* const crossings = band.crossings.data();
        const float source = band.source;
        for (int32_t x = 0; x < width; ++x) {
            const Crossing crossing = crossings[x];
            const float found = crossing.SourceOf(y, source);
            sources[x] = (y >= crossing.first) & (y <= crossing.last) ? found : sources[x];
        }
    }
}

HRESULT BendRows(const RegionPart& part, ConstWarpVectorData earlier, WarpVectorData field,
                 const MeshLines& mesh) {
    const int32_t width = field.width, height = field.height;
    float* __restrict const qx = mesh.pRows + size_t{2} * width * part.index;
    float* __restrict const qy = qx + width;
    for (int32_t y = part.destination.top; y < part.destination.bottom; ++y) {
        FindSourceColumns(mesh, y, width, qx);
        FindSourceRows(mesh, y, width, qy);
        for (int32_t x = 0; x < width; ++x) {
            qx[x] = Limited(qx[x], 0, static_cast<float>(width - 1));
            qy[x] = Limited(qy[x], 0, static_cast<float>(height - 1));
        }
        WarpCell* __restrict const row = field.Row(y);
        for (int32_t x = 0; x < width; ++x) {
            row[x].v = WarpVector{qx[x] - static_cast<float>(x), qy[x] - static_cast<float>(y)};
        }
        for (int32_t x = 0; earlier.first && x < width; ++x) {
            const WarpVector v = row[x].v + SampleField(earlier, qx[x], qy[x]);
            row[x].v = WarpVector{KeptInside(v[0], x, width), KeptInside(v[1], y, height)};
        }
    }
    return S_OK;
}
