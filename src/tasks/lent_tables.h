#pragma once

#include <cstring>
#include <memory>
#include <set>
#include <tuple>

#include "tasks/base_setting.h"
#include "tasks/shared_array.h"

namespace pixora {

class LentTables;

// A second base for settings whose record points to tables of theirs.
class TableLender {
public:
    // Calls lent.Keep(table) for each, and answers whether it has exchanged one.
    virtual bool LendTables(LentTables& lent) = 0;

protected:
    ~TableLender() = default;
};

// The tables that the host has got a pointer to. They live as long as this, equal ones as one: a host that
// pushes its edits anew for each render, and reads them back, gets the same ones each time.
class LentTables {
public:
    // The task as the host reads it: itself, or a copy whose tables are those that the host has already.
    std::shared_ptr<CBaseTaskInfo> Lend(const std::shared_ptr<CBaseTaskInfo>& ptrTask) {
        if (!dynamic_cast<const TableLender*>(ptrTask.get())) return ptrTask;
        auto copy = ptrTask->DeepCopy();
        return dynamic_cast<TableLender&>(*copy).LendTables(*this) ? copy : ptrTask;
    }

    // Keeps the table, or exchanges it for an equal one that is kept.
    template <class T>
    bool Keep(SharedArray<T>& table) {
        if (table.empty()) return false;
        const SharedArray<T>& kept = *std::get<Tables<T>>(m_tables).insert(table).first;
        if (kept.data() == table.data()) return false;
        table = kept;
        return true;
    }

private:
    struct ByBytes {
        template <class T>
        bool operator()(const SharedArray<T>& a, const SharedArray<T>& b) const {
            if (a.size() != b.size()) return a.size() < b.size();
            return std::memcmp(a.data(), b.data(), a.size() * sizeof(T)) < 0;
        }
    };
    template <class T>
    using Tables = std::set<SharedArray<T>, ByBytes>;

    std::tuple<Tables<int32_t>, Tables<CameraCorrectTableEntry>> m_tables;
};

}  // namespace pixora
