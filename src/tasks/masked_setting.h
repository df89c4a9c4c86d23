// Settings with one set of values for each mask. Most of them are one line:
//
//   struct CMaskClaritySettingArray final
//       : MaskedSetting<CMaskClaritySettingArray, &TrTaskInfo::clarityMaskSetting, TASK_CLARITY_MASK> {
//       static auto Parameters(auto& r) { return std::tie(r.nClarity); }
//   };
#pragma once

#include <algorithm>
#include <type_traits>
#include <vector>

#include "tasks/setting.h"

namespace pixora {

namespace detail {

template <class Record>
struct EntryType {
    using type = void;
};
template <class Record>
    requires requires(Record& record) { record.entries; }
struct EntryType<Record> {
    using type = std::remove_cvref_t<decltype(std::declval<Record&>().entries[0])>;
};

template <auto kRecord>
using HostEntry = typename EntryType<typename RecordType<kRecord>::type>::type;

}  // namespace detail

// All amounts are 0, or one lies beyond the limit, which switches the whole task off. `amounts` are members
// of an entry.
template <class Entry, class... Members>
bool AmountsHaveNoEffect(const std::vector<Entry>& entries, int32_t nLimit, Members... amounts) {
    const auto isBeyond = [&](const Entry& e) {
        return ((e.*amounts < -nLimit || e.*amounts > nLimit) || ...);
    };
    const auto isZero = [&](const Entry& e) { return ((e.*amounts == 0) && ...); };
    return std::ranges::any_of(entries, isBeyond) || std::ranges::all_of(entries, isZero);
}

// Entry is what the setting keeps of each mask. The host's own entries are kept and returned whole, of others
// only the fields in Parameters(), which lists the fields of an entry here; CopyEntry can say otherwise.
// Without a Parameters() of its own the class uses that of Entry. A class whose record has no `entries`
// replaces ReadRecord and WriteRecord.
template <class Self, auto kRecord, TaskID kTask, class Entry = detail::HostEntry<kRecord>>
struct MaskedSetting : Setting<Self, CBaseMaskSettingArray, kRecord, kTask> {
    using typename MaskedSetting::Setting::Record;
    using HostEntry = detail::HostEntry<kRecord>;

    // A class sets this to true where the host's entries hold nothing else that must stay.
    static constexpr bool kOwnsEntries = false;

    std::vector<Entry> vecMaskSetting;  // one for each of vecMasks

    static auto Parameters(auto& entry) { return Entry::Parameters(entry); }

    void ReadRecord(const Record& record) {
        const int32_t nCount = std::clamp(record.nCount, 0, kMaxTaskMasks);
        for (int32_t i = 0; i < nCount; ++i) {
            if constexpr (detail::HasMask<HostEntry>) {
                this->AddMask(record.entries[i].mask);
            } else {
                this->AddMask({record.nMaskType[i], record.nMaskID[i]});
            }
            Self::CopyEntry(vecMaskSetting.emplace_back(), record.entries[i]);
        }
    }

    void WriteRecord(Record& record) const {
        record.nCount = static_cast<int32_t>(std::min<size_t>(vecMaskSetting.size(), kMaxTaskMasks));
        for (int32_t i = 0; i < record.nCount; ++i) {
            if (Self::kOwnsEntries) record.entries[i] = {};
            Self::CopyEntry(record.entries[i], vecMaskSetting[i]);
            if constexpr (!detail::HasMask<HostEntry>) {  // else that was the mask too, as the host sent it
                record.nMaskType[i] = this->vecMasks[i].nMaskType;
                record.nMaskID[i] = this->vecMasks[i].nMaskID;
            }
        }
    }

    static void CopyEntry(auto& to, const auto& from) {
        if constexpr (std::is_same_v<Entry, HostEntry>) {
            to = from;
        } else {
            detail::CopyParameters(Self::Parameters(to), Self::Parameters(from));
        }
    }

    // Entries that are settings themselves tell it.
    bool IsNoEffect() const override {
        if constexpr (std::derived_from<Entry, CBaseTaskInfo>) {
            return std::ranges::all_of(vecMaskSetting, &Entry::IsNoEffect);
        } else {
            return false;
        }
    }

    // The same number of masks, and same(a, b) for the values of each.
    template <class F>
    bool HasSameEntries(const Self& other, F same) const {
        return std::equal(vecMaskSetting.begin(), vecMaskSetting.end(), other.vecMaskSetting.begin(),
                          other.vecMaskSetting.end(), same);
    }

    bool HasSameParameters(const Self& other) const {
        return HasSameEntries(other, [](const Entry& a, const Entry& b) {
            return detail::SameParameters(Self::Parameters(a), Self::Parameters(b));
        });
    }
    bool HasFiniteParameters() const {
        return std::all_of(vecMaskSetting.begin(), vecMaskSetting.end(), [](const Entry& entry) {
            return detail::FiniteParameters(Self::Parameters(entry));
        });
    }
};

}  // namespace pixora
