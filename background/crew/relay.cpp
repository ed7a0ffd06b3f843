/*
 * Decides where a relay goes after each leg, and keeps relays as JSON files in the crew's "relays"
 * folder. apply_leg stores a leg and, by its verdict, moves on to the front of `ahead`, sends the
 * work back to the maker, or ends the relay; `step` then names the leg to run and `handoff` what
 * its mate is told. A file can't tell whether its relay still runs: one without an end is first
 * read as interrupted, and the lock that RunningRelay holds during a leg turns it back to running.
 */
#include "background/crew/relay.h"

#include <fmt/format.h>

#include <algorithm>

#include "background/crew/teammates.h"
#include "background/crew/words.h"
#include "base/contains.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"

namespace zelk::background {
namespace {

// Each array follows the order of its enum, as values become words and words values by position.
// The words stand in saved files, so a renamed one makes older files lose legs or change their
// pass.
constexpr std::string_view kPasses[] = {"forward", "fix", "recheck"},
                           kVerdicts[] = {"passed", "no-verdict", "blocked", "failed", "stopped"},
                           kStates[] = {"running", "done", "stopped"};
constexpr size_t kMostRelayBytes = 64 << 20, kMostRelays = 200;

// Leaves `step`, `ahead` and `handoff` alone, so that the leg can be run again from the same
// place.
void end(CrewRelay& relay, std::string reason) {
    relay.state = CrewRelay::State::stopped;
    relay.reason = std::move(reason);
}

// Notes of all but this mate, each one's last.
std::vector<std::string> trail_of(const CrewRelay& relay, size_t mate) {
    std::vector<std::string> trail;
    // The mate left out is the one whose leg has just ended: its note travels as the baton's own.
    for (const RelayLeg* leg : last_legs(relay))
        if (leg->mate != mate && !leg->note.empty())
            trail.push_back(clip_line(relay.mates[leg->mate].name, 40) + ": " + leg->note);
    return trail;
}

// Moves to the next planned step, or ends the relay as done when none is left. `baton` comes
// complete but for its pass, which is the step's. While a step remains, `state` stays as it was.
void hand_on(CrewRelay& relay, RelayHandoff baton) {
    // Taken out first: a finished relay keeps no handoff, and the old one's problem is needed
    // below.
    const std::optional<RelayHandoff> before = std::exchange(relay.handoff, std::nullopt);
    if (relay.ahead.empty()) {
        relay.step.reset();
        relay.state = CrewRelay::State::done;
        return;
    }
    relay.step = relay.ahead.front();
    relay.ahead.pop_front();
    baton.pass = relay.step->pass;
    // Who checks a fix hears what was to be fixed.
    if (baton.pass == RelayPass::recheck && before && before->pass == RelayPass::fix)
        baton.problem = before->problem;
    relay.handoff = std::move(baton);
}

// Puts a fix by the maker, then a recheck by the mate who blocked, before all that was planned.
// With maker 1, tester 2 and writer 3, a block by the tester while `ahead` is [3 forward] gives
// `step` {1, fix} and `ahead` [2 recheck, 3 forward]. A second block by the same mate, or a relay
// without a maker, ends it with the problem as its reason, so the two can't go round forever.
void send_back(CrewRelay& relay, RelayHandoff baton, size_t mate, const std::string& problem, bool again) {
    const auto maker = std::ranges::find(relay.mates, RoleKind::maker, &RelayMate::kind);
    if (maker == relay.mates.end() || again) return end(relay, problem);
    relay.ahead.push_front({mate, RelayPass::recheck});
    relay.step = RelayStep{static_cast<size_t>(maker - relay.mates.begin()), RelayPass::fix};
    baton.pass = RelayPass::fix;
    baton.problem = problem;
    relay.handoff = std::move(baton);
}

template <size_t N>
std::optional<size_t> word_in(const std::string_view (&words)[N], std::string_view word) {
    const auto found = std::ranges::find(words, word);
    return found == std::end(words) ? std::nullopt : std::optional<size_t>(found - std::begin(words));
}

std::string_view word_of(RelayPass pass) { return kPasses[static_cast<size_t>(pass)]; }

void write_step(json::Writer& out, const RelayStep& step) {
    out.begin_object().member("mate", step.mate).member("pass", word_of(step.pass)).end_object();
}

void write_leg(json::Writer& out, const RelayLeg& leg) {
    out.begin_object().member("mate", leg.mate).member("pass", word_of(leg.pass));
    out.member("state", kVerdicts[static_cast<size_t>(leg.state)]).member("ms", leg.ms);
    out.member("note", leg.note).member("problem", leg.problem).member("result", leg.result);
    write_texts(out, "files", leg.files);
    // Each tool is an array of name, detail and ok, read back by position. The detail is clipped,
    // so a saved leg can hold less of it than the one that ran.
    out.key("tools").begin_array();
    for (const RunToolStep& tool : leg.tools)
        out.begin_array().value(tool.name).value(clip_chars(tool.detail, 300)).value(tool.ok).end_array();
    out.end_array().member("tokens_in", leg.tokens_in).member("tokens_out", leg.tokens_out).end_object();
}

uint64_t number(json::Value value) { return value.unsigned_().value_or(0); }
// An unknown or missing pass is read as forward, the word at position 0.
RelayPass pass_of(json::Value value) { return RelayPass(word_in(kPasses, value.text()).value_or(0)); }

// Refuses a mate outside the list, since other code here indexes relay.mates without a check: with
// three mates, 2 is taken and 3 is not.
std::optional<RelayStep> read_step(json::Value value, size_t mates) {
    const auto mate = value["mate"].unsigned_();
    if (!mate || *mate >= mates) return std::nullopt;
    return RelayStep{*mate, pass_of(value["pass"])};
}

std::optional<RelayLeg> read_leg(json::Value value, size_t mates) {
    const auto step = read_step(value, mates);
    const auto state = word_in(kVerdicts, value["state"].text());
    if (!step || !state) return std::nullopt;
    RelayLeg leg{.mate = step->mate,
                 .pass = step->pass,
                 .state = LegVerdict(*state),
                 .ms = number(value["ms"]),
                 .note = std::string(value["note"].text()),
                 .problem = std::string(value["problem"].text()),
                 .result = std::string(value["result"].text()),
                 .files = texts_of(value["files"]),
                 .tools = {},
                 .tokens_in = number(value["tokens_in"]),
                 .tokens_out = number(value["tokens_out"])};
    for (json::Value tool : value["tools"].items())
        leg.tools.push_back(
            {std::string(tool[0].text()), std::string(tool[1].text()), tool[2].boolean().value_or(false)});
    return leg;
}

// An unknown kind makes relay_from_json give up the whole relay, because leaving out one mate
// would shift the positions by which legs and steps name the others.
std::optional<RelayMate> read_mate(json::Value value) {
    const auto kind = parse_role_word(value["kind"].text());
    if (!kind) return std::nullopt;
    const auto model = value["model"].string();
    return RelayMate{.id = std::string(value["id"].text()),
                     .name = std::string(value["name"].text()),
                     .kind = *kind,
                     .role = std::string(value["role"].text()),
                     .extra = std::string(value["extra"].text()),
                     .model = model ? std::optional<std::string>(*model) : std::nullopt};
}

// Ours are "relay-" and a number. Another one could lead out of the folder.
bool is_relay_id(std::string_view id) {
    // "relay-17" passes; "relay-", "relay-1a" and "relay-1/../x" don't. Fewer than 40 characters
    // in all leaves room for up to 33 digits.
    constexpr std::string_view kStart = "relay-";
    return id.starts_with(kStart) && id.size() > kStart.size() && id.size() < 40 &&
           id.find_first_not_of("0123456789", kStart.size()) == id.npos;
}

std::string lock_name(const std::string& id) { return id + ".running"; }

// Asks the lock and not just for the file, as a killed process leaves its file behind. Only a busy
// lock means running; another error counts as not running.
bool is_running_somewhere(const Folder& folder, const std::string& id) {
    const std::string name = lock_name(id);
    if (!folder.exists(name).value_or(false)) return false;
    const auto lock = FileLock::take(folder, name, Deadline::in_ms(0));
    // Getting the lock means that its holder is gone, so the leftovers are cleared while it is
    // held. The ".before" file stays: the next run of that leg takes its starting state from it.
    if (lock)  // a killed window's
        for (const std::string& rest : {id + ".diff", name}) (void)folder.remove_file(rest);
    return !lock && lock.error() == "LockBusy";
}

std::optional<CrewRelay> read_relay(const Folder& folder, const std::string& id) {
    if (!is_relay_id(id)) return std::nullopt;
    auto text = read_file(folder, id + ".json", kMostRelayBytes);
    auto document = text ? json::Document::parse(*std::move(text)) : std::unexpected(text.error());
    auto relay = document ? relay_from_json(document->root()) : std::nullopt;
    // A file whose id differs from its name is refused, or saving the relay would write to another
    // file than it came from.
    if (!relay || relay->id != id) return std::nullopt;
    // relay_from_json has marked it as stopped and interrupted. A busy lock shows that it is being
    // run, so state, reason and mark are undone together.
    if (relay->interrupted && is_running_somewhere(folder, id)) {
        relay->interrupted = false;
        relay->state = CrewRelay::State::running;
        relay->reason.clear();
    }
    return relay;
}

}  // namespace

// `leg.mate` must be a valid position in relay.mates, which is indexed here without a check.
void apply_leg(CrewRelay& relay, RelayLeg leg) {
    const size_t mate = leg.mate;
    // Asked before the leg is added, or its own block would count as an earlier one and the first
    // block would end the relay.
    const bool blocked_before = std::ranges::any_of(relay.legs, [&](const RelayLeg& other) {
        return other.mate == mate && other.state == LegVerdict::blocked;
    });
    relay.legs.push_back(std::move(leg));
    const RelayLeg& last = relay.legs.back();
    RelayHandoff baton{.from = relay.mates[mate].name,
                       .pass = {},
                       .note = last.note,
                       .problem = {},
                       .files = relay_changed_files(relay),
                       .trail = trail_of(relay, mate)};
    // As long as no writing role has changed a file, those that this leg lists go along instead.
    if (baton.files.empty()) baton.files = last.files;
    switch (last.state) {
        case LegVerdict::no_verdict: {
            // Counts as a pass, with a warning put before the note. An empty note leaves a blank
            // at the end, which the loop cuts off.
            baton.note = clip_line(baton.from, 60) + " gave no clear verdict. " + last.note;
            while (baton.note.ends_with(' ')) baton.note.pop_back();
            return hand_on(relay, std::move(baton));
        }
        case LegVerdict::passed: return hand_on(relay, std::move(baton));
        case LegVerdict::blocked:
            return send_back(relay, std::move(baton), mate, last.problem, blocked_before);
        case LegVerdict::failed: return end(relay, last.problem);
        case LegVerdict::stopped: break;
    }
    end(relay, translate("You stopped it."));
}

// In the order in which those last legs ran: for legs by mates 0, 1, 2, 1, 2 it gives those at 0,
// 3 and 4. The pointers lead into relay.legs and must not be used once that changes.
std::vector<const RelayLeg*> last_legs(const CrewRelay& relay) {
    std::vector<const RelayLeg*> last;
    for (const RelayLeg& leg : relay.legs) {
        std::erase_if(last, [&](const RelayLeg* other) { return other->mate == leg.mate; });
        last.push_back(&leg);
    }
    return last;
}

std::vector<std::string> relay_changed_files(const CrewRelay& relay) {
    std::vector<std::string> files;
    for (const RelayLeg& leg : relay.legs) {
        // A leg of a read-only role can list files too, but it has not changed them.
        if (!role_of(relay.mates[leg.mate].kind).writes) continue;
        for (const std::string& file : leg.files)
            if (!contains(files, file)) files.push_back(file);
    }
    return files;
}

// `interrupted` isn't written, as it follows from a state of "running" on reading. The keys must
// match those of relay_from_json, which doesn't look at "version".
std::string relay_json(const CrewRelay& relay) {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("version", 1).member("id", relay.id).member("goal", relay.goal);
    out.member("cwd", relay.cwd);
    write_texts(out, "attached", relay.attached);
    out.member("created_ms", relay.created_ms).key("mates").begin_array();
    for (const RelayMate& mate : relay.mates) {
        out.begin_object().member("id", mate.id).member("name", mate.name);
        out.member("kind", role_of(mate.kind).word).member("role", mate.role).member("extra", mate.extra);
        write_or_null(out, "model", mate.model);
        out.end_object();
    }
    out.end_array().key("legs").begin_array();
    for (const RelayLeg& leg : relay.legs) write_leg(out, leg);
    out.end_array().member("state", kStates[static_cast<size_t>(relay.state)]);
    out.member("reason", relay.reason).key("step");
    relay.step ? write_step(out, *relay.step) : void(out.null());
    out.key("ahead").begin_array();
    for (const RelayStep& step : relay.ahead) write_step(out, step);
    out.end_array().key("handoff");
    if (relay.handoff) {
        out.begin_object().member("from", relay.handoff->from).member("pass", word_of(relay.handoff->pass));
        out.member("note", relay.handoff->note).member("problem", relay.handoff->problem);
        write_texts(out, "files", relay.handoff->files);
        write_texts(out, "trail", relay.handoff->trail);
        out.end_object();
    } else {
        out.null();
    }
    out.end_object();
    return text;
}

// Needs an array of mates and texts for state, id and goal. Other members may be missing and are
// then empty, 0 or none.
std::optional<CrewRelay> relay_from_json(json::Value value) {
    const json::Value state = value["state"];
    if (!value["mates"].is(json::Kind::array) || !state.string() || !value["id"].string() ||
        !value["goal"].string())
        return std::nullopt;
    CrewRelay relay{.id = std::string(value["id"].text()),
                    .goal = std::string(value["goal"].text()),
                    .cwd = std::string(value["cwd"].text()),
                    .attached = texts_of(value["attached"]),
                    .created_ms = number(value["created_ms"])};
    // Read before legs and steps, whose positions are checked against the number of mates.
    for (json::Value item : value["mates"].items()) {
        auto mate = read_mate(item);
        if (!mate) return std::nullopt;
        relay.mates.push_back(*std::move(mate));
    }
    // A bad leg or planned step is dropped by itself, and the rest is kept.
    for (json::Value item : value["legs"].items())
        if (auto leg = read_leg(item, relay.mates.size())) relay.legs.push_back(*std::move(leg));
    for (json::Value item : value["ahead"].items())
        if (auto step = read_step(item, relay.mates.size())) relay.ahead.push_back(*step);
    relay.step = read_step(value["step"], relay.mates.size());
    if (const json::Value baton = value["handoff"]; baton["from"].string())
        relay.handoff = {.from = std::string(baton["from"].text()),
                         .pass = pass_of(baton["pass"]),
                         .note = std::string(baton["note"].text()),
                         .problem = std::string(baton["problem"].text()),
                         .files = texts_of(baton["files"]),
                         .trail = texts_of(baton["trail"])};
    if (state.text() == "done") {
        relay.state = CrewRelay::State::done;
    } else if (state.text() == "stopped") {
        end(relay, std::string(value["reason"].text()));
    } else {
        // "running" and unknown words come here. Whether somebody is still at work is for
        // read_relay to find out, by the lock.
        end(relay, translate("Zelk closed during this leg."));
        relay.interrupted = true;
    }
    return relay;
}

// Waits up to 200 ms for the lock, because is_running_somewhere in another window takes it for a
// moment to look. Without the wait, that look could pass for a running leg.
RunningRelay::RunningRelay(const std::string& id) {
    constexpr int64_t kOthersLook = 200;
    auto folder = is_relay_id(id) ? crew_folder("relays") : fail("BadPathName");
    if (!folder) return;
    folder_ = *std::move(folder);
    name_ = lock_name(id);
    lock_ = FileLock::take(folder_, name_, Deadline::in_ms(kOthersLook));
}

RunningRelay::~RunningRelay() {
    // Runs before the members are destroyed, so the file goes while the lock is still held.
    // Whoever didn't get the lock leaves the file, which is the holder's.
    if (lock_) (void)folder_.remove_file(name_);
}

RelaySummary relay_summary(const CrewRelay& relay) {
    const std::string_view title =
        without_return(std::string_view(relay.goal).substr(0, relay.goal.find('\n')));
    constexpr Phrase kLabels[] = {"Running"_t, "Done"_t, "Stopped"_t};
    return {.id = relay.id,
            .title = std::string(first_characters(title, 120)),
            .label = translate(kLabels[static_cast<size_t>(relay.state)]),
            .created_ms = relay.created_ms};
}

Result<void> save_relay(const CrewRelay& relay) {
    auto folder = crew_folder("relays");
    // The id is checked first, as it becomes part of the file's name.
    auto saved = !is_relay_id(relay.id) ? Result<void>(fail("BadPathName"))
                 : folder               ? replace_file(*folder, relay.id + ".json", relay_json(relay))
                                        : std::unexpected(folder.error());
    if (saved) return {};
    return fail(saved.error().name, translate("This relay could not be saved: {error}",
                                              {{"error", translated_notice(saved.error())}}));
}

std::optional<CrewRelay> load_relay(std::string_view id) {
    const auto folder = crew_folder("relays", false);
    return folder ? read_relay(*folder, std::string(id)) : std::nullopt;
}

std::vector<CrewRelay> load_relays() {
    std::vector<CrewRelay> relays;
    const auto folder = crew_folder("relays", false);
    const auto names = folder ? folder->names() : std::unexpected(folder.error());
    if (!names) return relays;
    std::vector<std::string> ids;
    for (const std::string& name : *names)
        if (name.ends_with(".json") && is_relay_id(name.substr(0, name.size() - 5)))
            ids.push_back(name.substr(0, name.size() - 5));
    // The time stands in the name: only the newest are read.
    std::ranges::sort(ids, [](const std::string& a, const std::string& b) {
        // The longer number is the greater one, so "relay-1000" comes before "relay-999";
        // comparing the text alone would turn them round.
        return a.size() != b.size() ? a.size() > b.size() : a > b;
    });
    for (const std::string& id : ids) {
        // Counts relays that could be read: a damaged file doesn't take the place of a good one.
        if (relays.size() == kMostRelays) break;
        if (auto relay = read_relay(*folder, id)) relays.push_back(*std::move(relay));
    }
    // The time in the file may differ from the order of the names, which decides only between
    // equal times.
    std::ranges::stable_sort(relays, std::greater{}, &CrewRelay::created_ms);
    return relays;
}

}  // namespace zelk::background
