// For tests of settings classes: one call shows that a class reads its record, writes it back, compares and
// copies itself.
//
//   TEST(Clarity, Setting) { ExpectSettingWorks<CClaritySetting>({.nRead = 4}); }
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <functional>
#include <memory>

#include "tasks/setting.h"

namespace pixora {

// Bytes of the fields in the host's record: int32_t 4, double 8, uint8_t 1. For masked settings, the fields
// of one mask. The kinds and identifiers of masks are not counted, as they are checked anyway.
struct SettingBytes {
    int32_t nRead = 0;          // taken from the host and handed back; 0: the host cannot get this task back
    int32_t nCompared = nRead;  // those that make two settings unequal
};

namespace detail {

using TaskInfoBytes = std::array<uint8_t, sizeof(TrTaskInfo)>;

constexpr size_t kHeaderBytes = 8;  // identifier and version

inline TaskInfoBytes BytesOf(const TrTaskInfo& info) {
    TaskInfoBytes bytes;
    std::memcpy(bytes.data(), static_cast<const void*>(&info), sizeof(info));
    return bytes;
}

// A fresh record whose padding is 0.
struct CleanTaskInfo : TrTaskInfo {
    CleanTaskInfo() {
        static const TrTaskInfo fresh;
        std::memcpy(static_cast<void*>(static_cast<TrTaskInfo*>(this)), static_cast<const void*>(&fresh),
                    sizeof(fresh));
    }
};

// Never the byte of a fresh record, nor one of the small numbers that tests set. No two 32-bit fields are
// alike, and all are finite as float or double.
inline uint8_t TestByte(size_t nOffset) {
    static const TaskInfoBytes fresh = BytesOf(CleanTaskInfo());
    const size_t nField = nOffset / 4;
    const size_t nDigits[4] = {nField, nField / 29, nField / (29 * 29), nField + 13};
    const auto byte = static_cast<uint8_t>(0x20 + nDigits[nOffset % 4] % 29);
    return byte == fresh[nOffset] ? 0x3D : byte;
}

// The 32-bit field around a byte has a value of its own, such as a count or the kind of a mask. Padding stays
// fresh.
inline bool IsSetByTest(const TaskInfoBytes& bytes, const TaskInfoBytes& fresh, size_t nOffset) {
    const size_t nStart = nOffset & ~size_t{3};
    for (size_t i = nStart; i < nStart + 4; ++i) {
        if (bytes[i] != fresh[i] && bytes[i] != TestByte(i)) return true;
    }
    return false;
}

#if __has_builtin(__builtin_clear_padding)
constexpr bool kClearsPadding = true;
template <class Record>
void ClearPadding(Record& record) {
    if constexpr (std::is_trivially_copyable_v<Record>) __builtin_clear_padding(&record);
}
#else
constexpr bool kClearsPadding = false;
void ClearPadding(auto&) {}
#endif

constexpr MaskRef kTestMasks[3] = {{TASK_BRUSH, 5}, {TASK_GRADIENT, 6}, {TASK_SELECTION, 7}};
constexpr MaskRef kMappedMasks[3] = {{MASK_TYPE_BRUSH, 5}, {MASK_TYPE_GRADIENT, 6}, {MASK_TYPE_SELECTION, 7}};

// Masks that stand in the host's entries come back as it sent them, others by their MaskType.
template <class Record>
concept HasMasksInEntries = requires(Record& record) { record.entries[0].mask; };

// Returns how many masks the record names.
template <class Record>
int32_t SetMasks(Record& record, const MaskRef (&masks)[3]) {
    if constexpr (HasMask<Record>) {
        record.mask = masks[0];
        return 1;
    } else if constexpr (requires { record.entries; }) {
        record.nCount = 3;
        for (int i = 0; i < 3; ++i) {
            if constexpr (HasMask<std::remove_cvref_t<decltype(record.entries[i])>>) {
                record.entries[i].mask = masks[i];
            } else {
                record.nMaskType[i] = masks[i].nMaskType;
                record.nMaskID[i] = masks[i].nMaskID;
            }
        }
        return 3;
    } else {
        return 1;
    }
}

}  // namespace detail

// As a buffer has it that is smaller by this factor.
template <class T>
T Scaled(T setting, float fHostPixels) {
    setting.ScaleBy(Scale(fHostPixels));
    return setting;
}

// Fills a sub-record with values that all differ.
template <class Record>
void FillRecord(TrTaskInfo& info, Record TrTaskInfo::* record) {
    auto* bytes = reinterpret_cast<uint8_t*>(&(info.*record));
    const size_t nOffset = bytes - reinterpret_cast<uint8_t*>(&info);
    for (size_t i = 0; i < sizeof(Record); ++i) bytes[i] = detail::TestByte(nOffset + i);
    detail::ClearPadding(info.*record);
}

// `prepare` may set fields that do not take any value, such as counts and pointers, and fill further records:
// those that the class reads beside its own, or all if it has none. What it sets is not checked here.
template <class T>
void ExpectSettingWorks(SettingBytes expected, const std::function<void(TrTaskInfo&)>& prepare = {}) {
    detail::CleanTaskInfo host;
    host.eTaskID = T::kTaskID;
    host.eEffectVersion = EFFECT_VERSION_8;
    constexpr bool kHasRecord = !std::is_same_v<typename T::Record, std::nullptr_t>;
    int32_t nMasks = 1;
    if constexpr (kHasRecord) {
        FillRecord(host, T::kHostRecord);
        nMasks = detail::SetMasks(host.*T::kHostRecord, detail::kTestMasks);
    }
    if (prepare) prepare(host);

    const SourceFilterContext context = {host.eTaskID, host.eEffectVersion};
    const std::shared_ptr<T> setting = MakeSetting<T>(host, context);
    const detail::TaskInfoBytes fresh = detail::BytesOf(detail::CleanTaskInfo());
    const detail::TaskInfoBytes sent = detail::BytesOf(host);

    // Read and written back
    detail::CleanTaskInfo answer;
    const HRESULT hr = setting->GetTrTaskInfo(answer);
    ASSERT_EQ(SUCCEEDED(hr), expected.nRead > 0);
    EXPECT_EQ(answer.eTaskID, SUCCEEDED(hr) ? host.eTaskID : TASK_NONE);
    EXPECT_EQ(answer.eEffectVersion, SUCCEEDED(hr) ? host.eEffectVersion : EFFECT_VERSION_LATEST);
    if constexpr (kHasRecord) detail::ClearPadding(answer.*T::kHostRecord);
    const detail::TaskInfoBytes received = detail::BytesOf(answer);
    int32_t nRead = 0;
    for (size_t i = detail::kHeaderBytes; i < received.size(); ++i) {
        if (received[i] == fresh[i] || detail::IsSetByTest(sent, fresh, i)) continue;
        ASSERT_EQ(received[i], sent[i]) << "byte " << i << " of the record";
        ++nRead;
    }
    if (detail::kClearsPadding) {
        EXPECT_EQ(nRead, expected.nRead * nMasks);
    } else {
        EXPECT_GE(nRead, expected.nRead * nMasks);  // some copy it along
    }

    if constexpr (kHasRecord) {
        constexpr bool kMapped =
            std::derived_from<T, CBaseMaskSettingArray> && !detail::HasMasksInEntries<typename T::Record>;
        if (SUCCEEDED(hr))
            detail::SetMasks(answer.*T::kHostRecord, kMapped ? detail::kMappedMasks : detail::kTestMasks);
        EXPECT_EQ(detail::BytesOf(answer), received) << "masks";
    }

    // Compared
    int32_t nCompared = 0;
    for (size_t i = 0; i < sent.size(); ++i) {
        if (sent[i] == fresh[i] || detail::IsSetByTest(sent, fresh, i)) continue;
        uint8_t& byte = reinterpret_cast<uint8_t*>(&host)[i];
        byte ^= 1;
        const std::shared_ptr<T> changed = MakeSetting<T>(host, context);
        byte ^= 1;
        nCompared += !setting->IsEqual(changed.get());
    }
    EXPECT_EQ(nCompared, expected.nCompared * nMasks);
    EXPECT_FALSE(setting->IsEqual(nullptr));

    // Copied
    const std::shared_ptr<CBaseTaskInfo> copy = setting->DeepCopy();
    EXPECT_TRUE(setting->IsEqual(copy.get()));
    EXPECT_EQ(copy->eEffectVersion, setting->eEffectVersion);
    if constexpr (std::derived_from<T, CBaseEffectSetting>) {
        const std::shared_ptr<T> other = MakeSetting<T>(TrTaskInfo(), context);
        EXPECT_FALSE(other->IsEqual(setting.get()));
        EXPECT_TRUE(setting->IsEqualParam(copy.get()));
    }
}

}  // namespace pixora
