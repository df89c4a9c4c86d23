// Makes numbers and records go wrong, in all ways that an engine can notice. One promise is always kept,
// since nobody could check it: a pointer is null, or there is as much memory behind it as its record says.
#pragma once

#include <algorithm>
#include <cstring>
#include <iostream>
#include <limits>
#include <memory>
#include <random>
#include <vector>

#include "pixora/engine.h"
#include "pixora/selection_tool.h"

namespace pixora::host {

template <class T, class... Types>
concept OneOf = (std::same_as<T, Types> || ...);

// Records without pointers.
template <class T>
concept PlainRecord =
    OneOf<T, BrushMaskInfo, BrushPointInfo, CameraCorrectTableEntry, CircleFocusInfo, CropRegion, EllipseInfo,
          FaceAmount, FaceFeaturePoints, FeaturePoint, GradientInfo, HistogramDist, LensCorrectMaskSetting,
          LensCorrectRecord, LinearFocusInfo, LiquifyPointSetting, MaskRun, MeshPoint, OvUdExpsrSetting,
          PixelInfo, ROI, RotateCropMaskSetting, SelectionStroke, WarpPoint>;

class Spoiler {
public:
    Spoiler(uint32_t seed, bool tells) : m_random(seed), m_log(tells ? std::cerr.rdbuf() : nullptr) {}

    int32_t Below(size_t end) { return static_cast<int32_t>(m_random() % end); }
    bool OneIn(int32_t count) { return Below(count) == 0; }
    template <class T>
    T Any(std::initializer_list<T> values) {
        return values.begin()[Below(values.size())];
    }
    std::ostream& Log() { return m_log; }

    // Of just the right size, so that a sanitizer sees who reads past it, or keeps it.
    template <class T>
    T* Copy(const T* values, size_t count = 1) {
        const auto copy = std::make_shared<std::vector<T>>(values, values + count);
        m_copies.push_back(copy);
        return copy->data();
    }
    void FreeCopies() { m_copies.clear(); }

    template <std::integral T>
    void Spoil(T& value) {
        const int64_t odd =
            OneIn(3)   ? Any<int64_t>({INT32_MAX, INT32_MAX - 1, int64_t{1} << 31})
            : OneIn(2) ? Any({0, 1, 2, 100, 101, 255, 256, 32767, 46341, 65535, 65536, 1 << 20, 1 << 30})
                       : Below(Any({8, 300, 5000}));
        value = static_cast<T>(OneIn(3) ? -odd : odd);
        m_log << "    becomes " << +value << '\n';
    }
    template <std::floating_point T>
    void Spoil(T& value) {
        using Limits = std::numeric_limits<T>;
        const T odd = OneIn(2) ? Any<T>({Limits::quiet_NaN(), Limits::infinity(), Limits::max(),
                                         Limits::denorm_min(), T(1e-30), T(1e-6), 1e5, 1e9, 3e9, T(1e19)})
                               : Any<T>({0, T(0.01), 0.5, 1, 2, 15, 45, 90, 100, 180, 360, 1000});
        value = OneIn(3) ? -odd : odd;
        m_log << "    becomes " << value << (sizeof(T) == 4 ? "f\n" : " in a double\n");
    }
    template <PlainRecord T>
    void Spoil(T& record) {
        const T fresh{};
        SpoilBytes(&record, sizeof(T), &fresh);
    }

    void Spoil(BufferLayout& layout) {
        if (OneIn(3)) return SpoilBytes(&layout.rectROI, sizeof(MVRECT));
        const BufferLayout sound = layout;
        SpoilBytes(&layout, offsetof(BufferLayout, byHostData) + sizeof(PictureSource));
        layout.nHeight = std::min(layout.nHeight, sound.nHeight);
        layout.nStride = std::min(layout.nStride, sound.nStride);
    }
    void Spoil(BufferData& buffer) { SpoilBuffer(buffer.pBuffer, buffer); }
    void Spoil(BufferDataChunk& buffer) { SpoilBuffer(buffer.ppBuffer, buffer); }
    void Spoil(SelectionResult& result) { Spoil(result.mask); }

    void Spoil(RawMaskInfo& info) {
        if (OneIn(2)) return Spoil(info.mask);
        Spoil(*Any({&info.nMaskID, &info.nFeather}));
    }
    void Spoil(SelectionMaskInfo& info) {
        if (OneIn(2)) return SpoilArray(info.pRuns, info.nRunCount);
        Spoil(*Any({&info.nMaskID, &info.nFeather, &info.nExpand}));
        info.bInvert = OneIn(2);
    }
    void Spoil(EffectInfo& info) {
        if (OneIn(2)) return SpoilArray(info.brushPoints.pPoints, info.brushPoints.nCount);
        if (OneIn(2)) return SpoilArray(info.pRuns, info.nRunCount);
        if (OneIn(2)) return Spoil(info.brushPoint);
        Spoil(*Any({&info.effectID, &info.nSelectionID, &info.nFeather}));
    }
    void Spoil(ChannelSetting& curve) {
        const ChannelSetting sound = curve;
        SpoilBytes(&curve, sizeof(curve));
        KeepTable(curve, sound);
    }
    void Spoil(ToneCurveSetting& curves) { Spoil(curves.channels[Below(3)]); }
    void Spoil(ToneMappingInfo& info) { SpoilPointer(info.pnMappingTable); }
    void Spoil(FaceEffectSetting& faces) { SpoilArray(faces.pArray, faces.nArraySize); }
    void Spoil(MeshTableInfo& table) {
        if (OneIn(3)) return Spoil(table.nWarpMeshID);
        if (OneIn(3)) table.pMeshCtlPoints = nullptr;
        Lower(*Any({&table.nRows, &table.nColumns}));
    }
    void Spoil(OriginalFeaturePointQuery& query) {
        if (OneIn(3)) SpoilPointer(query.pEyeEnlarge);
        if (OneIn(3)) SpoilPointer(query.pFaceThinning);
        if (OneIn(3)) SpoilPointer(query.pFeaturePointsInfo);
        if (OneIn(3)) SpoilPointer(query.pPt_InOut);
    }

    void Spoil(BaseMaskInfo& info) {
        switch (info.effectID) {
            case MASK_TYPE_BRUSH:
                if (OneIn(5)) return SpoilEntries<BrushMaskInfo>(info);
                return SpoilArray(info.pBrushPoints, info.nBrushPointCount);
            case MASK_TYPE_GRADIENT:
                return SpoilEntries<GradientInfo>(info);
            case MASK_TYPE_SELECTION:
                return SpoilEntries<SelectionMaskInfo>(info);
            case MASK_TYPE_RAW:
                return SpoilEntries<RawMaskInfo>(info);
            case MASK_TYPE_ELLIPSE:
                return SpoilEntries<EllipseInfo>(info);
            case MASK_TYPE_FEATURE_POINTS:
                return SpoilEntries<FaceFeaturePoints>(info);
            case MASK_TYPE_CIRCLE_FOCUS:
                return SpoilEntries<CircleFocusInfo>(info);
            case MASK_TYPE_LINEAR_FOCUS:
                return SpoilEntries<LinearFocusInfo>(info);
        }
    }
    void Spoil(LiquifyMaskInfo& info) { SpoilArray(info.liquifyData.pPoints, info.liquifyData.nCount); }
    void Spoil(MeshDataInfo& info) {
        MeshData& mesh = info.meshData;
        if (OneIn(2)) return SpoilArray(mesh.pMeshPoints, mesh.nPointCount);
        Spoil(*Any({&mesh.eMeshMode, &mesh.nWarpMaskID, &mesh.nRows, &mesh.nColumns, &mesh.nRadius}));
    }

    void Spoil(TrTaskInfo& task) {
        if (OneIn(12)) return Spoil(task.eEffectVersion);
        if (OneIn(12)) {
            task.eTaskID = static_cast<TaskID>(16 * Below(OneIn(2) ? 8 : 50) + Any({1, 1, 1, 2, 3, 4, 5}));
            m_log << "    becomes task " << task.eTaskID << '\n';
            return;
        }
        Spoil(task.eyeEnlargeSetting);
        Spoil(task.faceThinningSetting);
        Spoil(task.eyeBagRemovalSetting);
        if (task.histogramSetting.pHistogramDist) Spoil(task.histogramSetting.region);

        const TrTaskInfo sound = task, fresh;
        const auto bytes = [](const auto& field) { return reinterpret_cast<const char*>(&field); };
        SpoilBytes(&task.whiteBalanceSetting, bytes(task.eyeEnlargeSetting) - bytes(task.whiteBalanceSetting),
                   &fresh.whiteBalanceSetting);
        for (int c = 0; c < 3; ++c)
            KeepTable(task.toneCurveSetting.channels[c], sound.toneCurveSetting.channels[c]);
        KeepTable(task.toneCurveRGBSetting, sound.toneCurveRGBSetting);
        KeepTable(task.cameraCorrectSetting, sound.cameraCorrectSetting);
    }

    // To null, or to a spoiled copy where the kind of record is known.
    template <class T>
    void SpoilPointer(T*& pointer) {
        if (!pointer) return;
        if (OneIn(16)) {
            m_log << "    a pointer becomes null\n";
            pointer = nullptr;
        } else if constexpr (std::is_class_v<T> && requires(std::remove_const_t<T>* p) { Spoil(*p); }) {
            if constexpr (std::same_as<T, const BaseMaskInfo>) {
                if (const auto* strokes = dynamic_cast<const LiquifyMaskInfo*>(pointer))
                    return void(pointer = Spoiled(strokes));
                if (const auto* mesh = dynamic_cast<const MeshDataInfo*>(pointer))
                    return void(pointer = Spoiled(mesh));
                if (const auto* faces = dynamic_cast<const FeaturePointsInfo*>(pointer))
                    return void(pointer = Spoiled(faces));
            }
            pointer = Spoiled(pointer);
        }
    }

    template <std::integral T>
    void Lower(T& count) {
        T odd = 0;
        Spoil(odd);
        count = std::min(count, odd);
    }

private:
    template <class T>
    T* Spoiled(const T* record) {
        T* const copy = Copy(record);
        Spoil(*copy);
        return copy;
    }

    template <class T>
    void SpoilArray(T*& values, int32_t& count) {
        if (!values || count <= 0) return;
        if (OneIn(16)) {
            values = nullptr;
            if (OneIn(2)) Spoil(count);
            return;
        }
        if (OneIn(8)) return Lower(count);
        auto* const copy = Copy<std::remove_const_t<T>>(values, count);
        do Spoil(copy[Below(count)]);
        while (count > 1 && OneIn(2));
        values = copy;
    }

    template <class Entry>
    void SpoilEntries(BaseMaskInfo& info) {
        const auto* entries = static_cast<const Entry*>(info.pMaskEntries);
        SpoilArray(entries, info.nMaskEntryCount);
        info.pMaskEntries = entries;
    }

    void SpoilBuffer(auto*& pixels, BufferLayout& layout) {
        if (OneIn(12)) return void(pixels = nullptr);
        Spoil(layout);
    }

    // Any record, without a list of its fields: a number of some type lands at or near a field that differs
    // from the fresh record's. In a field of another type it is just as odd.
    void SpoilBytes(void* record, size_t size, const void* fresh = nullptr) {
        auto* const bytes = static_cast<char*>(record);
        std::vector<int32_t> inUse;
        for (size_t at = 0; fresh && at + 4 <= size; at += 4) {
            if (std::memcmp(bytes + at, static_cast<const char*>(fresh) + at, 4)) inUse.push_back(at);
        }
        if (inUse.empty() && size > 1000) return;
        do {
            const int32_t reach = Any({0, 0, 8, 24, 64});
            const int32_t place =
                inUse.empty() ? Below(size) : inUse[Below(inUse.size())] + Below(2 * reach + 1) - reach;
            const auto put = [&](auto number) {
                if (size < sizeof(number)) return;
                const size_t at = std::clamp<int32_t>(place, 0, size - sizeof(number)) & -sizeof(number);
                m_log << "    byte " << at << " of " << size;
                Spoil(number);
                std::memcpy(bytes + at, &number, sizeof(number));
            };
            size % 4 || OneIn(16) ? put(int16_t()) : OneIn(2) ? put(0) : OneIn(2) ? put(0.0f) : put(0.0);
        } while (OneIn(3));
    }

    void KeepTable(ChannelSetting& curve, const ChannelSetting& sound) {
        curve.pnManualMappingTable = sound.pnManualMappingTable;
        if (!sound.pnManualMappingTable) return;
        int32_t* const table = Copy(sound.pnManualMappingTable, sound.nManualCount);
        Spoil(table[Below(sound.nManualCount)]);
        curve.pnManualMappingTable = table;
        curve.nManualCount = std::min(curve.nManualCount, sound.nManualCount);
    }
    void KeepTable(CameraCorrectSetting& grid, const CameraCorrectSetting& sound) {
        grid.pTable = sound.pTable;
        if (!sound.pTable) return;
        const auto cells = [](const auto& g) {
            return 1.0 * g.nHueDivisions * g.nSatDivisions * g.nValDivisions;
        };
        auto count = static_cast<int32_t>(cells(sound));
        SpoilArray(grid.pTable, count);
        if (cells(grid) > cells(sound)) grid.pTable = nullptr;
    }

    std::mt19937 m_random;
    std::ostream m_log;
    std::vector<std::shared_ptr<void>> m_copies;
};

}  // namespace pixora::host
