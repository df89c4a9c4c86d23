// What the settings classes have in common. A class names its record in TrTaskInfo, its task and its
// parameters:
//
//   struct CClaritySetting final
//       : RecordSetting<CClaritySetting, CSimpleEffectSetting, &TrTaskInfo::claritySetting, TASK_CLARITY> {
//       static auto Parameters(auto& r) { return std::tie(r.nClarity); }
//   };
//
// A RecordSetting has the fields of the host's record. One that needs only some of them, or masks, is a plain
// Setting with fields of the same names. So Parameters() lists those of both, and one line says what is read
// from the host, written back and compared.
#pragma once

#include <algorithm>
#include <cmath>
#include <concepts>
#include <cstdint>
#include <memory>
#include <tuple>
#include <type_traits>

#include "tasks/base_setting.h"
#include "tasks/task_role.h"

namespace pixora {

// How the host's record becomes settings.
struct SourceFilterContext {
    TaskID eTaskID = TASK_NONE;
    int32_t eEffectVersion = EFFECT_VERSION_3;
    ProcessMode eProcessMode = PROCESS_NORMAL;
};

// Not-a-number is never within a range.
template <class T>
constexpr bool IsWithin(T value, std::type_identity_t<T> low, std::type_identity_t<T> high) {
    return value >= low && value <= high;
}

// Overload it for records with floating-point fields that stand in an array.
template <class T>
bool IsFiniteParameter(const T& value) {
    if constexpr (std::is_floating_point_v<T>) {
        return std::isfinite(value);
    } else if constexpr (requires { std::begin(value); }) {
        return std::all_of(std::begin(value), std::end(value),
                           [](const auto& element) { return IsFiniteParameter(element); });
    } else {
        return true;
    }
}

namespace detail {

template <class T>
bool SameParameter(const T& a, const T& b) {
    if constexpr (std::is_array_v<T>) {
        return std::equal(std::begin(a), std::end(a), std::begin(b));
    } else {
        return a == b;
    }
}

template <class To, class From>
void CopyParameter(To& to, const From& from) {
    if constexpr (std::is_array_v<To>) {
        static_assert(std::extent_v<To> == std::extent_v<From>);
        std::copy(std::begin(from), std::end(from), std::begin(to));
    } else {
        to = static_cast<To>(from);
    }
}

// Calls f with each pair of fields until it answers false.
template <class... A, class... B, class F>
bool ForEachPair(std::tuple<A&...> a, std::tuple<B&...> b, F f) {
    static_assert(sizeof...(A) == sizeof...(B));
    const auto visit = [&]<size_t... i>(std::index_sequence<i...>) {
        return (f(std::get<i>(a), std::get<i>(b)) && ...);
    };
    return visit(std::index_sequence_for<A...>());
}

template <class A, class B>
bool SameParameters(A a, B b) {
    return ForEachPair(a, b, [](const auto& x, const auto& y) { return SameParameter(x, y); });
}

template <class A, class B>
void CopyParameters(A to, B from) {
    ForEachPair(to, from, [](auto& x, const auto& y) { return CopyParameter(x, y), true; });
}

template <class A>
bool FiniteParameters(A fields) {
    return std::apply([](const auto&... field) { return (IsFiniteParameter(field) && ...); }, fields);
}

template <class Record>
concept HasMask = requires(Record& record) { record.mask; };

template <auto kRecord>
struct RecordType {
    using type = std::remove_cvref_t<decltype(std::declval<TrTaskInfo&>().*kRecord)>;
};
template <>
struct RecordType<nullptr> {
    using type = std::nullptr_t;
};

}  // namespace detail

// kRecord is nullptr for tasks that the host neither describes nor sees. kTask is the identifier of the task;
// kOtherTasks are further ones that the class serves, and the context decides. A base of
// CBaseMaskSettingArray together with a record that has a `mask` makes a setting with one mask.
template <class Self, class Base, auto kRecord, TaskID kTask, TaskID... kOtherTasks>
struct Setting : Base {
    using Record = typename detail::RecordType<kRecord>::type;
    static constexpr auto kHostRecord = kRecord;
    static constexpr bool kHasRecord = !std::is_null_pointer_v<Record>;
    static constexpr TaskID kTaskID = kTask;

    // What a class may say otherwise:
    static constexpr bool kInfoTask = false;              // it measures the whole picture
    static constexpr bool kVersionCounts = false;         // the effect version is compared as a parameter
    static constexpr int32_t kVideoModeFrom = INT32_MAX;  // from this version on, films render in another way

    Setting() {
        this->eTaskID = kTask;
        this->bInfoTask = Self::kInfoTask;
    }

    // Whether a host that pushes the task means this setting by it. Derived steps it does not push.
    static constexpr bool IsPushedAs(TaskID eTaskID) {
        return kHasRecord && !Self::kInfoTask && RoleOf(eTaskID) != TaskRole::Internal &&
               (eTaskID == kTask || ((eTaskID == kOtherTasks) || ...));
    }

    static auto Parameters(auto&) { return std::tuple<>(); }

    void SetContext(const SourceFilterContext& context) {
        if (((context.eTaskID == kOtherTasks) || ...)) this->eTaskID = context.eTaskID;
        this->eEffectVersion = context.eEffectVersion;
        this->eProcessMode = ModeIn(context);
    }
    static ProcessMode ModeIn(const SourceFilterContext& context) {
        return context.eEffectVersion >= Self::kVideoModeFrom ? context.eProcessMode : PROCESS_NORMAL;
    }

    // A class that reads more than its own record replaces Read, one with another layout than the host's
    // ReadRecord and WriteRecord. Read is called on a new object whose header is complete.
    void Read(const TrTaskInfo& info) {
        if constexpr (kHasRecord) self().ReadRecord(info.*kRecord);
    }

    void ReadRecord(const Record& record) {
        detail::CopyParameters(Self::Parameters(self()), Self::Parameters(record));
        if constexpr (kHasMask) this->AddMask(record.mask);
    }

    void WriteRecord(Record& record) const {
        detail::CopyParameters(Self::Parameters(record), Self::Parameters(self()));
        if constexpr (kHasMask) {
            if (!this->vecMasks.empty()) record.mask = this->vecMasks[0];
        }
    }

    std::shared_ptr<CBaseTaskInfo> DeepCopy() const override { return std::make_shared<Self>(self()); }

    bool IsEqual(const CBaseTaskInfo* other) const override {
        const Self* same = SameTask(other);
        return same && (!Self::kVersionCounts || same->eEffectVersion == this->eEffectVersion) &&
               self().HasSameParameters(*same);
    }

    HRESULT GetTrTaskInfo(TrTaskInfo& info) const override {
        if constexpr (kHasRecord) {
            info.eTaskID = this->eTaskID;
            info.eEffectVersion = this->eEffectVersion;
            self().WriteRecord(info.*kRecord);
            return S_OK;
        } else {
            return E_INVALIDARG;
        }
    }

    bool IsFinite() const override { return self().HasFiniteParameters(); }

    bool HasSameParameters(const Self& other) const {
        return detail::SameParameters(Self::Parameters(self()), Self::Parameters(other));
    }
    bool HasFiniteParameters() const { return detail::FiniteParameters(Self::Parameters(self())); }

    // So that settings can be parameters of another one.
    friend bool operator==(const Self& a, const Self& b) { return a.IsEqual(&b); }

protected:
    // The other setting if it is one of this class for the same task, otherwise null.
    const Self* SameTask(const CBaseTaskInfo* other) const {
        return other && other->eTaskID == this->eTaskID ? dynamic_cast<const Self*>(other) : nullptr;
    }

    Self& self() { return static_cast<Self&>(*this); }
    const Self& self() const { return static_cast<const Self&>(*this); }

private:
    static constexpr bool kHasMask =
        std::derived_from<Base, CBaseMaskSettingArray> && detail::HasMask<Record>;
};

template <class Self, class Base, auto kRecord, TaskID... kTasks>
struct RecordSetting : Setting<Self, Base, kRecord, kTasks...>, detail::RecordType<kRecord>::type {};

// The setting that the host's record describes.
template <class T>
std::shared_ptr<T> MakeSetting(const TrTaskInfo& info, const SourceFilterContext& context = {}) {
    auto setting = std::make_shared<T>();
    setting->SetContext(context);
    setting->Read(info);
    return setting;
}

}  // namespace pixora
