/*
 * Answers the agent's crew tool: it lists the teammates, or picks some for a task, runs them at
 * the same time and joins their answers into one JSON text. delegate_to_crew checks the input
 * before anything starts, lets `choose` find the teammates and drops those that `Running` knows to
 * be on the same task already. Each of the others goes through run_task, which writes the task and
 * a finished answer to the crew's chat, and carry_out, which waits for the folder if the teammate
 * may write. The running tasks and the folder claims are shared by the whole process; the rest
 * belongs to one call.
 */
#include "background/crew/delegation.h"

#include <fmt/format.h>

#include <algorithm>
#include <mutex>
#include <set>

#include "background/crew/baton.h"
#include "background/crew/conversation.h"
#include "background/crew/folder_claims.h"
#include "background/crew/talk.h"
#include "background/crew/teammates.h"
#include "background/crew/words.h"
#include "background/engine/engine_files.h"
#include "base/contains.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/sync/at_once.h"
#include "base/text/cut.h"
#include "base/text/letters.h"
#include "base/text/utf8.h"
#include "engine/config/words.h"

namespace zelk::background {
namespace {

using Teammates = std::vector<CrewTeammate>;

// The roster, and those of the stored ones that it leaves out.
Teammates available() {
    Teammates all = read_crew().roster;
    for (CrewTeammate& stored : stored_teammates())
        if (!contains(all, stored.id, &CrewTeammate::id)) all.push_back(std::move(stored));
    return all;
}

// Takes the first whose id or name matches, so an earlier one's name wins over a later one's id.
// The result points into `all` and is good only while that list lives unchanged; null means
// nobody.
const CrewTeammate* named(const Teammates& all, std::string_view name) {
    const auto found = std::ranges::find_if(all, [&](const CrewTeammate& one) {
        return equal_ignoring_case(one.id, name) || equal_ignoring_case(one.name, name);
    });
    return found == all.end() ? nullptr : &*found;
}

std::string list(const Teammates& all) {
    std::string text;
    json::Writer out(text);
    out.begin_object().key("agents").begin_array();
    for (const CrewTeammate& one : all) {
        out.begin_object().member("id", one.id).member("name", one.name).member("role", one.role);
        out.key("tags").begin_array();
        for (const std::string& tag : one.tags) out.value(tag);
        out.end_array();
        write_or_null(out, "model", one.model);
        out.member("status", one.status).end_object();
    }
    out.end_array().end_object();
    return text;
}

// Each word once, in small letters.
std::set<std::string> long_words(std::string_view text) {
    // Counted in bytes: "go" is left out, while a single Chinese character, three bytes in UTF-8,
    // is kept.
    constexpr size_t kShort = 2;
    std::set<std::string> words;
    std::string word;
    auto end = [&] {
        if (word.size() > kShort) words.insert(word);
        word.clear();
    };
    for (size_t at = 0; at < text.size();) {
        const Utf8Step step = utf8_step(text, at);
        if (is_word_character(step.character))
            word += text.substr(at, step.size);
        else
            end();
        at += step.size;
    }
    // The last word has no separator after it to end it.
    end();
    return words;
}

// Each word of the task found in the profile gives 3 and a pin gives 1, so a pin decides only
// between equal matches: one match without a pin (3) beats a pinned teammate without any (1).
// Words are found inside others too, as "test" in "tester". The list must not be empty, as there
// would be nobody to return.
const CrewTeammate& best_for(const Teammates& all, std::string_view task) {
    const std::set<std::string> words = long_words(lower_ascii(task));
    const CrewTeammate* best = nullptr;
    int most = -1;
    for (const CrewTeammate& one : all) {
        const std::string profile =
            lower_ascii(fmt::format("{} {} {} {}", one.name, one.role, one.personality, join(one.tags, " ")));
        int score = one.pinned ? 1 : 0;
        for (const std::string& word : words) score += profile.contains(word) ? 3 : 0;
        // Equal scores go on, so the last of the equals is taken. Starting from -1 lets the first
        // one in even with 0.
        if (score < most) continue;
        most = score;
        best = &one;
    }
    return *best;
}

// The `agents` list goes first, then the single `agent`, then the best fit for the task. One
// unknown name in the list fails the whole call, so no part of the work starts without the rest.
Result<Teammates> choose(json::Value input, const Teammates& all, std::string_view task) {
    Teammates chosen;
    for (json::Value item : input["agents"].items()) {
        const std::string_view name = trim_white_space(item.text());
        const CrewTeammate* one = named(all, name);
        if (!one)
            return fail("UnknownAgent",
                        fmt::format("Unknown Crew agent '{}'. List the available agents first.", name));
        // The same teammate given once by id and once by name works once.
        if (!contains(chosen, one->id, &CrewTeammate::id)) chosen.push_back(*one);
    }
    if (!chosen.empty()) return chosen;
    const std::string_view name = input["agent"].text();
    if (trim_white_space(name).empty()) return Teammates{best_for(all, task)};
    if (const CrewTeammate* one = named(all, name)) return Teammates{*one};
    std::vector<std::string> names;
    for (const CrewTeammate& one : all) names.push_back(one.name);
    return fail("UnknownAgent",
                fmt::format("No Crew agent named '{}'. Available: {}", name, join(names, ", ")));
}

// What runs in this process: the same work isn't done twice at one time.
class Running {
public:
    // Only ASCII case is evened out: "Fix it" and "fix it" are the same work, "fix it!" is
    // another.
    explicit Running(std::string task) : task_(lower_ascii(task)) {}
    // Frees only the keys this object put in; those of another call stay. It must therefore live
    // until its teammates are done.
    ~Running() {
        const std::lock_guard lock(mutex());
        for (const std::string& key : keys_) all().erase(key);
    }
    // Looks and marks under one lock, so of two calls at once only one gets a teammate for a task.
    // The key joins both: the same teammate may have another task, and another teammate the same
    // one.
    void take_free_ones(Teammates& chosen) {
        const std::lock_guard lock(mutex());
        std::erase_if(chosen, [&](const CrewTeammate& one) {
            const std::string key = one.id + "::" + task_;
            if (!all().insert(key).second) return true;
            keys_.push_back(key);
            return false;
        });
    }

private:
    static std::mutex& mutex() {
        static std::mutex mutex;
        return mutex;
    }
    static std::set<std::string>& all() {
        static std::set<std::string> all;
        return all;
    }
    const std::string task_;
    std::vector<std::string> keys_;
};

// Tries the teammate's own workspace, the task's folder, the home folder and at last the current
// one. An own workspace that can't be made is passed over without an error.
std::string folder_for(const CrewTeammate& teammate, const std::string& task_folder) {
    if (std::string own = teammate.workspace.value_or(""); !own.empty()) {
        if (own.starts_with("~/")) own = join_path(home_folder(), own.substr(2));
        // The added "/." makes the workspace itself one of the folders above, so it is created
        // too.
        make_folders_above(own + "/.", 0777);
        if (is_folder(own)) return own;
    }
    if (is_folder(task_folder)) return task_folder;
    return is_folder(home_folder()) ? home_folder() : ".";
}

// A character is described by the brief and the access of its role, others by their role's own
// words. The task comes last and is never shortened, unlike the personality.
std::string task_prompt(const CrewTeammate& teammate, std::string_view task) {
    std::string text = fmt::format("You are {}. ", teammate.name);
    if (is_character(teammate))
        text.append(role_of(role_kind(teammate)).brief).append(access_sentence(role_kind(teammate)));
    else
        text += fmt::format("Role: {}.", teammate.role);
    if (!teammate.personality.empty()) text += " " + clip_chars(teammate.personality, 600);
    return text.append("\nReport what you did and the evidence, briefly.\n\nTask:\n").append(task);
}

// A teammate can't ask: they may do what neither the task nor the settings would ask about.
std::string stricter_mode(std::string_view task_mode) {
    const json::Document settings = read_engine_settings();
    const auto of_task = config::parse_permission_mode(task_mode),
               of_settings = config::parse_permission_mode(settings["permission_mode"].text());
    // From the strictest on: the first of the two that either side names wins. A task on auto
    // under settings that ask gets ask. If neither side names one, the task's mode stays, or an
    // empty word if it can't be read.
    for (const PermissionMode mode : {PermissionMode::ask, PermissionMode::auto_})
        if (of_task == mode || of_settings == mode) return std::string(config::permission_mode_word(mode));
    return std::string(of_task ? config::permission_mode_word(*of_task) : "");
}

RunEnd carry_out(const CrewTeammate& teammate, std::string_view task, const DelegatingTask& place,
                 bool read_only, const AppStore& store, const Cancel& stop) {
    const RunOrder order{.folder = folder_for(teammate, place.folder),
                         .prompt = task_prompt(teammate, task),
                         .model = teammate.model.value_or(""),
                         .permission_mode = stricter_mode(place.permission_mode),
                         .helps = place.session,
                         .persons_words = place.persons_words,
                         .unseen = place.unseen,
                         .read_only = read_only};
    // Declared out here so that it is held until the run has returned; within the `if` the folder
    // would be free again before the work began.
    std::optional<FolderClaims::Claim> claim;
    // One who only reads takes no claim and so may work in a folder beside somebody who writes
    // there.
    if (!read_only) {
        auto taken = FolderClaims::of_process().take(order.folder, stop);
        if (!taken) return {.how = RunEnd::How::stopped};
        claim.emplace(*std::move(taken));
    }
    return run_unattended(order, store, stop);
}

CrewAnswer run_task(const CrewTeammate& teammate, const std::string& task, const DelegatingTask& place,
                    const AppStore& store, const Cancel& stop) {
    // Both messages are for the crew's chat; without them the work counts all the same.
    (void)append_crew_message(new_crew_message(std::nullopt, std::string(kDelegated) + task));
    // Only a character can be held to reading, by its role. Any other teammate may write.
    const bool read_only = is_character(teammate) && !role_of(role_kind(teammate)).writes;
    RunEnd run = carry_out(teammate, task, place, read_only, store, stop);
    const bool ok = run.how == RunEnd::How::done;
    std::string text;
    json::Writer out(text);
    out.begin_object().member("agent_id", teammate.id).member("agent", teammate.name);
    out.member("role", teammate.role).member("ok", ok);
    if (ok) {
        (void)append_crew_message(new_crew_message(teammate.id, run.last));
        // A set, so a tool used ten times is named once.
        std::set<std::string> tools;
        for (const RunToolStep& tool : run.tools) tools.insert(tool.name);
        out.key("tools_used").begin_array();
        for (const std::string& tool : tools) out.value(tool);
        out.end_array().member("result", run.last);
    } else {
        // What was said last goes along with the reason, so that an unfinished run still tells how
        // far it came.
        const std::string why =
            run.how == RunEnd::How::stopped ? "It was stopped." : problem_of(run, read_only);
        out.member("error", fmt::format("{} could not finish that: {}\n\n{}", teammate.name, why, run.last));
    }
    out.end_object();
    // The changed files are passed on after a failure or a stop as well, since the edits are there
    // all the same.
    return {std::move(text), std::move(run.changed)};
}

}  // namespace

Result<CrewAnswer> delegate_to_crew(json::Value input, const DelegatingTask& place, const AppStore& store,
                                    const Cancel& stop) {
    constexpr uint64_t kMost = 50;
    if (!store.flag("beta_crew")) return fail("Off", "Crew is off in Settings → General.");
    const std::string_view action = input["action"].string().value_or("delegate");
    if (action != "list" && action != "delegate") return fail("UnknownAction", "Use list or delegate.");
    const Teammates all = available();
    if (action == "list") return CrewAnswer{list(all)};

    // `prompt` counts only if `task` is no string at all: an empty `task` isn't replaced by it.
    const std::string task(
        trim_white_space(input["task"].string() ? input["task"].text() : input["prompt"].text()));
    if (task.empty()) return fail("NoTask", "Provide a 'task' description to delegate to Crew.");
    Teammates chosen = TRY(choose(input, all, task));
    // A setting of 0 still allows one teammate, and 80 allows 50. Too many are refused rather than
    // cut, before those already busy are taken out.
    const auto limit = std::clamp<uint64_t>(store.number("max_concurrent_agents"), 1, kMost);
    if (chosen.size() > limit)
        return fail("TooMany", fmt::format("Choose at most {} Crew agents per delegation.", limit));
    Running running(task);
    // Teammates already on this task drop out and the others go on. Only when nobody is left does
    // the call answer that it is a duplicate.
    running.take_free_ones(chosen);
    if (chosen.empty())
        return CrewAnswer{
            R"({"status":"deduplicated","message":"An identical Crew delegation is already in progress."})"};

    // Sized beforehand, so that each teammate writes to its own place without a lock and the
    // answers keep the order in which they were chosen.
    std::vector<CrewAnswer> answers(chosen.size());
    at_once(chosen.size(), "teammate",
            [&](size_t i) { answers[i] = run_task(chosen[i], task, place, store, stop); });
    std::vector<std::string> results, changed;
    for (CrewAnswer& answer : answers) {
        results.push_back(std::move(answer.text));
        std::ranges::move(answer.changed, std::back_inserter(changed));
    }
    // Each result is finished JSON, so commas are enough to join them. The doubled braces are how
    // fmt writes a single one.
    return CrewAnswer{fmt::format(R"({{"delegated":{},"results":[{}]}})", results.size(), join(results, ",")),
                      std::move(changed)};
}

}  // namespace zelk::background
