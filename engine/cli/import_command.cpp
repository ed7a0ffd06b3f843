/*
 * Shows or brings in conversation histories of other agents. Without a word, or with scan or list,
 * it prints how much each source holds; with all or a source's name it imports and reports totals.
 * Both ways work on the store opened from the state folder.
 */
#include "engine/cli/import_command.h"

#include <fmt/format.h>

#include "background/import/import.h"
#include "base/error_words.h"
#include "base/files/home.h"
#include "engine/cli/console.h"
#include "engine/cli/usage_error.h"

namespace zelk::cli {
namespace {

using namespace background;

std::string counts(AppStore& store) {
    std::string text;
    const std::vector<HistoryCounts> found = count_histories(store, Cancel::never());
    // Counts carry no name of their own: found[i] belongs to kHistorySources[i], so both must keep
    // one order.
    for (size_t i = 0; i < found.size(); ++i)
        text += fmt::format("{:<14} projects={:<3} sessions={}\n", kHistorySources[i].name, found[i].projects,
                            found[i].sessions);
    return text;
}

}  // namespace

Result<int> run_import(const Invocation& invocation) {
    const std::string word = invocation.words.empty() ? "scan" : invocation.words[0];
    const HistorySource* source = history_source(word);
    const bool scans = word == "scan" || word == "list";
    if (!source && !scans && word != "all") return report_usage_error(invocation, "InvalidImportArgs");
    const auto store = AppStore::open(state_folder());
    if (scans) {
        TRY(write_out(counts(*store)));
        return 0;
    }
    // A null source means the word was all, since other unknown words were refused above.
    const auto done = import_histories(source, *store, Cancel::never());
    if (!done) {
        // A failed import is told here and becomes status 1; a failed write goes up as an error.
        TRY(write_err(error_notice(done.error()) + "\n"));
        return 1;
    }
    TRY(write_out(source
                      ? fmt::format("Imported from {}: {} session(s), {} project(s) ({} already existed).\n",
                                    source->name, done->imported, done->projects, done->skipped)
                      : fmt::format("Imported {} session(s) and {} project(s) ({} already existed).\n",
                                    done->imported, done->projects, done->skipped)));
    return 0;
}

}  // namespace zelk::cli
