/*
 * Prints a saved session, or one of its agents, as text or JSON. The reference is resolved to an
 * id, the log or the old layout's conversation is read into a Detail, and one of two writers turns
 * that into a string. Nothing is printed until the whole string is ready, so a failure on the way
 * leaves no half-written output. The exception is `last` without a tail, which gives a short
 * summary from the catalog instead of the history. The verbs `recover` and `fork` are handed on
 * before any of this.
 */
#include "engine/cli/sessions/inspect.h"

#include <fmt/format.h>

#include <cstdlib>

#include "base/files/home.h"
#include "base/files/resolve_path.h"
#include "base/json/json.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/agent/compaction/block.h"
#include "engine/cli/console.h"
#include "engine/cli/sessions/arguments.h"
#include "engine/cli/sessions/errors.h"
#include "engine/cli/sessions/fork.h"
#include "engine/cli/sessions/recover.h"
#include "engine/cli/usage_error.h"
#include "engine/conversation/words.h"
#include "engine/sessions/legacy/old_list.h"
#include "engine/sessions/list/agents.h"
#include "engine/sessions/list/pages.h"
#include "engine/sessions/load/history.h"
#include "engine/sessions/load/rebuild.h"
#include "engine/sessions/log/summary.h"
#include "engine/sessions/records/turn_json.h"
#include "engine/sessions/store/blobs.h"

namespace zelk::cli {
namespace {

using sessions::SessionStore;

struct Detail {
    std::string id, address, language;  // address: of an agent, as it was asked for
    int64_t created_ms{}, updated_ms{};
    History history;    // with a summary wherever a compaction was made
    // Together with the size of history this gives the full length, and it shifts the numbers of
    // the entries shown: with 7 left out, the first one shown is number 8.
    uint64_t before{};  // entries that aren't shown
};
// Of a session that an earlier version left: it stays as it is.
Result<Detail> read_old_detail(SessionStore& store, const std::string& id, std::optional<size_t> tail) {
    auto old = sessions::read_old_conversation(store, id);
    // The same renaming as for a fork: Corrupt has a row in the table of store errors.
    if (!old && old.error() == "InvalidSessionFormat") return fail("Corrupt", old.error().text);
    if (!old) return std::unexpected(std::move(old).error());
    Detail detail{.id = id,
                  .language = old->session.language,
                  .created_ms = old->session.created_ms,
                  .updated_ms = old->session.updated_ms,
                  .history = std::move(old->history)};
    // With 10 entries and a tail of 3, before becomes 7 and the first 7 are erased. A tail as long
    // as the history or longer keeps everything and leaves before at 0.
    if (tail && *tail < detail.history.size()) {
        detail.before = detail.history.size() - *tail;
        detail.history.erase(detail.history.begin(),
                             detail.history.begin() + static_cast<ptrdiff_t>(detail.before));
    }
    return detail;
}

// `tail`: only so many of the last entries.
Result<Detail> read_detail(SessionStore& store, const std::string& id, bool is_agent,
                           std::optional<size_t> tail) {
    auto opened = sessions::open_log(store, id);
    // The old layout is tried only when no current log exists; other failures, such as a busy or
    // corrupt log, are not hidden by a second attempt.
    if (!opened && opened.error() == "NotFound") return read_old_detail(store, id, tail);
    const sessions::StoredLog log = TRY(std::move(opened));
    const sessions::LogSummary summary = TRY(sessions::summarize_log(log.file.get(), log.end));
    // Must agree both ways: an agent's session can't be read by its bare id, nor a main session as
    // an agent. Either mismatch reaches the user as a record that was not found.
    if (summary.origin.parent.has_value() != is_agent) return fail("ChildSession");
    Detail detail{.id = id,
                  .created_ms = static_cast<int64_t>(summary.created),
                  .updated_ms = static_cast<int64_t>(summary.updated)};
    // The setting holds JSON text; when it is absent or can't be parsed, the language stays empty.
    if (const auto& language = summary.state.setting(sessions::SessionSettingKey::language))
        if (auto text = json::Document::parse(*language)) detail.language = text->root().text();
    // Running totals from the start of the session, never reset at a compaction. After 3 turns the
    // first summary gets removed_turns 3 and compaction_count 1; after 2 more turns the next gets
    // 5 and 2.
    uint64_t turns = 0, compactions = 0;
    auto take = [&](sessions::StoredEntry entry) -> Result<void> {
        if (auto* compacted = std::get_if<CompactedSummary>(&entry.entry)) {
            compacted->removed_turns = turns;
            compacted->compaction_count = ++compactions;
        } else {
            ++turns;
        }
        // Entries must arrive oldest first, since both the counters and the numbers printed later
        // follow this order.
        detail.history.push_back(std::make_shared<const HistoryEntry>(std::move(entry.entry)));
        return {};
    };
    if (tail) {
        auto last = TRY(sessions::load_last_entries(log, summary.state, *tail));
        // The counters have to start at what came before the tail, and be set before the loop. If
        // 3 turns were left out, a summary that opens the tail still gets removed_turns 3 instead
        // of 0.
        detail.before = last.before;
        turns = last.turns;
        compactions = last.compactions;
        for (sessions::StoredEntry& entry : last.entries) TRY(take(std::move(entry)));
        return detail;
    }
    auto blobs = log.folder.folder("blobs");
    auto blob = [&](std::string_view digest) -> Result<std::string> {
        // A missing blobs folder matters only when an entry asks for a blob, so a session without
        // blobs can still be read.
        if (!blobs) return fail("NotFound");
        return sessions::read_blob(*blobs, digest);
    };
    // Stops at the same end as the summary above, so lines appended since then by another process
    // are left out and both describe the same stretch of the log.
    sessions::LogReader lines(log.file.get(), 0, log.end);
    TRY(sessions::rebuild_conversation(lines, blob, take));
    return detail;
}

// Decides whether there is an execution part to show. The text form leaves an idle one out for
// every turn, JSON only for an interrupted turn.
bool is_idle(const TurnRecord& record) {
    return record.tool_steps.empty() && record.files.empty() && record.steering.empty() &&
           record.context_notes.empty();
}

// Appends one history entry to a string that the caller owns and that must outlive this object.
// The headings rely on block() to end with a line break, so that the next one starts on its own
// line.
class TextForm {
public:
    explicit TextForm(std::string& out) : out_(out) {}

    void add(const HistoryEntry& entry) {
        if (const auto* turn = std::get_if<Turn>(&entry)) return add(*turn);
        const auto& compacted = std::get<CompactedSummary>(entry);
        out_ += fmt::format("[compacted] removed_turns={} compactions={}\n", compacted.removed_turns,
                            compacted.compaction_count);
        // The text shows the summary as summary_for_model returns it, while json_form writes the
        // stored one.
        block(agent::summary_for_model(compacted.summary));
    }

private:
    void block(std::string_view text) {
        // A word stands in for empty text, so that a heading is never followed by nothing.
        if (text.empty()) return void(out_ += "(empty)\n");
        // Line breaks and tabs are kept here because this is running text; ids, names and paths go
        // through printable without that option.
        out_ += printable(text, Keep::lines_and_tabs);
        if (!out_.ends_with('\n')) out_ += '\n';
    }

    void add(const Turn& turn) {
        out_ += "[user]\n";
        block(turn.user.text);
        if (const auto& images = turn.user.images; !images.empty()) {
            out_ += fmt::format("[images] {}\n", images.size());
            for (const ImageAttachment& image : images)
                out_ += fmt::format(" - {} ({})\n", printable(image.path), printable(image.media_type));
        }
        add(turn.execution);
        // An interrupted turn without an answer gets no assistant heading. A finished turn always
        // does, and an empty answer then shows as (empty).
        if (!turn.interruption || !turn.assistant.text.empty()) {
            out_ += "[assistant]\n";
            block(turn.assistant.text);
        }
        if (!turn.interruption) return;
        out_ += "[interrupted]\n";
        if (const auto& call = turn.interruption->tool_call)
            out_ +=
                fmt::format("tool_call_id: {}\ntool_name: {}\n", printable(call->id), printable(call->name));
        else
            out_ += "tool: (none)\n";
        if (const Texts& done = turn.interruption->completed_tools; !done.empty())
            out_ += "completed_tools: " + printable(join(done, ", ")) + "\n";
    }

    void add(const TurnRecord& record) {
        if (is_idle(record)) return;
        auto outcome = [](bool failed) { return failed ? "failure" : "success"; };
        out_ += "[execution]\n";
        for (const ToolStep& step : record.tool_steps) {
            if (!step.assistant.text.empty()) {
                out_ += "assistant:\n";
                block(step.assistant.text);
            }
            // A step's calls are all printed before its results, so with more than one call the
            // reader pairs them by the id on both lines.
            for (const ToolCall& call : step.assistant.tool_calls) {
                out_ +=
                    fmt::format("tool_call: {} {}\narguments:\n", printable(call.id), printable(call.name));
                block(call.arguments_json);
            }
            for (const ToolResult& result : step.tool_results) {
                out_ += fmt::format("tool_result: {} {} {}\noutput:\n", printable(result.call_id),
                                    printable(result.tool_name), outcome(result.failed));
                block(result.output);
            }
        }
        for (const TurnFileEntry& file : record.files)
            out_ += fmt::format("file: {} {} {}\n", kFileActionWords[file.action], outcome(file.failed),
                                printable(file.path));
    }

    std::string& out_;
};

std::string text_form(const Detail& detail, bool tail) {
    std::string out = fmt::format("[session] {}\n", printable(detail.id));
    if (!detail.address.empty()) out += fmt::format("address: {}\n", printable(detail.address));
    out += fmt::format("created_at_ms: {}\nupdated_at_ms: {}\nlanguage: {}\nhistory_len: {}\n",
                       detail.created_ms, detail.updated_ms, printable(detail.language),
                       detail.before + detail.history.size());
    if (tail) out += fmt::format("first_turn: {}\n", detail.before + 1);
    // Tests the full length rather than what is shown, so a tail that shows nothing isn't taken
    // for an empty session.
    if (detail.before + detail.history.size() == 0) out += "\n(no history yet)\n";
    for (size_t i = 0; i < detail.history.size(); ++i) {
        // The number counts entries, so a compaction summary takes one too, just as in
        // history_len.
        out += fmt::format("\n[turn {}]\n", detail.before + i + 1);
        TextForm(out).add(*detail.history[i]);
    }
    return out;
}

void write_call(json::Writer& out, const ToolCall& call) {
    out.begin_object().member("id", call.id).member("name", call.name);
    out.member("arguments_json", call.arguments_json).end_object();
}

// Writes members only: the caller has begun the object and ends it. On an error the JSON is left
// unfinished and has to be thrown away, as json_form does by returning.
Result<void> write_turn(json::Writer& out, const Turn& turn) {
    const auto& how = turn.interruption;
    out.member("kind", how ? "interrupted" : "assistant");
    out.key("user").begin_object().member("text", turn.user.text).key("images").begin_array();
    for (const ImageAttachment& image : turn.user.images)
        out.begin_object().member("path", image.path).member("media_type", image.media_type).end_object();
    out.end_array().end_object().key("assistant");
    // Null marks an interrupted turn that never got to an answer; a finished turn with an empty
    // answer keeps its empty string.
    how&& turn.assistant.text.empty() ? out.null() : out.value(turn.assistant.text);
    if (how) {
        out.key("tool_call");
        // The cast gives both branches the type void, which write_call returns.
        how->tool_call ? write_call(out, *how->tool_call) : void(out.null());
        out.key("completed_tool_names").begin_array();
        for (const std::string& name : how->completed_tools) out.value(name);
        out.end_array();
    }
    // A finished turn has this member even when nothing was run. The value is ready-made JSON, so
    // it goes in raw and not as a quoted string.
    if (!how || !is_idle(turn.execution))
        out.key("execution").raw(TRY(sessions::first_schema_turn_json(turn.execution)));
    return {};
}

Result<std::string> json_form(const Detail& detail, bool tail) {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("kind", "session_detail").member("id", detail.id);
    if (!detail.address.empty()) out.member("address", detail.address);
    out.member("created_at_ms", detail.created_ms).member("updated_at_ms", detail.updated_ms);
    out.member("history_len", detail.before + detail.history.size());
    // Present only when a tail was asked for, even if that tail covered the whole history and the
    // value is 1.
    if (tail) out.member("first_turn", detail.before + 1);
    out.member("conversation_language", detail.language).key("history").begin_array();
    for (const auto& entry : detail.history) {
        out.begin_object();
        if (const auto* compacted = std::get_if<CompactedSummary>(entry.get()))
            out.member("kind", "compacted_summary")
                .member("summary", compacted->summary)
                .member("removed_turn_count", compacted->removed_turns)
                .member("compaction_count", compacted->compaction_count);
        else
            TRY(write_turn(out, std::get<Turn>(*entry)));
        out.end_object();
    }
    out.end_array().end_object();
    return text + "\n";
}

std::string summary_form(const sessions::CatalogEntry& entry, bool json) {
    if (!json)
        return fmt::format(
            "[session] {}\ncreated_at_ms: {}\nupdated_at_ms: {}\nlanguage: {}\nhistory_len: {}\n\n",
            printable(entry.id), entry.created_at_ms, entry.updated_at_ms,
            printable(entry.conversation_language), entry.history_len);
    std::string text;
    json::Writer out(text);
    out.begin_object().member("kind", "session_summary").member("id", entry.id);
    out.member("title", entry.title.empty() ? "Untitled session" : std::string_view(entry.title));
    write_or_null(out, "preview", entry.preview);
    write_or_null(out, "workspace_root", entry.workspace_root);
    write_or_null(out, "origin_workspace_root", entry.origin_workspace_root);
    out.member("created_at_ms", entry.created_at_ms).member("updated_at_ms", entry.updated_at_ms);
    out.member("history_len", entry.history_len);
    out.member("conversation_language", entry.conversation_language).end_object();
    return text + "\n";
}

// What is to be printed. `id`: of the session or agent, once that is known.
Result<std::string> inspect(const SessionReference& request, std::string& id) {
    if (state_folder().empty()) return fail("HomeNotSet");
    SessionStore& store = *SessionStore::of_home();
    // Set at once and refined below, so that a failure at any later step is reported with the best
    // name known so far.
    id = request.session;
    // The words `last` and `current` have a meaning only when the reference wasn't given as an id;
    // with is_id set they are looked up literally.
    if (!request.is_id && id == "last") {
        const std::string workspace = TRY(current_folder());
        id = TRY(sessions::latest_session(store, workspace));
        // The summary comes from the workspace's first page of one entry, without reading a log.
        // Should the page be empty, the full detail is read instead.
        if (!request.tail) {
            const auto page = TRY(sessions::list_sessions_page(store, workspace, {}, 1));
            if (!page.entries.empty()) return summary_form(page.entries[0], request.json);
        }
    } else if (!request.is_id && id == "current") {
        const char* named = std::getenv("ZELK_SESSION_ID");
        // A variable that is set but empty counts as not set, here and for the agent below.
        if (!named || !*named) return fail("NotInZelkSession");
        id = named;
        // A slash separates session and agent in an address, so one inside the variable would be
        // read as an agent. The agent has its own variable: session abc and agent sub give
        // abc/sub.
        if (id.contains('/')) return fail("InvalidSessionId");
        if (const char* agent = std::getenv("ZELK_AGENT"); agent && *agent) id.append("/").append(agent);
    }
    const bool is_agent = id.contains('/');
    // An agent is saved as a session of its own, so its address is first turned into the id of
    // that session. The address goes into the detail as well, next to the id.
    const std::string session = is_agent ? TRY(sessions::session_of_agent(store, id)) : id;
    Detail detail = TRY(read_detail(store, session, is_agent, request.tail));
    if (is_agent) detail.address = id;
    return request.json ? json_form(detail, request.tail.has_value())
                        : text_form(detail, request.tail.has_value());
}

}  // namespace

Result<int> run_session(const Invocation& invocation) {
    const std::string_view verb = invocation.words.empty() ? "" : std::string_view(invocation.words[0]);
    // The verbs come first, so neither word in first place is taken for the name of a session.
    if (verb == "recover") return run_session_recover(invocation);
    if (verb == "fork") return run_session_fork(invocation);
    const auto request = read_session_reference(invocation.command.flags, invocation.words);
    if (!request || request->session.empty())
        return report_usage_error(invocation, "InvalidSessionDetailArgs");
    std::string id;
    const auto text = inspect(*request, id);
    // The id is still empty when the failure came before a session was named, as with HomeNotSet.
    if (!text) return report_open_failure(id, text.error(), request->json);
    TRY(write_out(*text));
    return 0;
}

}  // namespace zelk::cli
