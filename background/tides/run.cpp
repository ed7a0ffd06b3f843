/*
 * Carries a tide's prompt through an engine process while nobody watches. `run_tide` leaves the
 * talking to `converse`, which starts the engine, opens a session, sends the prompt and waits for
 * the turn to end. Meanwhile `answer` receives the engine's events: notifications go to
 * `ModelTrouble`, which can end the waiting early, and to `Words`, which gathers what was said and
 * refused; permission questions are settled by the tide's access. Afterwards the end is recorded
 * and shown. `TideBackoff` is separate: it holds back a tide that keeps meeting rate limits.
 */
#include "background/tides/run.h"

#include <fmt/format.h>
#include <signal.h>

#include <algorithm>
#include <map>

#include "background/desktop/notification.h"
#include "background/engine/connection.h"
#include "background/engine/launch.h"
#include "base/contains.h"
#include "base/files/home.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/process/environment.h"
#include "base/sync/deadline.h"
#include "base/test_switches.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "base/text/number.h"
#include "base/text/redaction/secrets.h"
#include "base/text/take_start.h"
#include "base/version.h"
#include "engine/config/language/language.h"
#include "engine/config/settings.h"
#include "engine/conversation/refusal.h"

namespace zelk::background {
namespace {

constexpr std::string_view kSteps = "20";                  // nobody watches
constexpr std::string_view kRateLimited = "rate_limited";  // as engines call it
constexpr std::string_view kGaveWay = "GaveWay";           // to the next run of its tide
constexpr std::string_view kNone = "none";                 // the access that allows nothing

// Nobody gave a caller's words the tide's rights: with them a run does only what `zelk ask` would do there as
// well. Where that may do everything, the tide's own rights are the smaller ones.
bool answers_by_access(const TideRun& run) {
    if (run.added.empty()) return true;
    // Settings that can't be loaded count as less than full access, so a run with added words then
    // has every permission question turned down.
    const auto loaded = config::load_settings(run.tide.workspace);
    return loaded && loaded->settings.permission_mode == PermissionMode::full_access;
}

// Mode `ask`, so that the answers decide and no reviewer; told to this engine alone, as a mode that is set in
// a session becomes the person's own. Where all questions are refused, the person's mode stays.
Command command_of(const Tide& tide, bool by_access, const AppStore& store) {
    std::vector<std::pair<std::string, std::string>> set;
    const std::string_view access = tide_access(tide.access);
    if (by_access) set.emplace_back("ZELK_PERMISSION_MODE", "ask");
    if (by_access && access == "full") set.emplace_back("ZELK_AGENT_PROGRAM_MODE", "auto");
    // The number of steps is only a default: one that the environment already sets stands.
    if (environment_variable("ZELK_MAX_AGENT_STEPS").empty())
        set.emplace_back("ZELK_MAX_AGENT_STEPS", kSteps);
    if (access == "read") set.emplace_back("ZELK_READ_ONLY", "1");
    // Where the answers go by access, `answer_for_tide` draws the line for "edit" itself, so this
    // is set only where it allows nothing.
    if (!by_access && access == "edit") set.emplace_back("ZELK_EDITS_ONLY", "1");
    Command command = engine_command(store, {"acp"}, set);
    command.cwd = home_folder();
    return command;
}

// Engines wait for their model without end, as a person may help it. Here nobody does.
class ModelTrouble {
public:
    ModelTrouble(const Cancel& stop, const std::optional<Cancel>& due_again)
        : give_up_(stop.child()), due_again_(due_again) {}
    const Cancel& give_up() const { return give_up_; }
    void stop() {
        std::lock_guard lock(mutex_);
        // The reason is set before the request, so that whoever wakes from it finds one. It
        // replaces an earlier reason: the person's wish goes first.
        why_ = {kByPerson, translate("Task stopped")};
        give_up_.request();
    }

    void hear(json::Value params) {
        const json::Value trouble = params["update"]["_meta"]["zelk"]["modelResponseRecovery"];
        if (!trouble) return;
        const std::string_view state = trouble["state"].text(), message = trouble["message"].text();
        std::lock_guard lock(mutex_);
        // Any other state ends the trouble, and the next one gets the full time again.
        if (!is_one_of(state, {"waiting", "retrying", "need_user"})) {
            since_ms_.reset();
            return;
        }
        // Being offline costs no time where a next run is known: this one may wait for the network
        // until `due_again` is requested, and gives way at the first report after that. Without
        // `due_again`, offline counts like any other trouble.
        if (due_again_ && state != "need_user" && trouble["cause"].text() == "offline") {
            since_ms_.reset();
            if (!due_again_->requested()) return;
            why_ = {kGaveWay, stopped(trouble)};
            return give_up_.request();
        }
        // The clock starts with the first report and later tries don't set it back, so the limit
        // is for the whole trouble and not for a single wait.
        if (!since_ms_) since_ms_ = monotonic_ms();
        // What needs a person ends at once, as none is there. The rest has five minutes, looked at
        // only when a report comes in: one after 299 s goes on, one after 300 s gives up.
        if (state != "need_user" && monotonic_ms() - *since_ms_ < longest_ms()) return;
        // Keeps a late report from replacing a reason that is already there, such as the person's
        // stop.
        if (why_.text.empty())
            why_ = {trouble["cause"].text() == kRateLimited ? kRateLimited : "ModelUnavailable",
                    state == "need_user" ? std::string(message.substr(0, message.find(" · press Esc")))
                                         : stopped(trouble)};
        give_up_.request();
    }
    Error reason(const Error& ended) const {
        // An `ask` that was cut short from here fails with an error that says little, so the kept
        // reason takes its place. Where there is none, the engine's error passes unchanged.
        std::lock_guard lock(mutex_);
        return why_.text.empty() ? ended : why_;
    }

private:
    // "Rate limited · retrying (try 3)" doesn't hold any more.
    static std::string stopped(json::Value trouble) {
        const std::string_view words = trouble["message"].text();
        // With attempt 3, "Rate limited · retrying (try 3)" becomes "Rate limited · stopped at try
        // 3". Words without a " · " are kept whole.
        return fmt::format("{} · stopped at try {}", words.substr(0, words.find(" · ")),
                           trouble["attempt"].unsigned_().value_or(1));
    }
    static int64_t longest_ms() {
        constexpr int64_t kLongest = 300'000;
        return read_number<int64_t>(test_switch(TestSwitch::retry_budget_ms)).value_or(kLongest);
    }

    // Each `ask` in `converse` waits with this, so one request ends whichever step is under way.
    const Cancel give_up_;
    const std::optional<Cancel> due_again_;
    mutable std::mutex mutex_;
    // When the present trouble began, by the monotonic clock; empty while there is none, or while
    // offline time isn't counted.
    std::optional<int64_t> since_ms_;
    Error why_{"", {}};
};

// What a run's engine tells of it.
class Words {
public:
    void hear(json::Value params) {
        const json::Value update = params["update"];
        const std::string_view kind = update["sessionUpdate"].text(), id = update["messageId"].text();
        std::lock_guard lock(mutex_);
        // Comes before the kinds are told apart, as the updates of calls are known by their
        // `toolCallId` and would be left out by the return below.
        hear_call(update);
        if (kind == "notice") notice_ = update["title"].text();
        if (kind != "agent_message_chunk") return;
        // The agent went on after the notice, so the notice no longer tells why the turn ended.
        notice_.clear();
        // Pieces join the last message as long as the id stays the same: ids a, a, b make two
        // messages.
        if (messages_.empty() || messages_.back().first != id) messages_.emplace_back(id, "");
        messages_.back().second += update["content"]["text"].text();
    }
    std::string all() const {  // that the agent said, each message a paragraph
        std::lock_guard lock(mutex_);
        std::string all;
        for (const auto& [id, text] : messages_)
            if (const std::string_view said = trim(text); !said.empty())
                all.append(all.empty() ? "" : "\n\n").append(said);
        return all;
    }
    // What it wasn't allowed to do, in a line; empty: nothing.
    std::string refused() const {
        std::lock_guard lock(mutex_);
        return join(refused_, " · ");
    }
    // Where a turn is cut short that says why.
    std::string last() const {
        std::lock_guard lock(mutex_);
        // The notice is cleared whenever the agent speaks, so one that is left came after the last
        // message and tells more about the end. With neither, the answer is empty.
        if (!notice_.empty() || messages_.empty()) return notice_;
        return std::string(trim(messages_.back().second));
    }

private:
    void hear_call(json::Value update) {
        constexpr size_t kMostNamed = 3;
        const std::string id(update["toolCallId"].text());
        if (id.empty()) return;
        // The update that reports a failure may come without a title, so the latest one is kept
        // under the call's id.
        if (const std::string_view title = update["title"].text(); !title.empty())
            titles_[id] = one_line(redact_secrets(title), 80);  // notifications and records have it, too
        // At most three calls are named, and one "…" stands for the rest: refusals a, b, c, d, e
        // leave a, b, c, "…". With these four entries there is nothing more to add.
        if (update["status"].text() != "failed" || refused_.size() > kMostNamed) return;
        // Either sign is enough: the engine's own flag, or a refusal recognized in the text of the
        // first piece of content.
        const bool refused =
            update["_meta"]["zelk"]["refused"].boolean().value_or(false) ||
            !conversation::refusal_in(update["content"][0]["content"]["text"].text()).empty();
        // The same title is listed once, however often the call was tried.
        if (refused && !contains(refused_, titles_[id]))
            refused_.push_back(refused_.size() < kMostNamed ? titles_[id] : "…");
    }

    mutable std::mutex mutex_;
    std::map<std::string, std::string> titles_;  // of calls
    std::vector<std::string> refused_;
    std::vector<std::pair<std::string, std::string>> messages_;
    std::string notice_;  // of the engine, after all messages
};

void answer(EngineConnection& engine, const EngineEvent& event, std::string_view access,
            ModelTrouble& trouble, Words& words) {
    if (event.kind == EngineEvent::Kind::notification) {
        trouble.hear(event.message["params"]);
        words.hear(event.message["params"]);
    }
    if (event.kind != EngineEvent::Kind::request) return;
    // Every request gets a reply, or the engine could wait for one without end. The id goes back
    // in the JSON form in which it came, be it a number or a text.
    const std::string id = json::compact(event.message["id"]);
    if (event.message["method"].text() == "session/request_permission")
        engine.answer(id, answer_for_tide(access, event.message["params"]));
    else
        engine.refuse(id);
}

// Whether the turn came to its end. The engine's own commands, as "/compact", tell no more than the reason.
bool is_answered(json::Value result) {
    // Only an explicit `delivered: false` counts against a turn that ended normally; where the
    // field is missing, the turn is taken as delivered.
    return result["stopReason"].text() == "end_turn" &&
           result["_meta"]["zelk"]["delivered"].boolean().value_or(true);
}

// Whichever process runs it, people say beside the tides' file what they want of it.
void hear_person(const TideRun& run, ModelTrouble& trouble) {
    // `converse` hands this function to each `ask`, so the person is heard while a step is still
    // waiting.
    if (is_stopped(run)) return trouble.stop();
    // What waits for the network isn't wanted any more once it is paused; what works may end.
    const auto tides = run.due_again ? list_tides() : fail("");
    if (!tides) return;
    const auto stored = std::ranges::find(*tides, run.tide.id, &Tide::id);
    if (stored != tides->end() && stored->paused) run.due_again->request();
}

// `session` is known even where the conversation fails later.
Result<std::string> converse(const TideRun& run, const AppStore& store, std::string& session, Words& words,
                             const Cancel& stop) {
    const Tide& tide = run.tide;
    // Comes before the engine is started, so a tide whose folder can't be found starts no process.
    TRY(find_work_folder(tide.workspace));
    const bool by_access = answers_by_access(run);
    ModelTrouble trouble(stop, run.due_again);  // first: the engine tells it until it is gone
    auto engine = TRY(EngineConnection::start(
        command_of(tide, by_access, store), [&](EngineConnection& from, const EngineEvent& event) {
            answer(from, event, by_access ? std::string_view(tide.access) : kNone, trouble, words);
        }));
    // Every step of the conversation goes through here. That way trouble with the model or the
    // person's wish can end any of them, and the error names that reason.
    const auto ask = [&](std::string_view method, std::string_view params) -> EngineConnection::Reply {
        auto answer = engine->ask(method, params, trouble.give_up(), [&] { hear_person(run, trouble); });
        if (!answer) return std::unexpected(trouble.reason(answer.error()));
        return answer;
    };
    TRY(ask("initialize",
            fmt::format(R"({{"protocolVersion":1,"clientCapabilities":{{"fs":{{"readTextFile":false,)"
                        R"("writeTextFile":false}},"terminal":false,"session":{{"notices":{{}}}}}},)"
                        R"("clientInfo":{{"name":"zelk-tides","title":"Zelk Tides","version":{}}}}})",
                        json::quoted(ZELK_WINDOW_VERSION))));
    const json::Document opened =
        TRY(ask("session/new",
                fmt::format(R"({{"cwd":{},"mcpServers":[],"_meta":{{"zelk":{{"profileMcpServers":true}}}}}})",
                            json::quoted(tide.workspace))));
    session = opened["result"]["sessionId"].text();
    if (session.empty()) return fail("NoSession", "no session");
    // Where it is killed, people see in there how far it came.
    (void)run_tides_operation({.op = "finish", .id = tide.id, .session = session, .status = "running"}, 0);
    const std::string quoted_session = json::quoted(session);
    if (!tide.model.empty()) {
        // The option's id is the engine's to choose, so it is looked up by its category.
        for (json::Value option : opened["result"]["configOptions"].items()) {
            if (option["category"].text() != "model") continue;
            if (option["id"].string())  // a model that is gone leaves the usual one
                (void)ask("session/set_config_option",
                          fmt::format(R"({{"sessionId":{},"configId":{},"value":{}}})", quoted_session,
                                      json::quoted(option["id"].text()), json::quoted(tide.model)));
            // Only the first option for the model is tried, and whether it worked isn't asked: the
            // run goes on in either case.
            break;
        }
    }
    (void)ask("_zelk/session/rename",
              fmt::format(R"({{"sessionId":{},"title":{}}})", quoted_session, json::quoted(tide.label)));
    // A caller's added words take this away even from a tide with full access, so `changesNothing`
    // is false only for a tide's own prompt with full access.
    const bool has_all_rights = tide_access(tide.access) == "full" && run.added.empty();
    const json::Document answered =
        TRY(ask("session/prompt",
                fmt::format(R"({{"sessionId":{},"prompt":[{{"type":"text","text":{}}}],)"
                            R"("_meta":{{"zelk":{{"changesNothing":{}}}}}}})",
                            quoted_session,
                            json::quoted(run.added.empty() ? tide.prompt : tide.prompt + "\n\n" + run.added),
                            !has_all_rights)));
    // Results are looked at only for a turn that came to its end; the text may still be empty,
    // which is a success as well.
    if (is_answered(answered["result"])) return words.all();
    // Says why the turn was cut short: by the engine's last notice, or else by the agent's last
    // message, shortened to a line.
    const std::string why = one_line(words.last(), 300);
    return fail("Unfinished", why.empty() ? "It ended without an answer" : why);
}

void keep_last_event(const Tide& tide, bool ok, const std::string& refused) {
    std::string text;
    json::Writer out(text);
    out.begin_object()
        .member("id", tide.id)
        .member("name", tide.label)
        .member("ok", ok)
        .member("ts", wall_ms());
    if (!refused.empty()) out.member("refused", refused);
    out.end_object();
    // The file holds a single event, whichever tide it was: each end replaces the one before.
    // Failing to write it doesn't change how the run ended.
    if (auto folder = sessions::monitor_folder(true)) (void)replace_file(*folder, "last_event.json", text);
}

// The setting was also kept as a number or a word.
bool wants_notifications(const AppStore& store) {
    // Any one of the three readings is enough to turn notifications off: the flag, a stored 0, or
    // a word such as "off".
    const std::string word = lower_ascii(trim(store.text("notifications")));
    return store.flag("notifications") && trim(store.pref("notifications")) != "0" &&
           !is_one_of(word, {"0", "no", "off", "false"});
}

bool is_rate_limit(const Error& error) {
    // The error's name isn't enough: a run in a child process comes back as "TideFailed", and only
    // its text still tells of the rate limit.
    const std::string text = lower_ascii(error.text);
    return error == kRateLimited ||
           std::ranges::any_of(std::initializer_list<std::string_view>{"rate_limited", "rate limit",
                                                                       "too many requests", "429"},
                               [&](std::string_view words) { return text.contains(words); });
}

}  // namespace

std::string answer_for_tide(std::string_view access, json::Value params) {
    constexpr std::string_view kCancelled =
        R"({"outcome":{"outcome":"cancelled"},"_meta":{"zelk":{"byPolicy":true}}})";
    const json::Value call = params["toolCall"];
    // A question that wants a person's own answer can't be settled by access, so it is cancelled
    // even for "full".
    if (call["_meta"]["zelk"]["question"].boolean().value_or(false)) return std::string(kCancelled);
    const std::string_view kind = call["kind"].text(), level = tide_access(access);
    // Nobody looks at it, and who may edit would soon run what they like.
    const bool guarded = call["_meta"]["zelk"]["guarded"].boolean().value_or(false);
    // Kinds that aren't listed, such as "execute", are in reach of no level but "full"; changes to
    // files need at least "edit".
    const bool in_reach = is_one_of(kind, {"read", "fetch", "think", "search"}) ||
                          (level == "edit" && is_one_of(kind, {"edit", "move", "delete"}));
    // A tide with "edit" may change a file but not a guarded one, while "full" passes over the
    // guard. "none" is checked by the word itself, before any level.
    const bool allowed = access != kNone && (level == "full" || (in_reach && !guarded));
    // Only answers for a single time are chosen, so no permission outlasts its question. Where no
    // option fits, or its id isn't a text, the question is cancelled instead.
    for (json::Value option : params["options"].items()) {
        if (option["kind"].text() != (allowed ? "allow_once" : "reject_once")) continue;
        if (!option["optionId"].string()) break;
        return fmt::format(
            R"({{"outcome":{{"outcome":"selected","optionId":{}}},"_meta":{{"zelk":{{"byPolicy":true}}}}}})",
            json::quoted(option["optionId"].text()));
    }
    return std::string(kCancelled);
}

void tell_tide_end(const Tide& tide, bool ok, const std::string& refused, const AppStore& store) {
    // Comes before the question about notifications, so the event is kept for those who turned
    // them off, too.
    keep_last_event(tide, ok, refused);
    if (!wants_notifications(store)) return;
    const auto said = [&](std::string_view text) {  // no window's texts are here, but the command line's
        return translate_if_known(config::translated(text), {{"name", tide.label}, {"actions", refused}});
    };
    show_last_notification(
        said(ok ? "Tide completed: {name}" : "Tide failed: {name}"),
        said(ok ? "Scheduled automation finished." : "Scheduled automation encountered an error.") +
            (refused.empty() ? "" : "\n" + said("Not allowed: {actions}")));
}

Result<std::string> run_tide(TideRun run, const AppStore& store, const Cancel& stop) {
    std::string session;
    // Lives outside `converse`, because the engine's events write to it until the engine is gone,
    // and the refusals are read after that.
    Words words;
    Result<std::string> ended = converse(run, store, session, words, stop);
    // The next run tells how it went, or whoever stopped it knows.
    if (!ended && (ended.error() == kGaveWay || ended.error() == kByPerson)) return ended;
    const std::string refused = words.refused();
    // Failures are recorded here as well. Only a success that couldn't be recorded goes on to
    // `keep_success`. The session is empty where the run failed before one was opened.
    if (!finish_tide(run.tide, session, ended.has_value()) && ended) keep_success(run);
    tell_tide_end(run.tide, ended.has_value(), refused, store);
    return ended;
}

Result<void> run_tide_in_child(const AppStore& store, const std::string& id, const Cancel& stop) {
    const RunResult run = TRY(zelk::run(helper_command(store, {"tides", "run", id}), {}, stop));
    // The child exits with 130, which is 128 + 2, where a person interrupted it. That is an end
    // they asked for and not a failure.
    const bool by_person = run.end.kind == ChildEnd::Kind::exited && run.end.value == 128 + SIGINT;
    if (run.end.ok() || by_person) return {};
    std::string_view words = trim(run.err);
    // The child may have put this before its words more than once, so it is taken off repeatedly:
    // "zelk tides: zelk tides: no session" leaves "no session".
    constexpr std::string_view kBefore = "zelk tides:";
    while (take_start(words, kBefore)) words = trim(words);
    return fail("TideFailed", words.empty() ? translate("The Tide could not run") : std::string(words));
}

bool TideBackoff::holds(const std::string& id, int64_t now_ms) const {
    std::lock_guard lock(mutex_);
    const auto entry = entries_.find(id);
    // The moment itself is free again: with `now_ms` equal to `until_ms` the tide may run. An id
    // without an entry isn't held.
    return entry != entries_.end() && now_ms < entry->second.until_ms;
}

void TideBackoff::note(const std::string& id, const Result<void>& run, int64_t now_ms) {
    std::lock_guard lock(mutex_);
    if (run) {
        entries_.erase(id);
        return;
    }
    // Another kind of failure breaks the row, so counting starts anew, but the entry stays and a
    // hold that was already set runs to its end. Only a success removes both.
    if (!is_rate_limit(run.error())) {
        if (auto entry = entries_.find(id); entry != entries_.end()) entry->second.count = 0;
        return;
    }
    Entry& entry = entries_[id];
    // Stays at the largest value, as wrapping round to 0 would lift the hold for the next rate
    // limits.
    if (entry.count < UINT32_MAX) ++entry.count;
    constexpr int64_t kFirstMs = 300'000, kLongestMs = 3'600'000;
    // Counts 1 and 2 set no hold. Count 3 holds for 5 minutes, then 10, 20 and 40; from 7 on the
    // doubling stops at 80 minutes, which is cut to an hour. The bound of 4 also keeps the shift
    // from overflowing, however high the count.
    if (entry.count > 2) {
        const uint32_t doubled = std::min<uint32_t>(entry.count - 3, 4);
        entry.until_ms = now_ms + std::min(kFirstMs << doubled, kLongestMs);
    }
}

}  // namespace zelk::background
