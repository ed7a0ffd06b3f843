#pragma once
#include <vector>

#include "background/import/histories.h"
#include "background/store/app_store.h"
#include "base/error.h"

// Other agents' conversations become our sessions, to be gone on with.
namespace zelk::background {

struct ImportCounts {
    size_t imported = 0, skipped = 0, projects = 0;  // skipped: they were there already
};
// Null: of all agents. The error's text is a sentence.
Result<ImportCounts> import_histories(const HistorySource* source, AppStore& store, const Cancel& stop);

struct HistoryCounts {
    size_t projects = 0, sessions = 0;
};
std::vector<HistoryCounts> count_histories(const AppStore& store, const Cancel& stop);  // for each source

}  // namespace zelk::background
