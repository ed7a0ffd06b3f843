/*
 * Answers the slash commands that are handled without a model turn, and renames sessions.
 * Depending on the command's kind, the text is built here from the session's state or comes from
 * this same program, run as a child whose output is passed on as it arrives. What one command
 * shows goes through a single Reply and so forms one message. Renaming goes another way: a title,
 * typed or suggested by a model, is checked, stored and only then announced to the client, and the
 * person is told by a remark of the session's host.
 */
#include "engine/server/command_reply.h"

#include <fmt/format.h>
#include <poll.h>
#include <unistd.h>

#include <cerrno>
#include <set>

#include "base/json/writer.h"
#include "base/process/child.h"
#include "base/process/environment.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/agent/retry/status_line.h"
#include "engine/agent/session_title.h"
#include "engine/config/directory_command.h"
#include "engine/config/early_settings.h"
#include "engine/config/words.h"
#include "engine/extensions/skills/skill_catalog.h"
#include "engine/server/failures.h"
#include "engine/server/plain_text.h"
#include "engine/server/updates.h"
#include "engine/sessions/log/record.h"
#include "engine/tools/shell/jobs.h"

namespace zelk::server {
namespace {

// What one run of a child may show in total, over all its pieces; run_own() counts it down.
constexpr size_t kMostOutputBytes = 98'304;
// Choices beyond this are only counted, and described as "and N more".
constexpr int kMostChoices = 60;
constexpr int64_t kQuietMs = 300;  // after which people see what there is so far
constexpr int64_t kLookMs = 2000;  // for skills on a slow disk

// Sends the pieces of one message: they share an id, and each after the first is set off by a
// blank line. It keeps a reference to the work, which has to outlive it.
class Reply {
public:
    explicit Reply(const CommandWork& work) : work_(work) {}

    void show(std::string_view text) {
        // Once cancelled, nothing more is shown, so callers needn't check before each piece.
        if (work_.cancel.requested()) return;
        const std::string_view gap = std::exchange(begun_, true) ? "\n\n" : "";
        (void)work_.client.update(work_.session.id(), agent_chunk(id_, std::string(gap) + fenced(text)));
    }

private:
    const CommandWork& work_;
    const std::string id_ = new_message_id();
    bool begun_ = false;
};

// --- commands of this program ---

// It reads the settings, and the session may have chosen otherwise.
std::vector<std::pair<std::string_view, std::string>> choices_of(const agent::AgentSession& agent) {
    // Taken from the live route and access, not from the settings, so that the child reports what
    // this session really uses.
    const ModelChoice& model = agent.route.model;
    return {{"ZELK_PROVIDER", config::provider_word(model.provider)},
            {"ZELK_MODEL", model.model},
            {"ZELK_ULTRAFAST", model.ultrafast_mode ? "1" : "0"},
            {"ZELK_PERMISSION_MODE", std::string(config::permission_mode_word(agent.access->now()->mode))},
            {"ZELK_IN_SESSION", "1"}};  // its counts are ours to tell
}

// What no other process knows.
std::string status_of(const ActiveSession& session) {
    const auto agent = session.agent();
    std::string text = fmt::format(
        "[status] session={}\n[status] effort={}\n[status] history_turns={}\n"
        "[status] session_permission_grants={}\n",
        session.id(), agent->route.model.effort, agent->dialogue.history.size(),
        agent->access->now()->grants.size());
    // A session may have no job list at all.
    if (agent->workshop.jobs)
        for (const auto& job : agent->workshop.jobs->running())
            text += fmt::format("[status] still_running={} · {}\n", one_line(job.command, 100),
                                agent::wait_duration(static_cast<uint64_t>(job.for_ms / 1000)));
    return text;
}

Result<Child> start_own(const std::vector<std::string>& words, const agent::AgentSession& agent) {
    // Runs the very program that is running now. Errors go into the same pipe as the output, so
    // the reader gets both in one stream.
    Command command{.argv = {"/proc/self/exe"},
                    .cwd = agent.setup.workspace_root,
                    .environment = std::vector<std::string>(),
                    .err = Command::Stream::as_stdout,
                    .at_exit = {},
                    .extra_fds = {}};
    command.argv.insert(command.argv.end(), words.begin(), words.end());
    for (char** entry = environ; entry && *entry; ++entry) command.environment->emplace_back(*entry);
    // Looks at the first word without a test: callers must pass at least one.
    if (words[0] == "mcp") command.environment->push_back("ZELK_MCP_IN_SESSION=1");  // it speaks of "/mcp"
    if (is_one_of(words[0], {"status", "usage", "permissions"}))
        for (const auto& [name, value] : choices_of(agent)) {
            std::erase_if(*command.environment, [&](const std::string& entry) {
                // The "=" has to follow directly, so ZELK_MODEL=x is removed while ZELK_MODEL_X=y
                // stays. The old entry has to go, because a lookup usually finds the first of two
                // with the same name. An entry as short as the name is fine too: indexing a string
                // at its size gives a null character.
                return entry.starts_with(name) && entry[name.size()] == '=';
            });
            command.environment->push_back(fmt::format("{}={}", name, value));
        }
    return Child::start(command);
}

// Its output, piece by piece where it takes its time: it may wait for what the person does with the first.
Result<void> run_own(const CommandWork& work, const std::vector<std::string>& words, std::string text,
                     Reply& reply) {
    // The text handed in is treated as if the child had printed it first: it uses up the same room
    // and is shown with the first piece.
    auto child = start_own(words, *work.session.agent());
    if (!child) return std::unexpected(std::move(child).error());
    size_t room = kMostOutputBytes;
    bool cut = false, said = false;
    auto show = [&] {
        const std::string valid = to_valid_utf8(text);
        // Only what is shown is charged against the room. With 10 bytes left and 25 waiting, at
        // most 10 are shown, cut becomes true and the note is added. From then on cut stays true.
        const std::string_view some = trim(utf8_prefix(valid, room), " \t\r\n");
        cut = cut || some.size() < trim(valid, " \t\r\n").size();
        room -= some.size();
        text.clear();
        if (some.empty()) return;
        said = true;
        reply.show(std::string(some) + (cut ? "\n[output cut]" : ""));
    };
    for (;;) {
        // With nothing to show there is no deadline, and the child may think as long as it likes.
        // Once text waits, a pause of 300 ms brings it out. After the cut there is nothing left to
        // bring out, so the deadline goes again.
        auto ready =
            wait_for_fd(child->out().get(), POLLIN,
                        trim(text).empty() || cut ? Deadline() : Deadline::in_ms(kQuietMs), work.cancel);
        if (!ready && ready.error() == "Timeout") {
            show();
            continue;
        }
        // Cancelling ends here as a success without words, not as a failed command.
        if (!ready) return {};  // it ends with the child
        char buffer[16384];
        const ssize_t got = ::read(child->out().get(), buffer, sizeof buffer);
        if (got < 0 && (errno == EINTR || errno == EAGAIN)) continue;
        // Zero is the end of the output; an error other than the two above ends the reading as
        // well.
        if (got <= 0) break;
        // Reading goes on after the cut, though the bytes are dropped: a child whose pipe is full
        // would block and never end. Text may grow past the room by up to one buffer, and that
        // surplus is how show() notices that something was cut.
        if (!cut && text.size() <= room) text.append(buffer, static_cast<size_t>(got));
    }
    const auto end = child->wait({}, work.cancel);
    if (!end) return {};
    // Brings out what came since the last pause.
    if (!cut) show();
    // A command that showed nothing still gets an answer, chosen by how it ended.
    if (!said) reply.show(end->ok() ? "Done." : "The command failed and printed nothing.");
    return {};
}

Result<void> run_listed(const CommandWork& work, const SlashCommand& command, const std::string& typed,
                        Reply& reply) {
    if (!work.commands.has(command)) {
        reply.show(std::string(config::kModsAreOff));
        return {};
    }
    auto words = command_words(command.words);
    // What was typed replaces the usual arguments as a whole; the two are never joined. The result
    // is empty if a quote stays open.
    const auto rest = command_words(typed.empty() ? command.usual : std::string_view(typed));
    if (!rest) {
        reply.show("A quote in the command is not closed.");
        return {};
    }
    words->insert(words->end(), rest->begin(), rest->end());
    // For "status" the lines that only this process knows come first, then those of the child.
    return run_own(work, *words, command.name == "status" ? status_of(work.session) : "", reply);
}

// --- choices ---

struct Choices {
    // count takes in every choice, written only those that have a line in text; the difference is
    // what describe_option() reports as left out.
    std::string current, shown, text;
    int count = 0, written = 0;

    void add(json::Value entry) {
        ++count;
        const std::string_view value = entry["value"].text(), name = entry["name"].text();
        // Looked at before the limit below, so the current choice gets its name even when it
        // stands beyond the sixtieth.
        if (value == current && shown.empty()) shown = name;
        if (written == kMostChoices || !entry["value"].string()) return;
        ++written;
        text += fmt::format("{} {}", value == current ? '*' : ' ', value);
        if (!name.empty() && name != value) text += fmt::format("  {}", name);
        text += '\n';
    }
};

std::string describe_option(const std::string& options, std::string_view id, bool typed_more) {
    const auto all = json::Document::parse(options);
    if (!all) return "The option could not be read.\n";
    json::Value option;
    // The first option with this id wins; later ones are passed over.
    for (json::Value each : all->root().items())
        if (!option && each["id"].text() == id) option = each;
    if (!option) return std::string(id) + " is not available for the current model.\n";
    Choices choices{.current = std::string(option["currentValue"].text()), .shown = {}, .text = {}};
    for (json::Value entry : option["options"].items()) {
        // An entry with options of its own is a group: its name becomes a heading and its members
        // are added. Groups inside groups are not opened.
        if (!entry["options"]) {
            choices.add(entry);
            continue;
        }
        if (entry["name"].string()) choices.text += std::string(entry["name"].text()) + "\n";
        for (json::Value each : entry["options"].items()) choices.add(each);
    }
    // If no choice matches the current value, the line after this shows the raw value instead of a
    // name.
    const std::string_view label = option["name"].string() ? option["name"].text() : "Option";
    std::string text =
        fmt::format("{}: {}\n", label, choices.shown.empty() ? choices.current : choices.shown);
    if (typed_more) text += "Change it from the picker under the message box.\n";
    if (option["options"].is(json::Kind::array)) text += "\nChoices\n" + choices.text;
    // With 75 choices, 60 are written and this adds "and 15 more".
    if (choices.count > choices.written)
        text += fmt::format("and {} more\n", choices.count - choices.written);
    return text;
}

// --- folders ---

// Here rather than in a process of its own: it holds at once, and our command line may have named some.
std::string change_folders(const CommandWork& work, std::string_view typed) {
    using Saved = config::DirectoryOutcome::Saved;
    const auto words = command_words(typed);  // a path may stand in quotes
    // Two words are put together again without their quotes: add "/a b" becomes add /a b, which
    // the parser takes as one path. Any other number of words is passed on as typed, for the
    // parser to judge.
    const auto command = config::parse_directory_command(
        words && words->size() == 2 ? words->front() + " " + words->back() : std::string(typed));
    if (!command) return "usage: /workspace [add PATH|remove PATH|clear]";
    config::ActiveSettings& settings = *work.session.agent()->settings;
    if (command->action == config::DirectoryCommand::Action::list)
        return config::directory_report(settings, nullptr, "");
    const auto outcome = config::change_directories(settings, *command);
    if (!outcome)
        return fmt::format("Workspace update rejected: {}",
                           config::directory_error_text(outcome.error().name));
    // The change was accepted, but it isn't certain that it was saved, so the person is told that
    // instead of getting the usual report.
    if (outcome->saved != Saved::surely)
        return fmt::format("Workspace settings durability is uncertain; {}.",
                           config::uncertain_outcome_text(outcome->saved));
    return config::directory_report(settings, &*outcome, "");
}

// --- skills ---

std::string list_skills(const CommandWork& work) {
    constexpr size_t kMostDescriptionBytes = 110;
    const auto catalog = work.session.agent()->workshop.skills;
    // Waits at most two seconds for a fresh look and ignores how that went: the list is made from
    // whatever the catalog has by then.
    if (catalog) (void)catalog->wait(catalog->look(), Deadline::in_ms(kLookMs), work.cancel);
    const auto skills = catalog ? catalog->now() : nullptr;
    if (!skills || skills->all.empty()) return "No skills are installed.\n";
    std::set<std::string_view> names;
    std::string text;
    for (const extensions::Skill& skill : skills->all) {
        // Of skills with the same name only the first is listed, and the number at the end counts
        // names. The set holds views into the skills, which must stay alive as long as it does.
        if (!names.insert(skill.name).second) continue;
        const std::string_view line =
            std::string_view(skill.description).substr(0, skill.description.find('\n'));
        text += fmt::format("${}  {}{}\n", skill.name, utf8_prefix(line, kMostDescriptionBytes),
                            line.size() > kMostDescriptionBytes ? "..." : "");
    }
    return text + fmt::format("\n{} skills\n", names.size());
}

// --- titles ---

std::string stored_title(const ActiveSession& session) {
    const auto agent = session.agent();
    const auto stored = agent->store->get(sessions::SessionSettingKey::title);
    // The title is stored as a JSON string. One that is missing or can't be read gives an empty
    // title.
    const auto title = stored ? json::Document::parse(*stored) : fail("NotFound");
    return title ? std::string(title->root().text()) : std::string();
}

// Stores it, and tells the client. An error is ready to be sent.
std::expected<void, rpc::ErrorBody> save_title(Client& client, const ActiveSession& session,
                                               const std::string& title) {
    // Stored before the client hears of it, so a failed save never shows a title that isn't kept.
    auto saved = session.agent()->store->set(sessions::SessionSettingKey::title,
                                             json::quoted(title, json::Writer::Style::store));
    if (!saved) {
        trace("acp", "the title isn't stored: {}", saved.error().name);
        std::string text = "Session title could not be saved";
        if (const std::string_view why = words_for_store_error(saved.error()); !why.empty())
            text += ": " + std::string(why);
        return std::unexpected(rpc::ErrorBody{rpc::kInternalError, std::move(text)});
    }
    (void)client.update(session.id(), session.info());
    return {};
}

}  // namespace

std::expected<void, rpc::ErrorBody> answer_command(const CommandWork& work, const LocalCommand& command) {
    using Does = SlashCommand::Does;
    Reply reply(work);
    const SlashCommand& entry = *command.entry;
    Result<void> done;
    switch (entry.does) {
        case Does::helps: reply.show(trim(work.commands.help())); break;
        case Does::lists_skills: reply.show(trim(list_skills(work))); break;
        case Does::changes_folders: reply.show(trim(change_folders(work, command.rest))); break;
        case Does::shows_option: {
            // For this kind, words holds the id of the option and usual, if set, a command of our
            // own to run, whose output follows the description.
            const std::string text = describe_option(work.options, entry.words, !command.rest.empty());
            if (entry.usual.empty())
                reply.show(trim(text));
            else
                done = run_own(work, {std::string(entry.usual)}, text + "\n", reply);
            break;
        }
        case Does::runs: done = run_listed(work, entry, command.rest, reply); break;
    }
    if (done) return {};
    // The cause goes to the trace only; the client gets a general sentence.
    trace("acp", "/{} failed: {}", entry.name, done.error().name);
    return std::unexpected(rpc::ErrorBody{rpc::kInternalError, "The command failed"});
}

// No value means that the title is fine. The texts are literals, so the view stays valid after the
// return.
std::optional<std::string_view> fault_of_title(std::string_view title) {
    const auto checked = agent::checked_title(title);
    if (checked) return std::nullopt;
    const Error& fault = checked.error();
    return fault == "EmptyTitle"       ? "usage: /rename [title]"
           : fault == "TitleTooLong"   ? "Title is too long (at most 240 bytes)"
           : fault == "MultilineTitle" ? "Title must be one line"
                                       : "Title must be printable text";
}

std::expected<void, rpc::ErrorBody> rename_by_command(const CommandWork& work, const std::string& title) {
    const ActiveSession& session = work.session;
    // For when no title could be suggested: the old one stays and a remark says why, yet the
    // command itself counts as a success.
    auto kept = [&](std::string_view why) -> std::expected<void, rpc::ErrorBody> {
        work.session.host.remark(fmt::format("Kept \"{}\": {}.", stored_title(session), why), true);
        return {};
    };
    std::string wanted(trim(title, " \t"));
    if (wanted.empty()) {
        const auto agent = session.agent();
        agent::TitleRequest request{.model = agent->route.model,
                                    .text = agent::title_excerpt(agent->dialogue.history),
                                    .latest = true};
        if (request.text.empty()) return kept("nothing to name yet: send a message first");
        auto found = agent::suggest_title(*agent->route.provider, agent->settings->now()->settings, request,
                                          work.cancel);
        // Comes before the look at the error, so a cancelled suggestion ends without a remark.
        if (work.cancel.requested()) return {};
        if (!found) return kept(agent::why_no_title(found.error()));
        // A suggested title has to pass the same check as a typed one, but here a fault leads to a
        // remark and not to an error.
        if (fault_of_title(*found)) return kept("the title model gave no usable title");
        wanted = *std::move(found);
    } else if (const auto fault = fault_of_title(wanted)) {
        return std::unexpected(rpc::ErrorBody{rpc::kInvalidParams, std::string(*fault)});
    } else {
        // Can be taken without a test, since fault_of_title() just found the same title valid.
        wanted = *agent::checked_title(wanted);
    }
    if (auto saved = save_title(work.client, session, wanted); !saved) return saved;
    work.session.host.remark("Renamed to \"" + wanted + "\".", false);
    return {};
}

}  // namespace zelk::server
