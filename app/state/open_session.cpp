/*
 * Opens sessions at the engine with the options a person expects, and reads the last messages of a
 * session from its log. Both ways of opening go through begin_session, which yields the session's
 * id and options, and then through change_option for each difference. The model is set before
 * other options, since what they offer depends on it. The log is read directly from the session
 * store, without the engine; look_at_last_messages does that for both the time and the text of
 * messages.
 */
#include "app/state/open_session.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include <algorithm>
#include <functional>

#include "app/state/option_values.h"
#include "app/state/prompt_content.h"
#include "app/state/thread_title.h"
#include "app/state/transcript.h"
#include "base/contains.h"
#include "base/files/file.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/line_diff.h"
#include "engine/config/words.h"
#include "engine/sessions/load/log_items.h"
#include "engine/sessions/store/store.h"

namespace zelk::app {
namespace {

// 2 MiB from the end of the log, enough for most looks without reading a long one whole.
constexpr uint64_t kMostLogBytes = 2 << 20;
constexpr size_t kMostMessages = 80;

// Members for the end of a JSON object, shared by new and loaded sessions. It is passed to fmt as
// an argument, so its braces needn't be doubled as those in the format are.
constexpr std::string_view kSessionRest = R"("mcpServers":[],"_meta":{"zelk":{"profileMcpServers":true}})";

// `effort: high` in the folder's own zelk.toon; the last line that says something counts.
std::string folder_effort(const std::string& folder) {
    std::string effort;
    // A folder without a readable file simply has no wish.
    auto text = read_file(folder + "/zelk.toon", 1 << 20);
    if (!text) return effort;
    for (std::string_view line : split_lines(*text)) {
        line = trim(line);
        const size_t colon = line.find(':');
        if (line.starts_with('#') || colon == line.npos) continue;
        if (!equal_ignoring_case(trim(line.substr(0, colon)), "effort")) continue;
        std::string_view value = trim(line.substr(colon + 1));
        // Takes off one pair of equal quotes. The size check keeps a single quote from counting as
        // both ends.
        if (value.size() >= 2 && value.front() == value.back() &&
            (value.front() == '"' || value.front() == '\''))
            value = value.substr(1, value.size() - 2);
        // A line with an empty value doesn't undo an earlier one.
        if (!value.empty()) effort = value;
    }
    return effort;
}

// What goes wrong leaves the option as the engine has it.
Result<void> change_option(OpenedSession& session, const std::string& id, const std::string& value,
                           const Cancel& cancel) {
    // On an error TRY returns from here, before the session's options are touched.
    auto reply = TRY(session.engine->ask("session/set_config_option",
                                         set_option_params(session.id, id, value, true), cancel));
    // One change can alter what other options offer, so the engine's new list replaces the old one
    // whole. Pointers into session.options are void after that. If the reply has no list, only the
    // changed value is noted.
    auto options = read_config_options(reply["result"]["configOptions"]);
    if (!options.empty()) {
        session.options = std::move(options);
    } else if (auto option = std::ranges::find(session.options, id, &ConfigOption::id);
               option != session.options.end()) {
        option->current_value = value;
    }
    return {};
}

Result<OpenedSession> begin_session(std::shared_ptr<background::EngineConnection> engine,
                                    const std::string& folder, const Cancel& cancel) {
    OpenedSession session{.engine = std::move(engine)};
    auto reply = TRY(session.engine->ask(
        "session/new", fmt::format(R"({{"cwd":{},{}}})", json::quoted(folder), kSessionRest), cancel));
    session.id = reply["result"]["sessionId"].text();
    // An answer without an id counts as a failure, as nothing could be asked of such a session.
    if (session.id.empty()) return fail("NoSession", translate("Could not open a new task"));
    session.options = read_config_options(reply["result"]["configOptions"]);
    return session;
}

// Holds copies, because session.options may be replaced while the wishes are carried out one by
// one.
struct Wish {
    std::string option, value;
    bool is_model;
};

// Lists the stored values that differ from the engine's present ones. Effort is left out here, as
// are the options the engines keep themselves.
std::vector<Wish> remembered_choices(const OpenedSession& session, const background::AppStore& store) {
    std::vector<Wish> wishes;
    for (const ConfigOption& option : session.options) {
        if (option.category == "thought_level" || is_kept_by_engines(option)) continue;
        const bool is_model = option.category == "model";
        std::string value = store.text(is_model ? "last_model" : "last_cfg_" + option.id);
        if (value == option.current_value) continue;
        // A remembered value that is no longer offered, such as a model that is gone, is dropped.
        if (!contains(option.choices, value, &ConfigChoice::value)) continue;
        wishes.push_back({option.id, std::move(value), is_model});
    }
    // The model first: the others depend on it.
    std::ranges::stable_partition(wishes, &Wish::is_model);
    return wishes;
}

// Calls `look` for messages near the end of the log, in the order they are read. Without a log it
// isn't called at all, so callers keep their starting values.
void look_at_last_messages(std::string_view id, const std::function<void(const sessions::LogItem&)>& look) {
    const auto log = sessions::SessionStore::of_home()->log(id);
    struct stat status{};
    if (!log || ::fstat(log->get(), &status) != 0) return;
    const auto size = static_cast<uint64_t>(status.st_size);
    bool found = false;
    const auto read_from = [&](uint64_t start) {
        (void)sessions::read_log_items(
            log->get(), {.from = start, .to = size}, sessions::kMessages,
            [&](const sessions::LogItem& item) {
                found = true;
                look(item);
                return true;
            },
            Cancel::never());
    };
    // A log of 3 MiB is read from 1 MiB on, one of 1 MiB from 0. The min keeps the unsigned
    // subtraction from wrapping round.
    const uint64_t last = size - std::min(size, kMostLogBytes);
    read_from(last);
    // If the tail held no message, the whole log is read. With `last` at 0 that has already
    // happened.
    if (!found && last > 0) read_from(0);  // a long turn of tools alone
}

}  // namespace

Result<OpenedSession> open_new_session(std::shared_ptr<background::EngineConnection> engine,
                                       const background::AppStore& store, const std::string& folder,
                                       const Cancel& cancel) {
    OpenedSession session = TRY(begin_session(std::move(engine), folder, cancel));
    // Errors are dropped on purpose: a choice that can't be restored shouldn't keep the task from
    // opening.
    for (const Wish& wish : remembered_choices(session, store))
        (void)change_option(session, wish.option, wish.value, cancel);
    if (std::string effort = folder_effort(folder); !effort.empty()) {
        // Looked up only now, since a change of model above may have brought other effort levels.
        const ConfigOption* option = find_option(session.options, "thought_level");
        std::string value = option ? match_loosely(*option, effort) : std::string();
        if (!value.empty() && value != option->current_value) {
            // `option` points into session.options, which change_option may replace, so the id is
            // copied first.
            const std::string id = option->id;
            (void)change_option(session, id, value, cancel);
        }
    }
    return session;
}

// Differs from open_new_session in that a failed change ends the opening with its error, so the
// caller doesn't get a session that is only partly alike.
Result<OpenedSession> open_session_like(const std::vector<ConfigOption>& choices,
                                        std::shared_ptr<background::EngineConnection> engine,
                                        const std::string& folder, const Cancel& cancel) {
    OpenedSession session = TRY(begin_session(std::move(engine), folder, cancel));
    for (bool model : {true, false})  // the others depend on it
        for (const ConfigOption& choice : choices) {
            // The first round lets only the model through, the second only the rest.
            if ((choice.id == "model") != model) continue;
            const auto offered = std::ranges::find(session.options, choice.id, &ConfigOption::id);
            // Searched anew for each choice, as the change before may have replaced the list. What
            // already has the wanted value isn't sent.
            if (offered == session.options.end() || offered->current_value == choice.current_value) continue;
            // A terminal may have changed the mode since this one was shown. The stricter of the two holds.
            if (is_kept_by_engines(choice) && config::parse_permission_mode(choice.current_value) >
                                                  config::parse_permission_mode(offered->current_value))
                continue;
            if (!contains(offered->choices, choice.current_value, &ConfigChoice::value)) continue;
            TRY(change_option(session, choice.id, choice.current_value, cancel));
        }
    return session;
}

std::string load_session_params(std::string_view id, std::string_view folder) {
    return fmt::format(R"({{"sessionId":{},"cwd":{},{}}})", json::quoted(id), json::quoted(folder),
                       kSessionRest);
}

// Each message overwrites the time, so the one read last remains; 0 means there was none.
int64_t last_message_ms(std::string_view id) {
    int64_t last = 0;
    look_at_last_messages(id, [&](const sessions::LogItem& item) { last = item.ts; });
    return last;
}

std::vector<TranscriptItem> read_last_messages(std::string_view id) {
    std::vector<TranscriptItem> messages;
    look_at_last_messages(id, [&](const sessions::LogItem& item) {
        const auto words = item.data["text"].string();
        // Messages without text are passed over and don't count towards the limit.
        if (!words) return;
        if (item.kind == sessions::LogItem::Kind::assistant)
            messages.push_back(AgentMessage{.text = std::string(*words)});
        else
            messages.push_back(UserMessage{.text = shown_prompt(strip_context_blocks(*words))});
    });
    // Drops the oldest: of 100 messages the first 20 go. The check comes first because with fewer
    // than 80 the end of the range would lie before the beginning.
    if (messages.size() > kMostMessages)
        messages.erase(messages.begin(), messages.end() - static_cast<ptrdiff_t>(kMostMessages));
    return messages;
}

}  // namespace zelk::app
