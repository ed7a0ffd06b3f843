/*
 * Turns the newest summary back into a state that a further compaction can build on, and empties
 * that state again when it has to make room. Reading tries the fullest form first: a state in the
 * summary itself, then a state file that the summary points to, then the plain text with counters
 * taken from the names of saved records. Folding renders the whole state before it drops anything,
 * since what it hands back is made from what is about to go. Whoever needs the user's words from
 * finished turns has to collect them before the fold.
 */
#include "engine/agent/compaction/earlier.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>

#include "base/contains.h"
#include "base/crypto/hash.h"
#include "base/json/json.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "engine/agent/compaction/block.h"
#include "engine/agent/context/runtime_events.h"

namespace zelk::agent {
namespace {

constexpr std::string_view kStateFile = "zelk-compaction-state-v1 ";
constexpr uint64_t kMostStateBytes = 8 << 20;

struct StateFile {
    std::string handle;
    uint64_t bytes{};
    Digest digest{};
};

// "zelk-compaction-state-v1 HANDLE SIZE SHA256", as earlier versions put it behind the marker.
std::optional<StateFile> state_file(std::string_view summary) {
    const size_t at = summary.find(kStateFile);
    if (at == summary.npos) return {};
    std::string_view line = summary.substr(at + kStateFile.size());
    line = line.substr(0, line.find('\n'));
    // The declarators run left to right, so the first word is the handle and the second the size;
    // the rest of the line has to be the digest.
    std::string handle(take_word(line)), size(take_word(line));
    const auto digest = digest_from_hex(trim(line, " "));
    // Underscores may group digits: 1_048_576 reads as 1048576, while _1, 1_ and 1__0 are refused.
    // This comes before the erase, after which those three would look like plain numbers.
    if (size.empty() || size.front() == '_' || size.back() == '_' || size.contains("__")) return {};
    std::erase(size, '_');
    const auto bytes = read_number<uint64_t>(size);
    if (handle.empty() || !bytes || !digest) return {};
    return StateFile{std::move(handle), *bytes, *digest};
}

std::optional<CompactionState> read_state_file(const StateFile& file, const SavedRecords& records) {
    auto read = [&]() -> Result<std::string> {
        // The declared size is held against 8388608 bytes before the read, so a record declared
        // larger isn't loaded. What is read must then have exactly the declared size.
        if (file.bytes > kMostStateBytes) return fail("ResultSizeUnsupported");
        std::string text = TRY(records.read(file.handle));
        if (text.size() != file.bytes) return fail("ResultSizeMismatch");
        return text;
    };
    auto text = read();
    auto complain = [&](std::string_view what, std::string detail) {
        note_event({.detail = fmt::format("earlier state file {} handle={} {}", what, file.handle, detail)});
    };
    if (!text) return complain("unavailable", fmt::format("err={}", text.error().name)), std::nullopt;
    // Hashed before the parser takes the text over, as it is moved from there.
    if (sha256(*text) != file.digest)
        return complain("does not match its checkpoint", fmt::format("bytes={}", file.bytes)), std::nullopt;
    auto document = json::Document::parse(*std::move(text));
    if (!document || !(*document)["summary"].string() || !(*document)["users"].is(json::Kind::array))
        return complain("unreadable", "err=InvalidFormat"), std::nullopt;
    // Each user message becomes a turn of its own, with no other field set.
    CompactionState state{.earlier = std::string((*document)["summary"].text())};
    for (json::Value user : (*document)["users"].items())
        state.turns.push_back({.users = {std::string(user.text())}});
    return state;
}

}  // namespace

Result<CompactionState> earlier_state(const std::string& summary, const SavedRecords* records) {
    if (auto state = read_compaction_state(summary)) return std::move(*state);
    if (records && summary.starts_with(kCompactorMarker))
        if (auto file = state_file(summary))
            if (auto state = read_state_file(*file, *records)) return std::move(*state);
    // What the model read of it is what stays.
    CompactionState state{.earlier =
                              summary.starts_with(kCompactorMarker) ? summary_for_model(summary) : summary};
    if (!records) return state;
    // If the names can't be listed the whole call fails, as new records could otherwise take
    // numbers in use. With three ledgers saved, the next fold writes L4.
    const SavedNumbers taken = saved_numbers(TRY(records->names()));
    state.turn_count = taken.turns;
    state.tool_count = taken.calls;
    state.ledger_count = taken.earlier;
    if (taken.turns || taken.calls || taken.earlier)
        note_event({.detail = fmt::format("earlier checkpoint unreadable; new records are numbered after the "
                                          "saved ones turns={} tools={} ledgers={}",
                                          taken.turns, taken.calls, taken.earlier)});
    return state;
}

Folded fold(CompactionState& state) {
    // An open turn with just its messages doesn't count, since these stay in the state anyway.
    // Neither do entries alone.
    const bool holds = !state.turns.empty() || !state.earlier.empty() ||
                       (state.open && (!state.open->work.empty() || !state.open->tools.empty()));
    if (!holds) return {};
    // The initializers run in order: the conversation is rendered while `earlier` is still there,
    // and the next one empties it.
    Folded folded{.conversation = compacted_conversation(state),
                  .summary = std::exchange(state.earlier, {}),
                  .record = {}};
    Texts replaced;
    // Gathered before the erase, because an entry that is dropped may itself replace another.
    for (const NotesEntry& entry : state.entries)
        std::ranges::move(replaced_entries(entry), std::back_inserter(replaced));
    const size_t entries = state.entries.size(), turns = state.turns.size();
    // Taken while all the entries are there, so that the dropped ones still count.
    state.highest = highest_numbers(state);
    size_t unreadable = 0;
    // When R5 replaces R2, R5 stays and R2 goes. An entry whose number reads as 0 goes whatever
    // its kind.
    std::erase_if(state.entries, [&](const NotesEntry& entry) {
        unreadable += entry.number() == 0;
        return !entry.number() || !entry.is("RSO") || contains(replaced, entry.id);
    });
    // The record is made before the turns are cleared, so it can still hold them. From a count of
    // 3 it is named L4, and then the count becomes 4.
    if (state.saved) {
        folded.record.emplace(record_name('L', state.ledger_count + 1),
                              earlier_record(state, folded.conversation));
        ++state.ledger_count;
        if (unreadable)
            note_event(
                {.failed = true,
                 .detail = fmt::format("earlier compaction entries with unreadable IDs stay only in L{} "
                                       "count={}",
                                       state.ledger_count, unreadable)});
        note_event(
            {.detail = fmt::format("earlier compaction saved whole as L{}; entries kept={} of {} turns={}",
                                   state.ledger_count, state.entries.size(), entries, turns)});
    }
    state.turns.clear();
    // The open turn goes on with its messages. Its work notes move to the end of the summary, on a
    // new line if text stands before them.
    if (state.open) {
        std::string work = std::exchange(state.open->work, {});
        if (!work.empty()) folded.summary.append(folded.summary.empty() ? "" : "\n").append(work);
        state.open->tools.clear();
    }
    return folded;
}

Texts said_by_user(const CompactionState& state) {
    Texts said;
    for (const CompactedTurn& turn : state.turns)
        said.insert(said.end(), turn.users.begin(), turn.users.end());
    if (state.open) {
        said.push_back(state.open->text);
        said.insert(said.end(), state.open->users.begin(), state.open->users.end());
    }
    // After a fold the finished turns are gone, and these entries still carry rules from them.
    for (const NotesEntry& entry : state.entries)
        if (entry.is("R") && !entry.is_doubted()) said.push_back(entry.text);
    return said;
}

}  // namespace zelk::agent
