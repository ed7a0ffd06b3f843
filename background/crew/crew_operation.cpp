/*
 * Carries out one request on the Crew mates (list, create, send, pin, history or remove) and
 * answers with JSON text. Mates are read from and changed in the shared teammate store, while
 * messages sent here go to a history file for each mate. After a change the mate is read again, so
 * that the answer shows what was stored. Sending only records the message and returns a prompt for
 * the mate; no agent is started here.
 */
#include "background/crew/crew_operation.h"

#include <fmt/format.h>

#include <algorithm>

#include "background/crew/teammates.h"
#include "base/files/shared_file.h"
#include "base/json/edit.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/text/cut.h"

namespace zelk::background {
namespace {

constexpr size_t kMostHistory = 64 << 20;

void write_mate(json::Writer& out, const CrewTeammate& mate) {
    out.begin_object().member("id", mate.id).member("name", mate.name).member("role", mate.role);
    out.member("personality", mate.personality);
    write_or_null(out, "workspace", mate.workspace);
    write_or_null(out, "instance_id", mate.instance_id);
    out.member("pinned", mate.pinned).member("accent_hex", mate.accent_hex);
    out.member("avatar_idx", mate.avatar_idx % 4);
    write_or_null(out, "model", mate.model);
    out.member("status", mate.status).member("last_message", mate.last_message);
    out.member("last_time", mate.last_time).end_object();
}

// Tries the exact id, then the slug made of the target, then the name without regard to case, so
// an id wins over another mate's name. Returns a copy, because the list lives only within this
// call.
Result<CrewTeammate> find(std::string_view target) {
    target = trim(target);
    if (target.empty()) return fail("MissingTarget", "Name the mate by id or name");
    const std::vector<CrewTeammate> mates = stored_teammates();
    auto mate = std::ranges::find(mates, target, &CrewTeammate::id);
    if (mate == mates.end()) mate = std::ranges::find(mates, crew_slug(target), &CrewTeammate::id);
    if (mate == mates.end())
        mate = std::ranges::find_if(
            mates, [&](const CrewTeammate& one) { return equal_ignoring_case(one.name, target); });
    if (mate == mates.end()) return fail("UnknownMate", "No Crew mate matches that id or name");
    return *mate;
}

std::string answer_of(const CrewTeammate& mate) {
    std::string text;
    json::Writer out(text);
    write_mate(out.begin_object().key("bot"), mate);
    out.end_object();
    return text;
}

std::string list() {
    std::string text;
    json::Writer out(text);
    out.begin_object().key("bots").begin_array();
    const std::vector<CrewTeammate> mates = stored_teammates();
    for (const CrewTeammate& mate : mates) write_mate(out, mate);
    out.end_array().end_object();
    return text;
}

Result<std::string> create(const CrewRequest& request) {
    const std::string name(trim(request.name));
    if (name.empty()) return fail("MissingName", "Give the mate a name");
    auto text = [](std::string_view value, std::string_view otherwise = {}) {
        value = trim(value);
        return json::quoted(value.empty() ? otherwise : value);
    };
    auto optional = [](std::string_view value) {
        value = trim(value);
        return value.empty() ? std::string("null") : json::quoted(value);
    };
    // The values are JSON source, not plain text: strings carry their quotes, and numbers, null
    // and booleans are written bare. An empty workspace or model becomes null, an empty role
    // "Coworker". Avatars wrap round to 0 to 3, so 6 is stored as 2.
    const CrewFields fields{{"name", json::quoted(name)},
                            {"role", text(request.role, "Coworker")},
                            {"personality", text(request.personality)},
                            {"workspace", optional(request.workspace)},
                            {"instance_id", "null"},
                            {"pinned", request.pinned ? "true" : "false"},
                            {"accent_hex", "3900150"},
                            {"avatar_idx", std::to_string(request.avatar % 4)},
                            {"model", optional(request.model)},
                            {"status", "\"Idle\""},
                            {"last_message", "\"\""},
                            {"last_time", "\"\""}};
    // The same name means the same mate, made anew; another one never replaces them.
    const std::vector<CrewTeammate> mates = stored_teammates();
    // A mate of that name keeps the id, and with it the history file, whose name comes from the
    // id. All the fields above are overwritten, the status and last message too.
    const auto same = std::ranges::find_if(
        mates, [&](const CrewTeammate& one) { return equal_ignoring_case(one.name, name); });
    std::string id;
    if (same != mates.end()) {
        id = same->id;
        TRY(change_teammate(id, fields));
    } else {
        id = TRY(add_teammate(name, fields));
    }
    const CrewTeammate made = TRY(find(id));
    return answer_of(made);
}

// What is said to one mate from a shell lies in a file of its own.
Result<SharedFile> open_history(const CrewTeammate& mate) {
    const Folder folder = TRY(crew_folder());
    return SharedFile::open(folder, history_name(mate.id), kMostHistory);
}

Result<std::string> history(const CrewTeammate& mate) {
    const SharedFile file = TRY(open_history(mate));
    std::string text;
    json::Writer out(text);
    out.begin_object().member("bot_id", mate.id).key("messages");
    // The file's text goes into the answer as it stands, without being parsed; a blank file stands
    // for an empty list.
    out.raw(trim(file.text()).empty() ? std::string_view("[]") : trim(file.text())).end_object();
    return text;
}

// Has the members that crew_message_from_json reads. With from_bot null, the message counts as the
// person's.
std::string message_json(uint64_t number, std::string_view text, int64_t now_ms) {
    std::string json;
    json::Writer(json)
        .begin_object()
        .member("id", fmt::format("msg-{}-{}", now_ms, number))
        .key("from_bot")
        .null()
        .key("forwarded_to")
        .null()
        .member("text", text)
        .member("ts_ms", now_ms)
        .end_object();
    return json;
}

// The place sentence depends on whether the mate has an instance_id. The message comes last, after
// all instructions.
std::string mate_prompt(const CrewTeammate& mate, std::string_view message) {
    const std::string place =
        mate.instance_id ? fmt::format("You are running in hosted remote instance {}.", *mate.instance_id)
                         : "You are running locally in the user's Zelk workspace.";
    return fmt::format(
        "You are {}, a human-like AI coworker on the user's team. Role: {}. Personality: {} {} Reply warmly, "
        "concisely, and naturally like a real teammate. Never dump raw tool logs, shell traces, or noisy "
        "command output. Summarize what you did or found clearly, and if another teammate should handle a "
        "follow-up step, tag them with @Name (such as @Design mate or @QA mate).\n\nMessage from "
        "teammate:\n{}",
        mate.name, mate.role, mate.personality, place, message);
}

// The target and message are checked before any file is opened. The history is written before the
// mate's last message, so if the second step fails, the message is already kept.
Result<std::string> send(const CrewRequest& request, int64_t now_ms) {
    if (trim(request.target).empty()) return fail("MissingTarget", "Name the mate by id or name");
    const std::string message(trim(request.message));
    if (message.empty()) return fail("MissingMessage", "Include a message to send");
    const CrewTeammate mate = TRY(find(request.target));
    SharedFile file = TRY(open_history(mate));
    json::Editor history =
        TRY(json::Editor::open(trim(file.text()).empty() ? "[]" : std::string(file.text())));
    // The size is also the index just behind the last entry, so setting it appends: with 3
    // messages the new one goes to index 3 and its id ends in 4.
    const size_t count = history.root().size();
    const std::string entry = message_json(count + 1, message, now_ms);
    TRY(history.set({count}, entry));
    TRY(file.replace(history.text()));
    TRY(change_teammate(mate.id, {{"last_message", json::quoted(message)}, {"last_time", "\"just now\""}}));
    // Read again, as the copy from above still has the old last message.
    const CrewTeammate now = TRY(find(mate.id));
    std::string text;
    json::Writer out(text);
    write_mate(out.begin_object().key("bot"), now);
    out.key("message").raw(entry).member("prompt", mate_prompt(now, message)).end_object();
    return text;
}

Result<std::string> run(const CrewRequest& request, int64_t now_ms) {
    // Comes before every operation, even list: while the stored mates can't be read, nothing is
    // changed or shown as an empty crew.
    if (std::string problem = stored_teammates_problem(); !problem.empty())
        return fail("UnreadableCrew", std::move(problem));
    if (request.op == "list") return list();
    if (request.op == "create") return create(request);
    if (request.op == "send") return send(request, now_ms);
    // An unknown operation is refused before the mate is looked up, so it isn't reported as a
    // missing mate.
    if (request.op != "remove" && request.op != "pin" && request.op != "history")
        return fail("UnknownOp", "Unknown Crew operation");
    const CrewTeammate mate = TRY(find(request.target));
    if (request.op == "history") return history(mate);
    if (request.op == "pin") {
        // Pin is a switch: sent twice, it leaves the mate as before.
        TRY(change_teammate(mate.id, {{"pinned", mate.pinned ? "false" : "true"}}));
        const CrewTeammate now = TRY(find(mate.id));
        return answer_of(now);
    }
    // The mate goes first, so if that fails the history is still there. A history file that can't
    // be removed doesn't make the operation fail.
    TRY(remove_teammate(mate.id));
    if (auto folder = crew_folder({}, false)) (void)folder->remove_file(history_name(mate.id));
    return "{\"removed\":" + json::quoted(mate.id) + "}";
}

}  // namespace

Result<std::string> run_crew_operation(const CrewRequest& request, int64_t now_ms) {
    auto answer = run(request, now_ms);
    // Errors with a sentence of their own pass unchanged. The others, such as those from file
    // calls, keep their name and get this general sentence.
    if (!answer && answer.error().text.empty()) return fail(answer.error().name, "Could not save Crew data");
    return answer;
}

}  // namespace zelk::background
