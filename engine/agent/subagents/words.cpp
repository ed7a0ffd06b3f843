/*
 * Builds the sentences that agents read about each other: notes on the team, results of the
 * subagent tool, the role a subagent is told, and what it says to its parent. The functions keep
 * no state; they turn the values passed in into text, and where something doesn't apply they leave
 * its part out or return an empty string. Long lists and free text are cut to fixed limits, with a
 * count or an ellipsis for the rest. The tests match several of these phrases literally, so
 * rewording one can break them.
 */
#include "engine/agent/subagents/words.h"

#include <fmt/format.h>

#include <algorithm>
#include <span>

#include "base/text/counted.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "base/text/redaction/secrets.h"
#include "base/text/utf8.h"
#include "engine/agent/events.h"
#include "engine/conversation/reserved_tags.h"

namespace zelk::agent {
namespace {

// How many members are written out in the team's note, among the idle ones, and in the short list
// of open names. The rest becomes a number.
constexpr size_t kMostInNote = 50, kMostIdle = 24, kMostNames = 8;

constexpr auto kOutcomes = enum_words<ChildOutcome>({{ChildOutcome::completed, "completed"},
                                                     {ChildOutcome::failed, "failed"},
                                                     {ChildOutcome::cancelled, "cancelled"},
                                                     {ChildOutcome::interrupted, "interrupted"},
                                                     {ChildOutcome::lost, "lost"}});
constexpr auto kStates =
    enum_words<MemberState>({{MemberState::waiting_for_approval, "waiting for an approval"},
                             {MemberState::waiting_for_answer, "waiting for the user's answer"},
                             {MemberState::working, "working"},
                             {MemberState::interrupted, "interrupted"},
                             {MemberState::idle, "idle"}});

// Shows two units at most and leaves out a zero: 45 gives 45s, 120 gives 2m, 125 gives 2m 5s. From
// an hour on seconds are dropped, so 3725 gives 1h 2m and 3659 gives 1h.
std::string short_duration(uint64_t seconds) {
    if (seconds < 60) return fmt::format("{}s", seconds);
    if (seconds < 3600)
        return seconds % 60 ? fmt::format("{}m {}s", seconds / 60, seconds % 60)
                            : fmt::format("{}m", seconds / 60);
    const uint64_t minutes = seconds / 60 % 60;
    return minutes ? fmt::format("{}h {}m", seconds / 3600, minutes) : fmt::format("{}h", seconds / 3600);
}

// start is the first letter of "the", small inside a sentence and capital at its beginning.
// Callers leave out the text when nothing was dropped, so zero isn't meant to come here.
std::string dropped_text(std::string_view start, uint64_t dropped) {
    return dropped == 1 ? fmt::format("{}he message waiting for it was dropped", start)
                        : fmt::format("{}he {} messages waiting for it were dropped", start, dropped);
}

// At most 157 bytes, with one blank for each run of white space.
std::string flattened(std::string_view text) {
    // The first limit bounds the work on huge input. Secrets are redacted before the two shorter
    // cuts, since half a secret might no longer be recognized as one.
    constexpr size_t kMostRead = 1024, kMostKept = 512, kMostShown = 157;
    bool cut = text.size() > kMostRead;
    const std::string clean = redact_secrets(utf8_prefix(text, kMostRead));
    cut |= clean.size() > kMostKept;
    std::string line = collapse_white_space(utf8_prefix(clean, kMostKept));
    cut |= line.size() > kMostShown;
    line.resize(utf8_prefix(line, kMostShown).size());
    // The ellipsis comes on top of the 157 bytes. It takes three in UTF-8, so a cut line has 160
    // at most. It appears if any of the three limits was exceeded, even when the collapsed line is
    // short.
    return cut ? line + "…" : line;
}

}  // namespace

std::string_view word(ChildOutcome outcome) { return kOutcomes[outcome]; }

std::string team_note(const std::vector<MemberInfo>& members) {
    if (members.empty()) return {};
    std::string note(kTeamOpening);
    // The smaller of both numbers is needed because taking more than a span holds is undefined. Of
    // 53 members 50 are listed, and the line below says 3 more.
    for (const MemberInfo& member : std::span(members).first(std::min(members.size(), kMostInNote))) {
        note += fmt::format("\n- {}: {}", member.name, kStates[member.state]);
        // Relies on the order in which MemberState declares its values: those before working get
        // this addition, so a new state must be placed with that in mind.
        if (member.state < MemberState::working) note += " when this turn started";
        if (member.outcome) note += fmt::format(", last work {}", word(*member.outcome));
        note += ".";
        // The purpose is free text, so a reserved tag in it is escaped and can't pass for one of
        // zelk's own.
        if (!member.purpose.empty()) note += " For: " + escape_reserved_tags(member.purpose);
    }
    if (members.size() > kMostInNote)
        note += fmt::format("\n- and {} more; status lists every one.", members.size() - kMostInNote);
    return note +
           "\nManage them with judgment, as a lead manages a team: give related work to an idle one that "
           "already has the context, keep one while related work is likely to follow, and close one whose "
           "work is done when nothing ahead needs its context. When you cannot tell which ones the user "
           "still needs, ask the user at a natural point, such as when your list grows or the task ends, "
           "with your suggestion for each. Do not close one only to shorten this list.";
}

// Parts without a value are left out. A member that has been in a shell call for 125 seconds
// begins "ants: working, in shell for 2m 5s", and waiting messages, the outcome and the way it
// reports follow.
std::string status_line(const MemberInfo& member) {
    std::string line = fmt::format("{}: {}", member.name, kStates[member.state]);
    if (!member.activity.empty())
        line += fmt::format(", in {} for {}", member.activity, short_duration(member.active_s));
    if (member.waiting_messages)
        line += fmt::format(", {}", counted(member.waiting_messages, "waiting message"));
    if (member.outcome) line += fmt::format(", last work {}", word(*member.outcome));
    line += fmt::format(", reports {}", tools::word(member.report));
    if (!member.purpose.empty()) line += ". For: " + member.purpose;
    return line;
}

std::string sent_text(std::string_view name) {
    return fmt::format(
        "Sent to {}, which works on it now. Do not call wait. Do any other work you have, then end your turn "
        "with a short status. Its report starts your next turn when the work ends.",
        name);
}

std::string busy_text(std::string_view name) {
    return fmt::format(
        "{} is busy, so the message waits and starts its next turn. Its report arrives on its own.", name);
}

// The 64 is written into the sentence, so it has to change along with the limit that callers
// apply.
std::string unread_limit_text(std::string_view name) {
    return fmt::format(
        "{} already has 64 unread messages from you. Its next step reads them; send this one again after "
        "that, or wait for its report.",
        name);
}

std::string did_not_start_text(std::string_view name, std::string_view reason) {
    return fmt::format(
        "{0} did not start: {1}. Your message did not run. {0} is idle, so send the message again if it is "
        "still needed.",
        name, reason);
}

// The text starts with a blank because it is meant to follow another sentence. It is empty when
// there is nothing to warn of: the user closed no earlier one and nobody idle could take the work.
std::string new_member_text(std::string_view name, bool closed_by_user, const std::vector<MemberInfo>& idle) {
    if (!closed_by_user && idle.empty()) return {};
    std::string text = closed_by_user ? fmt::format(
                                            " The user closed the earlier {}, so this one starts with "
                                            "no history.",
                                            name)
                                      : fmt::format(" {} is new and starts with no history.", name);
    if (idle.empty()) return text;
    text += " Idle subagents, each with its own context:";
    for (const MemberInfo& member : std::span(idle).first(std::min(idle.size(), kMostIdle))) {
        text += "\n- " + member.name;
        if (!member.purpose.empty()) text += ": " + member.purpose;
    }
    if (idle.size() > kMostIdle) text += fmt::format("\n- and {} more", idle.size() - kMostIdle);
    return text +
           "\nGive related work to the one whose context fits instead of a new name. Keep or close each as "
           "its work requires, and ask the user when you cannot tell.";
}

std::string open_members_text(const Texts& names) {
    if (names.empty()) return "You have no open subagents.";
    std::string text = "Open subagents: ";
    // Ten names give the first eight with commas between them, then "and 2 more".
    for (size_t i = 0; i < std::min(names.size(), kMostNames); ++i) text += (i ? ", " : "") + names[i];
    if (names.size() > kMostNames)
        text += fmt::format(", and {} more; status lists every one", names.size() - kMostNames);
    return text + ".";
}

std::string stopped_text(std::string_view name, bool was_working, uint64_t dropped) {
    std::string text = was_working ? fmt::format("Stopped {}: its turn ended", name)
                                   : fmt::format("{} was not working", name);
    // The joint depends on the first half: "Stopped ants: its turn ended, and the message waiting
    // for it was dropped." or "ants was not working; the 3 messages waiting for it were dropped."
    if (dropped) text += (was_working ? ", and " : "; ") + dropped_text("t", dropped);
    return text + ".";
}

std::string closed_text(std::string_view name, bool was_working, uint64_t dropped) {
    std::string text = fmt::format("Closed {}{}.", name, was_working ? ", ending its turn" : "");
    if (dropped) text += " " + dropped_text("T", dropped) + ".";
    return text;
}

std::string news_text(News news) {
    // News without a known sender counts as a subagent's, so the text never lacks its first
    // sentence. The argument is a copy, and the caller's value stays as it was.
    if (!news.user && !news.parent) news.subagent = true;
    std::string text;
    if (news.user) text += "The user sent a message. ";
    if (news.parent) text += "The agent that started you sent a message. ";
    if (news.subagent) text += "A report or message arrived. ";
    // Counts kinds of sender, not messages, to choose between "They" and "It".
    const bool several = news.user + news.parent + news.subagent > 1;
    // Two ways to get the news: as a new turn, for which this one has to end, or right behind this
    // result. The advice to answer the user first belongs to the second way, where the turn goes
    // on.
    if (news.begins_turn)
        return text +
               (several ? "They start your next turn once this one ends, so end your turn to read them."
                        : "It starts your next turn once this one ends, so end your turn to read it.") +
               (news.subagent ? "" : " No subagent report arrived.");
    text += several ? "They follow this result." : "It follows this result.";
    if (news.user) text += " Answer the user in text first, then call wait again if you still need a report.";
    return text + (news.subagent ? "" : " No subagent report arrived.");
}

// TeamTest finds an agent's name by the opening words up to the quoted name, so change both
// together. The parent's name is used several times, hence the numbered arguments.
std::string role_text(std::string_view name, std::string_view parent) {
    return fmt::format(
        "<subagent_role>\nYou are the subagent \"{0}\", started by \"{1}\". When work it gives you ends, "
        "your output reaches it on its own as your report. To message it sooner, for example when the user "
        "asks you to tell {1} something, call the subagent tool with action \"message\" and agent "
        "\"parent\", if you have that tool. Your questions go to {1}, never the user: ask_user_question "
        "sends them to it, and its answer comes back as a message.\n</subagent_role>",
        name, parent);
}

std::string instructions_text(std::string_view instructions) {
    return fmt::format("<subagent_instructions>\n{}\n</subagent_instructions>", instructions);
}

// The action stands before the name in the sentence, so the arguments are passed in the reverse
// order of the parameters.
std::string approval_note(std::string_view name, std::string_view action) {
    return fmt::format(
        "zelk: I wait for your approval to run: {}. Answer with the subagent tool, action \"approve\" or "
        "\"deny\" and agent \"{}\"; deny's message tells me why. Ask the user first only when the action is "
        "risky or you cannot judge it.",
        action, name);
}

std::string trouble_note(const TurnState& trouble) {
    // "Quota reached · Try later" gives "Quota reached"; without the separator find returns npos
    // and the whole message stays. The view points into trouble.message and is used up before the
    // function returns.
    const std::string_view reason = std::string_view(trouble.message)
                                        .substr(0, trouble.message.find(" · "));  // then what the person does
    // For these three kinds the note sends the parent to the user; for the others it says that a
    // message from the parent repeats the request.
    const bool persons = trouble.need == TurnFailureKind::sign_in || trouble.need == TurnFailureKind::quota ||
                         trouble.need == TurnFailureKind::daily_limit;
    return fmt::format("zelk: my last request failed and waits for {} ({}). {}",
                       persons ? "the user" : "a follow-up", reason,
                       persons ? "Only the user can continue it from their view, so tell them."
                               : "A message from you sends it again.");
}

std::string quiet_note(std::string_view command, uint64_t ms, bool uses_cpu, bool writes_files) {
    // Whole seconds, rounded down: 90500 ms gives 1m 30s.
    const std::string start = fmt::format("zelk: my command `{}` has had no output for {}",
                                          flattened(command), short_duration(ms / 1000));
    if (!uses_cpu && !writes_files)
        return start + ". It may still be working, or it may be hung. Message me to check on it, or stop me.";
    // At least one of the two is true here. Without file writes it must be the CPU; with them the
    // CPU decides between "using CPU and writing files" and "writing files".
    return start + fmt::format(", still active ({}). Message me to check on it, or stop me.",
                               !writes_files ? "using CPU"
                               : uses_cpu    ? "using CPU and writing files"
                                             : "writing files");
}

// Takes the first line that isn't blank, where any control character ends a line, tabs included: a
// blank line followed by "Fix it", a tab and "now" gives "Fix it". If that line isn't valid UTF-8,
// or there is none, the purpose is empty.
std::string purpose_of(std::string_view message) {
    constexpr size_t kMost = 100, kCut = 97;
    while (!message.empty()) {
        // Without the cast, bytes of UTF-8 characters above 127 would be negative where char is
        // signed, and would count as control characters.
        const auto end = std::ranges::find_if(
            message, [](char c) { return static_cast<unsigned char>(c) < 32 || c == 0x7f; });
        const std::string_view line =
            trim(message.substr(0, static_cast<size_t>(end - message.begin())), " ");
        // Removes the line and, if there was one, the character that ended it. So the view shrinks
        // in each round and the loop ends even on text made of nothing but line breaks.
        message.remove_prefix(static_cast<size_t>(end - message.begin()) + (end != message.end()));
        if (line.empty()) continue;
        if (!is_utf8(line)) return {};
        if (line.size() <= kMost) return std::string(line);
        // 97 bytes and the three of the ellipsis make 100, the same limit as for a line that is
        // kept whole.
        return std::string(trim(utf8_prefix(line, kCut), " ")) + "…";
    }
    return {};
}

std::string asked_action(const policy::ApprovalRequest& request) {
    // A command is shown by its own text, another tool's request by its title. If nothing is left
    // after flattening, "tool call" keeps the sentence around it whole.
    const auto* run = std::get_if<policy::CommandAction>(&request.action.detail);
    const std::string text = flattened(run ? run->command.text() : request.title);
    return text.empty() ? "tool call" : text;
}

}  // namespace zelk::agent
