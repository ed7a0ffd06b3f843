/*
 * Folds records into a running SessionState, and turns that state into JSON and back. apply()
 * sends a record through Fold and then sets the last number and the closed flag. Records must come
 * in log order, because turns, children and inputs are judged by what came before. state_json()
 * and read_state() have to agree on member names and on what a missing member means. The last
 * number and the closed flag aren't in the JSON, so a reader of it must get them elsewhere.
 */
#include "engine/sessions/log/state.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "engine/sessions/log/words.h"

namespace zelk::sessions {
namespace {

// Holds for folding and for reading back alike, so a state that was folded here can be read again.
constexpr size_t kMaxOpenInputs = 256;

// Stops at the top instead of wrapping to 0.
uint64_t plus_one(uint64_t number) { return number == UINT64_MAX ? number : number + 1; }

// The pointer goes into `children` and is good until that vector grows.
ChildState* find_child(SessionState& state, std::string_view id) {
    auto found = std::ranges::find(state.children, id, &ChildState::id);
    return found == state.children.end() ? nullptr : &*found;
}

struct Fold {
    SessionState& state;
    // `seq` and `offset` are those of the record being folded; state.last_seq is still the one
    // before it. Children from lines up to `fork_seq` are not taken into the state.
    uint64_t seq, offset, fork_seq;

    // `counter` is state.committed or state.interrupted. It rises only while their sum is below
    // UINT64_MAX, so the sum can't overflow, and `continued` can't pass the sum. From committed 3,
    // interrupted 1, continued 1, committing a turn that continues gives 4, 1 and 2.
    void end_turn(uint64_t& counter) {
        state.open_turn.reset();
        state.cancelling = false;
        if (state.committed < UINT64_MAX - state.interrupted) {
            ++counter;
            if (state.continues) state.continued = plus_one(state.continued);
        }
        state.continues = false;
    }
    void input_gone(uint64_t id) {
        if (!state.inputs) return;
        // The erase has to run first, as its count decides the rest. An id that isn't open but is
        // at most last_id is ignored, such as a second delivery. A higher id was never seen
        // accepted, so the list can't be relied on and becomes unknown.
        if (std::erase_if(state.inputs->open, [&](const OpenInput& input) { return input.id == id; }) == 0 &&
            id > state.inputs->last_id)
            state.inputs.reset();
    }

    void operator()(const SessionCreated&) {}
    void operator()(const TurnStarted& started) {
        state.open_turn = started.turn;
        // Also clears what an earlier turn left behind if its end isn't in the log.
        state.cancelling = state.continues = false;
        // A lower number than before doesn't pull last_turn back.
        state.last_turn = std::max(state.last_turn, started.turn);
    }
    void operator()(const Item& item) {
        // An item outside a turn has no turn to mark.
        if (state.open_turn && SessionState::continues_turn(item.type)) state.continues = true;
    }
    void operator()(const Compacted&) {
        state.last_compaction_seq = seq;
        state.compaction_offset = offset;
    }
    void operator()(const TurnCommitted&) { end_turn(state.committed); }
    void operator()(const TurnInterrupted& interrupted) {
        end_turn(state.interrupted);
        state.last_interrupted = {interrupted.turn, interrupted.reason};
    }
    void operator()(const SettingChanged& setting) {
        // The last value wins, and it stays JSON text.
        state.settings[static_cast<size_t>(setting.key)] = setting.json;
    }
    void operator()(const ChildSpawned& spawned) {
        if (seq <= fork_seq) return;
        // A child spawned again gets its old entry updated, not a second one.
        ChildState* child = find_child(state, spawned.child);
        if (!child) child = &state.children.emplace_back();
        child->id = spawned.child;
        child->work_id = spawned.work_id;
        child->spawn_json = spawned.json;
        child->seq = seq;
        child->open = true;
    }
    void operator()(const ChildFinished& finished) {
        if (seq <= fork_seq) return;
        ChildState* child = find_child(state, finished.child);
        // The finish must be for the work that is open now. If a child was spawned for work A and
        // then for B, a late finish of A changes nothing. Neither does a second finish of B, since
        // `open` is false by then.
        if (!child || !child->open || child->work_id != finished.work_id) return;
        child->finish_json = finished.json;
        child->outcome = finished.outcome;
        child->seq = seq;
        child->open = false;
    }
    void operator()(const Snapshot&) {}
    void operator()(const Closed&) {}
    void operator()(const InputAccepted& input) {
        if (!state.inputs) return;
        // Ids must rise: after 4, another 4 or a 3 makes the inputs unknown. So does one more
        // accept when 256 are open. Unknown lasts, as no record here brings the list back.
        if (input.id <= state.inputs->last_id || state.inputs->open.size() >= kMaxOpenInputs)
            return state.inputs.reset();
        state.inputs->open.push_back({input.id, seq, offset});
        state.inputs->last_id = input.id;
    }
    void operator()(const InputDelivered& input) { input_gone(input.id); }
    void operator()(const InputWithdrawn& input) { input_gone(input.id); }
    void operator()(const TurnCancelling&) { state.cancelling = true; }
};

void write_child(json::Writer& writer, const ChildState& child) {
    writer.begin_object().member("id", child.id).member("work_id", child.work_id);
    writer.member("open", child.open).member("seq", child.seq);
    if (child.outcome) writer.member("outcome", word(*child.outcome));
    if (child.spawn_json) writer.key("spawn_data").raw(*child.spawn_json);
    if (child.finish_json) writer.key("finish_data").raw(*child.finish_json);
    writer.end_object();
}

// Reads members of one object; what has the wrong shape is remembered until the end.
struct Reader {
    json::Value object;
    bool bad = false;

    // A null counts as missing, which fits write_or_null() on the writing side.
    bool there(std::string_view key) const { return object[key] && !object[key].is(json::Kind::null); }
    std::optional<uint64_t> number(std::string_view key) {
        auto number = object[key].unsigned_();
        // Missing is fine and gives nothing; present but not a number gives nothing and sets
        // `bad`. Callers can thus use value_or() and test `bad` once at the end.
        bad |= there(key) && !number;
        return number;
    }
    bool yes(std::string_view key) {
        auto yes = object[key].boolean();
        bad |= there(key) && !yes;
        return yes.value_or(false);
    }
    template <typename Enum, size_t kSize>
    std::optional<Enum> named(std::string_view key, const EnumWords<Enum, kSize>& words) {
        auto found = stored_value(object[key], words);
        bad |= there(key) && !found;
        return found;
    }
    // Takes a value of any shape as text, so it can't set `bad`.
    std::optional<std::string> json(std::string_view key) const {
        return there(key) ? std::optional(std::string(object[key].raw())) : std::nullopt;
    }
};

// `bad` is the caller's flag: nothing returned here means a broken state, not unknown inputs. If
// it is already set on entry, the list isn't read.
std::optional<SessionState::Inputs> read_inputs(json::Value value, bool& bad) {
    SessionState::Inputs inputs;
    auto last_id = value["last_id"].unsigned_();
    bad |= !last_id || !value["open"].is(json::Kind::array) || value["open"].size() > kMaxOpenInputs;
    if (bad) return {};
    inputs.last_id = *last_id;
    for (json::Value input : value["open"].items()) {
        auto id = input[0].unsigned_(), seq = input[1].unsigned_(), offset = input[2].unsigned_();
        // Each entry is [id, seq, offset], in the order in which state_json() writes them.
        bad |= !id || !seq || !offset || input.size() != 3;
        if (bad) return {};
        inputs.open.push_back({*id, *seq, *offset});
    }
    return inputs;
}

std::optional<ChildState> read_child(json::Value value) {
    Reader read{value};
    ChildState child;
    child.id = value["id"].text();
    child.work_id = value["work_id"].text();
    child.spawn_json = read.json("spawn_data");
    child.finish_json = read.json("finish_data");
    child.outcome = read.named("outcome", kChildOutcomeWords);
    child.seq = read.number("seq").value_or(0);
    child.open = read.yes("open");
    // text() and value_or() give no sign of a missing member, so the four required ones are
    // checked here.
    bool whole = value["id"].string() && value["work_id"].string() && read.there("open") && read.there("seq");
    return whole && !read.bad ? std::optional(std::move(child)) : std::nullopt;
}

}  // namespace

// Turns that were continued don't count as ended: committed 5, interrupted 2 and continued 3 give
// 4. The sum stops at UINT64_MAX, and the min() keeps the subtraction from going below 0.
uint64_t SessionState::ended_turns() const {
    uint64_t ended = committed > UINT64_MAX - interrupted ? UINT64_MAX : committed + interrupted;
    return ended - std::min(ended, continued);
}

void apply(SessionState& state, const Record& record, uint64_t seq, uint64_t offset, uint64_t fork_seq) {
    std::visit(Fold{state, seq, offset, fork_seq}, record);
    // Comes after the fold, which works with the old state. `closed` is true right after a Closed
    // record, and the next record of another kind clears it.
    state.last_seq = seq;
    state.closed = std::holds_alternative<Closed>(record);
}

std::string state_json(const SessionState& state) {
    std::string out;
    json::Writer writer(out, json::Writer::Style::store);
    writer.begin_object();
    write_or_null(writer, "open_turn", state.open_turn);
    if (state.cancelling) writer.member("open_turn_cancelling", true);
    if (state.continues) writer.member("open_turn_continues", true);
    writer.member("last_turn", state.last_turn).member("committed", state.committed);
    writer.member("interrupted", state.interrupted).member("continued", state.continued);
    writer.key("last_interrupted");
    if (state.last_interrupted)
        writer.begin_object()
            .member("turn", state.last_interrupted->first)
            .member("reason", word(state.last_interrupted->second))
            .end_object();
    else
        writer.null();
    // Settings stand beside the state's own members, so a setting's word must not equal one of
    // those names. Unset ones are left out.
    for (size_t i = 0; i < kSettingCount; ++i)
        if (state.settings[i]) writer.key(word(static_cast<SessionSettingKey>(i))).raw(*state.settings[i]);
    writer.key("children").begin_array();
    for (const ChildState& child : state.children) write_child(writer, child);
    writer.end_array();
    write_or_null(writer, "last_compaction_seq", state.last_compaction_seq);
    write_or_null(writer, "compaction_offset", state.compaction_offset);
    if (state.inputs) {
        writer.key("open_inputs")
            .begin_object()
            .member("last_id", state.inputs->last_id)
            .key("open")
            .begin_array();
        for (const OpenInput& input : state.inputs->open)
            writer.begin_array().value(input.id).value(input.seq).value(input.offset).end_array();
        writer.end_array().end_object();
    } else {
        // Says outright that the inputs are unknown, so read_state() can tell this from a state
        // that has no word on them.
        writer.member("open_inputs_unknown", true);
    }
    if (state.reports_from)
        writer.key("reports_from")
            .begin_array()
            .value(state.reports_from->first)
            .value(state.reports_from->second)
            .end_array();
    writer.end_object();
    return out;
}

Result<StoredState> read_state(std::string_view json) {
    auto document = json::Document::parse(std::string(json), {.max_depth = 256});
    if (!document) return fail("BadBody");
    Reader read{document->root()};
    StoredState stored;
    SessionState& state = stored.state;

    state.open_turn = read.number("open_turn");
    state.cancelling = read.yes("open_turn_cancelling");
    state.continues = read.yes("open_turn_continues");
    state.last_turn = read.number("last_turn").value_or(0);
    state.committed = read.number("committed").value_or(0);
    state.interrupted = read.number("interrupted").value_or(0);
    // Lets the caller tell a stored 0 from a state that doesn't have this count.
    stored.counts_continued = read.there("continued");
    state.continued = read.number("continued").value_or(0);
    if (read.there("last_interrupted")) {
        Reader last{read.object["last_interrupted"]};
        auto turn = last.number("turn");
        auto reason = last.named("reason", kInterruptWords);
        if (!turn || !reason || last.object.size() != 2) return fail("BadBody");
        state.last_interrupted = {*turn, *reason};
    }
    state.last_compaction_seq = read.number("last_compaction_seq");
    state.compaction_offset = read.number("compaction_offset");
    for (size_t i = 0; i < kSettingCount; ++i)
        if (json::Value value = read.object[word(static_cast<SessionSettingKey>(i))])
            state.settings[i] = std::string(value.raw());

    // Starts from unknown, so a missing list isn't taken for an empty one.
    state.inputs.reset();
    if (read.there("open_inputs"))
        state.inputs = read_inputs(read.object["open_inputs"], read.bad);
    else
        stored.inputs_given_up = read.yes("open_inputs_unknown");

    if (json::Value reports = read.object["reports_from"]) {
        auto seq = reports[0].unsigned_(), offset = reports[1].unsigned_();
        // A bad pair is marked and doesn't fail the state. [2, 50] is taken; [1, 50] is not, nor
        // is a missing seq, which value_or() turns into 0.
        if (reports.size() == 2 && offset && seq.value_or(0) >= 2)
            state.reports_from = {*seq, *offset};
        else
            stored.unreadable_reports = true;
    }
    // Must be there even without children, as state_json() writes the empty array too.
    if (!read.object["children"].is(json::Kind::array)) return fail("BadBody");
    for (json::Value value : read.object["children"].items()) {
        auto child = read_child(value);
        if (!child) return fail("BadBody");
        state.children.push_back(*std::move(child));
    }
    // The first comparison shows that the sum fits, so the one after it can add without wrapping.
    // A last_turn at the top would leave no number for another turn.
    if (read.bad || state.committed > UINT64_MAX - state.interrupted ||
        state.continued > state.committed + state.interrupted || state.last_turn == UINT64_MAX)
        return fail("BadBody");
    return stored;
}

}  // namespace zelk::sessions
