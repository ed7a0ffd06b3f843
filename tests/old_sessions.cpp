/*
 * Writes conversations to disk in three older layouts, so that tests have old sessions to open.
 * Two layouts keep a log of numbered events beside session.json, the third puts all turns into
 * session.json itself. Today's record and JSON functions supply the content, and the code here
 * renames, drops or wraps it to fit the old form. Logs are gathered in memory and written once
 * complete, because sequence numbers and byte counts run through the whole text. Times count from
 * a fixed start, not from the clock.
 */
#include "tests/old_sessions.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <stdexcept>

#include "base/crypto/hash.h"
#include "base/json/writer.h"
#include "base/text/base64.h"
#include "engine/sessions/records/turn_items.h"
#include "engine/sessions/records/turn_json.h"

namespace zelk::test {
namespace {

// In milliseconds. Events add their sequence number, so the third is stamped 1600000000003, and a
// session counts as updated 5000 after its start.
constexpr int64_t kBegan = 1'600'000'000'000;

// A failed conversion throws with the error's name and text, so it can't leave a half-converted
// session unnoticed. The value is moved out, which is fine as the result is this function's own.
template <typename T>
T value_of(Result<T> result) {
    if (!result) throw std::runtime_error(std::string(result.error().name) + " " + result.error().text);
    return *std::move(result);
}

// Two record types had other names in the old log; the rest pass through unchanged.
std::string event_name(const std::string& type) {
    return type == "turn_end" ? "turn_completed" : type == "interruption" ? "interrupted" : type;
}

// One writer serves a whole session, since its counters for events and stored results run on from
// turn to turn. It keeps a reference to the home, which must outlive it.
class EventsWriter {
public:
    EventsWriter(const TempFolder& home, std::string folder) : home_(home), folder_(std::move(folder)) {}

    // Takes the turn by value because it rewrites images and results. The images must be done
    // before prompt_records reads them, and the prompt's events come before those of the ending.
    void add(Turn turn) {
        for (ImageAttachment& image : turn.user.images) {
            if (!image.bytes) continue;
            // The hash and the file need the bytes, so both come before the reset. The name holds
            // the first 16 of 64 hex digits, as in images/image-3-<16 digits>.bin, and the folder
            // already ends in a slash.
            image.snapshot_sha256 = sha256_hex(*image.bytes);
            image.snapshot_path =
                fmt::format("images/image-{}-{}.bin", image.id, image.snapshot_sha256.substr(0, 16));
            home_.write(folder_ + image.snapshot_path, *image.bytes);
            image.bytes.reset();
        }
        add(value_of(sessions::prompt_records(turn.user)));
        sessions::WrittenTurn written;
        // Handed to ending_records to store a tool's output in a file of its own. The first is
        // result-1.txt; the handle leaves out the tool-results/ folder.
        auto save = [&](ToolResult& result) -> Result<void> {
            result.output_handle = fmt::format("result-{}.txt", ++results_);
            result.stored_bytes = result.output.size();
            result.preview = result.output.substr(0, 100);
            home_.write(folder_ + "tool-results/" + result.output_handle, result.output);
            return {};
        };
        add(value_of(sessions::ending_records(turn, written, save)));
    }
    const std::string& text() const { return text_; }

private:
    void add(const std::vector<sessions::Record>& records) {
        for (const sessions::Record& record : records) {
            // Types that this old log is written without. They are skipped before the number is
            // raised, so the sequence has no gaps.
            constexpr std::string_view kOfToday[] = {
                "author",         "child_report",        "file_review",     "subagent_started",
                "opened_record",  "tool_display_output", "mcp_bridge_call", "cancelled_command",
                "cancelled_wait", "cancel_question",     "failure"};
            const auto* item = std::get_if<sessions::Item>(&record);
            if (!item || std::ranges::find(kOfToday, item->type) != std::end(kOfToday)) continue;
            ++seq_;
            // Doubled braces are fmt's escape for single ones. A first event of type turn_end
            // becomes
            // {"schema_version":3,"seq":1,"timestamp_ms":1600000000001,"event":{"turn_completed":...}}.
            text_ += fmt::format(R"({{"schema_version":3,"seq":{},"timestamp_ms":{},"event":{{"{}":{}}}}})",
                                 seq_, kBegan + seq_, event_name(item->type), item->json) +
                     "\n";
        }
    }

    const TempFolder& home_;
    const std::string folder_;
    std::string text_;
    int64_t seq_ = 0;
    int results_ = 0;
};

// Needs at least one turn: the first goes into the replaced state, and at(0) throws when there is
// none.
void write_event_log(const TempFolder& home, const std::string& folder, const std::string& id,
                     const std::vector<Turn>& turns) {
    // The same id stands for the log, the replacement and the authority, and it also names the
    // commit file.
    const std::string generation(32, 'a');
    std::string log;
    int seq = 0;
    // Numbers from 1 and derives the event id from the number as 32 hex digits, so event 10 ends
    // in 0a. The payload goes in as it is and must already be JSON.
    auto add = [&](const std::string& kind, const std::string& payload) {
        ++seq;
        log += fmt::format(R"({{"schema_version":1,"log_generation":"{}","seq":{},"event_id":"{:032x}",)"
                           R"("timestamp_ms":{},"kind":"{}","payload":{}}})",
                           generation, seq, seq, kBegan + seq, kind, payload) +
               "\n";
    };
    // What the preferences amount to after the change below: the session starts with model n and
    // low effort and ends with m and high. The workspace likewise moves from /old to /work.
    const std::string model = R"({"provider":"grok","model":"m","effort":"high","fast_mode":true})";
    add("session_started",
        fmt::format(R"({{"id":"{}","origin_workspace_root":"/old","workspace_root":"/old",)"
                    R"("preferences":{{"provider":"grok","model":"n","effort":"low","fast_mode":true}},)"
                    R"("created_at_ms":{},"conversation_language":"en"}})",
                    id, kBegan));
    add("workspace_rebound", R"({"previous_workspace_root":"/old","workspace_root":"/work"})");
    add("preferences_changed", R"({"model":"m","effort":"high"})");
    auto commit = [&](const std::string& entry) {
        add("history_turn_committed", fmt::format(R"({{"turn":{},"conversation_language":"en",)"
                                                  R"("total_input_tokens":1,"total_output_tokens":1}})",
                                                  entry));
    };
    // This turn must not survive: the state replacement that follows leaves it out, so a reader
    // that merely collected commits would show "replaced".
    commit(R"({"kind":"assistant","user":{"text":"replaced","images":[]},"assistant":"","execution":)"
           R"({"schema_version":1,"tool_steps":[],"files":[]}})");
    // The state is replaced by one with the first turn.
    const std::string state = fmt::format(R"({{"id":"{}","history":[{}]}})", id,
                                          value_of(sessions::history_entry_json(turns.at(0))));
    // Size and hash are those of the raw state, before base64. With a single chunk, the chunk's
    // hash equals that of the whole.
    const std::string about =
        fmt::format(R"("replacement_id":"{}","encoded_bytes":{},"sha256":"{}","chunk_count":1)", generation,
                    state.size(), sha256_hex(state));
    add("state_replacement_started", "{\"reason\":\"compaction\"," + about + "}");
    add("state_replacement_chunk",
        fmt::format(
            R"({{"replacement_id":"{}","chunk_index":0,"raw_bytes":{},"chunk_sha256":"{}","base64":"{}"}})",
            generation, state.size(), sha256_hex(state), base64(state)));
    add("state_replacement_committed", "{" + about + "}");
    // Starts at 1, as the first turn is already in the state.
    for (size_t i = 1; i < turns.size(); ++i) commit(value_of(sessions::history_entry_json(turns[i])));
    // Taken before the next commit, so number and size end at the last turn. Seven events precede
    // the later turns: with two turns, through_seq is 8.
    home.write(folder + "commit." + generation + ".json",
               fmt::format(R"({{"schema_version":1,"session_id":"{}","log_generation":"{}","through_seq":{},)"
                           R"("through_event_id":"{:032x}","through_event_log_bytes":{}}})",
                           id, generation, seq, seq, log.size()));
    // Lies past the mark just written, as event 9 with two turns, and so isn't part of the
    // committed history.
    commit(R"({"kind":"never committed"})");
    home.write(folder + "events.jsonl", log);
    home.write(folder + "authority.json",
               fmt::format(R"({{"schema_version":1,"storage_format":"event_log_v1","source":"native_create",)"
                           R"("session_id":"{}","authority_id":"{}"}})",
                           id, generation));
    // Here the byte count covers the whole log, including the uncommitted tail, while history_len
    // counts only the given turns.
    home.write(folder + "session.json",
               fmt::format(R"({{"schema_version":3,"storage_format":"event_log_v1","id":"{}",)"
                           R"("created_at_ms":{},"updated_at_ms":{},"origin_workspace_root":"/old",)"
                           R"("workspace_root":"/work","conversation_language":"en","preferences":{},)"
                           R"("event_log_bytes":{},"history_len":{}}})",
                           id, kBegan, kBegan + 5000, model, log.size(), turns.size()));
    home.write(folder + "display.json", R"({"schema_version":1,"title":"Old days","preview":"look"})");
}

// Keeps only the text of the prompt, so pictures are lost. A failed turn gets kind "interrupted"
// with terminal_reason "failed", any other interruption "cancelled"; a finished turn has no
// terminal_reason.
std::string single_file_entry(const Turn& turn) {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("kind", turn.interruption ? "interrupted" : "assistant");
    out.key("user").begin_object().member("text", turn.user.text).end_object();
    out.member("assistant", turn.assistant.text);
    if (turn.interruption) out.member("terminal_reason", turn.interruption->failed ? "failed" : "cancelled");
    out.key("execution").raw(value_of(sessions::first_schema_turn_json(turn.execution))).end_object();
    return text;
}

}  // namespace

// Without turns, events gives an empty log and single_file an empty history, while event_log_v1
// throws.
void write_old_session(const TempFolder& home, const std::string& id, OldLayout layout,
                       const std::vector<Turn>& turns) {
    const std::string folder = "sessions/" + id + "/";
    if (layout == OldLayout::events) {
        EventsWriter events(home, folder);
        for (const Turn& turn : turns) events.add(turn);
        home.write(folder + "events.jsonl", events.text());
        home.write(
            folder + "session.json",
            fmt::format(R"({{"schema_version":4,"id":"{}","origin_workspace_root":"/old",)"
                        R"("workspace_root":"/work","created_at_ms":{},"updated_at_ms":{},)"
                        R"("conversation_language":" en","provider":"grok","model":"m","effort":"high",)"
                        R"("fast_mode":true,"title":"Old days"}})",
                        id, kBegan, kBegan + 5000));
        return;
    }
    if (layout == OldLayout::event_log_v1) return write_event_log(home, folder, id, turns);
    std::string history;
    // The comma goes before each entry but the first, which finds the history still empty.
    for (const Turn& turn : turns) history += (history.empty() ? "" : ",") + single_file_entry(turn);
    home.write(
        folder + "session.json",
        fmt::format(R"({{"schema_version":2,"id":"{}","workspace_root":"/work","created_at_ms":{},)"
                    R"("updated_at_ms":{},"conversation_language":"en","history_len":{},"history":[{}]}})",
                    id, kBegan, kBegan + 5000, turns.size(), history));
}

}  // namespace zelk::test
