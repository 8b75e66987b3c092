#pragma once

#include "database/Store.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <set>
#include <sqlite3.h>
#include <string>
#include <vector>

namespace korvo::host::testing {

// Notes every statement that runs on a connection, to look at their plans.
class QueryPlans {
public:
    explicit QueryPlans(Store& store) : store_(store)
    {
        const auto note = [](unsigned, void* into, void* statement, void*) {
            static_cast<std::set<std::string>*>(into)->insert(sqlite3_sql(static_cast<sqlite3_stmt*>(statement)));
            return 0;
        };
        sqlite3_trace_v2(store.handle(), SQLITE_TRACE_STMT, note, &statements_);
    }
    ~QueryPlans() { sqlite3_trace_v2(store_.handle(), 0, nullptr, nullptr); }
    QueryPlans(const QueryPlans&) = delete;
    QueryPlans& operator=(const QueryPlans&) = delete;

    void forget() { statements_.clear(); }

    // The number of statements looked at. None may go through a whole table, unless a step of its plan begins with one
    // of these: what they go through is always short.
    std::size_t expectIndexes(const std::vector<std::string>& shortScans)
    {
        const std::set<std::string> all = std::exchange(statements_, {});
        for (const std::string& statement : all)
            for (const std::string& step : stepsOf(statement))
                if (step.starts_with("SCAN ") && std::ranges::none_of(shortScans, [&](const std::string& allowed) {
                        return step.starts_with(allowed);
                    }))
                    ADD_FAILURE() << step << " in " << statement;
        return all.size();
    }

private:
    std::set<std::string> stepsOf(const std::string& statement)
    {
        sqlite3_stmt* plan = nullptr;
        EXPECT_EQ(sqlite3_prepare_v2(store_.handle(), ("EXPLAIN QUERY PLAN " + statement).c_str(), -1, &plan, nullptr),
                  SQLITE_OK);
        std::set<std::string> steps;
        while (sqlite3_step(plan) == SQLITE_ROW)
            steps.insert(reinterpret_cast<const char*>(sqlite3_column_text(plan, 3)));
        sqlite3_finalize(plan);
        return steps;
    }

    Store& store_;
    std::set<std::string> statements_;
};

} // namespace korvo::host::testing
