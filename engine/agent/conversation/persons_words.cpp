/*
 * Gathers the person's requests and permission feedback from a conversation and writes them as
 * labelled lines, in a budget of 1024 bytes. The add methods must be called from the oldest entry
 * to the newest, because requests_ and remarks_ keep that order and the output picks by position.
 * Both hold views: kept_ owns the strings made here, while other views point into the arguments,
 * which must outlive this object. What is known to be missing is only counted, in omitted_ and
 * unheard_.
 */
#include "engine/agent/conversation/persons_words.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/number.h"
#include "base/text/take_start.h"
#include "engine/agent/compaction/earlier.h"
#include "engine/agent/conversation/injected_frames.h"
#include "engine/conversation/usage.h"

namespace zelk::agent {
namespace {

constexpr size_t kMost = 1024, kMostRemarks = 320;
constexpr std::string_view kOmission = " [... omitted ...] ";
constexpr std::string_view kCurrent = "current_request: ", kFirst = "first_root_user_request: ",
                           kRecent = "recent_root_user_request: ",
                           kOmitted = "omitted_proven_root_user_turns: ",
                           kRemark = "trusted_user_permission_feedback: ",
                           kOmittedRemarks = "omitted_trusted_user_permission_feedback: ";
// The longer label takes 42 bytes, the largest 64-bit count 20 digits and the line break one,
// which makes 63.
constexpr size_t kOmittedRoom = 64;  // for a line that counts the rest

// The room is for the text alone. Callers have already taken off the label and the line break.
std::string line(std::string_view label, std::string_view text, size_t room) {
    return std::string(label) + cut_middle(text, room, kOmission) + "\n";
}

// Stands on the person's side of a conversation, and was written for the model by zelk.
bool is_own_text(std::string_view text) {
    return injected_text(text) || text.starts_with("<session_resumed>") ||
           text == resuming_message().content.text;
}

}  // namespace

void PersonsWords::add_inherited(std::string_view text) {
    std::string_view current, first;
    std::vector<std::string_view> recent, remarks;
    // Reads back the lines that text() writes. Counts from an earlier round are added to those
    // held here; one that can't be read adds nothing.
    for (std::string_view each : split(text, '\n')) {
        if (take_start(each, kCurrent))
            current = each;
        else if (take_start(each, kFirst))
            first = each;
        else if (take_start(each, kRecent))
            recent.push_back(each);
        else if (take_start(each, kOmitted))
            omitted_ = saturating_sum(omitted_, read_number<uint64_t>(each).value_or(0));
        else if (take_start(each, kRemark))
            remarks.push_back(each);
        else if (take_start(each, kOmittedRemarks))
            unheard_ = saturating_sum(unheard_, read_number<uint64_t>(each).value_or(0));
    }
    // The lines run from new to old after the current and the first request, so the recent ones
    // are turned round. Current D, first A and recent C, B become A, B, C, D.
    if (!first.empty()) requests_.push_back(first);
    requests_.insert(requests_.end(), recent.rbegin(), recent.rend());
    if (!current.empty()) requests_.push_back(current);
    remarks_.insert(remarks_.end(), remarks.rbegin(), remarks.rend());
}

void PersonsWords::add(const UserContent& prompt) {
    // Reports of subagents and monitors begin turns as well.
    if (prompt.by != UserContent::By::user || is_own_text(prompt.text)) return;
    // Nothing is typed when the prompt begins with an editor's file, so it adds no request.
    if (const std::string_view typed = typed_words(prompt.text); !typed.empty()) requests_.push_back(typed);
}

void PersonsWords::add(const CompactedSummary& summary) {
    auto state = read_compaction_state(summary.summary);
    // An earlier round already wrote these lines. The string moves into kept_ before it is read,
    // because the views taken from it must stay valid, and nothing else of the summary is used.
    if (state && state->persons_words) {
        kept_.push_back({std::move(*state->persons_words)});
        return add_inherited(kept_.back()[0]);
    }
    Texts said = summary.root_user_messages;
    if (state) {
        state->entries.clear();  // rules are quoted there, by a model
        said = said_by_user(*state);
    }
    // Others' texts are emptied first and then erased together with those in which nothing was
    // typed.
    for (std::string& text : said) text = is_own_text(text) ? "" : std::string(typed_words(text));
    std::erase(said, "");
    // Removed turns without a request to show for them count as omitted: 5 turns with 3 texts add
    // 2. The minimum keeps the difference from wrapping when there are more texts than turns.
    omitted_ = saturating_sum(omitted_,
                              summary.removed_turns - std::min<uint64_t>(said.size(), summary.removed_turns));
    kept_.push_back(std::move(said));
    requests_.insert(requests_.end(), kept_.back().begin(), kept_.back().end());
    remarks_.insert(remarks_.end(), summary.permission_feedback.begin(), summary.permission_feedback.end());
}

void PersonsWords::add_start(const conversation::Turn& turn, size_t steps, size_t steering) {
    const conversation::TurnRecord& record = turn.execution;
    // Takes only the first part of the turn; limits beyond its end are cut to what is there.
    // steering_message restores the source, by which add then drops what a parent, subagent or
    // monitor said. The message is temporary, so add copies its words.
    for (size_t i = 0; i < std::min(steering, record.steering.size()); ++i)
        add(ModelMessage(steering_message(record.steering[i])));
    for (size_t i = 0; i < std::min(steps, record.tool_steps.size()); ++i)
        for (const ToolResult& result : record.tool_steps[i].tool_results)
            remarks_.insert(remarks_.end(), result.permission_feedback.begin(),
                            result.permission_feedback.end());
}

void PersonsWords::add(const HistoryEntry& entry) {
    if (auto* summary = std::get_if<CompactedSummary>(&entry)) return add(*summary);
    const auto& turn = std::get<conversation::Turn>(entry);
    add(turn.user);
    add_start(turn, turn.execution.tool_steps.size(), turn.execution.steering.size());
}

void PersonsWords::add(const ModelMessage& message) {
    auto* said = std::get_if<UserMessage>(&message);
    if (!said || said->content.text.empty()) return;
    // Of the messages, only steering by the person and permission feedback count. The kind alone
    // isn't enough, since a parent agent steers as well.
    const bool steers = said->kind == UserMessage::Kind::steering && said->source == SteeringSource::user &&
                        said->content.by == UserContent::By::user;
    const bool remarks = said->kind == UserMessage::Kind::permission_feedback;
    if ((!steers && !remarks) || is_own_text(said->content.text)) return;
    // The copy is made before the test for empty words because the view stored below needs an
    // owner.
    kept_.push_back({std::string(typed_words(said->content.text))});
    if (kept_.back()[0].empty()) return;
    (steers ? requests_ : remarks_).push_back(kept_.back()[0]);
}

std::string PersonsWords::remarks(size_t room) const {
    std::string text;
    size_t taken = 0;
    for (; taken < remarks_.size(); ++taken) {
        // The oldest remark needs no space kept for a counting line, unless earlier ones are
        // already missing.
        const bool is_last = taken + 1 == remarks_.size() && unheard_ == 0;
        const size_t used = text.size() + (is_last ? 0 : kOmittedRoom) + kRemark.size() + 1;
        // Stops when not even the omission mark would fit, which also keeps room - used from
        // wrapping. With 320 bytes and several remarks, the newest has 320 - 64 - 34 - 1 = 221 for
        // its text.
        if (used + kOmission.size() > room) break;
        text += line(kRemark, printable(remarks_[remarks_.size() - 1 - taken]), room - used);
    }
    const uint64_t omitted = saturating_sum(remarks_.size() - taken, unheard_);
    return omitted ? text + fmt::format("{}{}\n", kOmittedRemarks, omitted) : text;
}

std::string PersonsWords::requests(size_t room) const {
    const size_t count = requests_.size();
    if (count == 0) return {};
    struct Part {
        std::string_view label;
        std::string text;
        size_t room{};
    };
    // The newest, the first if it is known, and the one before the newest share the room.
    const bool has_first = count > 1 && omitted_ == 0;
    std::vector<Part> parts{{kCurrent, printable(requests_.back())}};
    if (has_first) parts.push_back({kFirst, printable(requests_[0])});
    const bool has_recent = count > 1 + static_cast<size_t>(has_first);
    if (has_recent) parts.push_back({kRecent, printable(requests_[count - 2])});

    const bool has_more = saturating_sum(count - parts.size(), omitted_) > 0;
    // Labels and line breaks come off before sharing. At worst 704 bytes are given, and 704 - 64 -
    // 71 leaves 569 for three texts, so this can't wrap with the limits above.
    size_t left = room - (has_more ? kOmittedRoom : 0);
    for (const Part& part : parts) left -= part.label.size() + 1;
    const size_t share = left / parts.size();
    auto give = [&](Part& part, size_t more) {
        more = std::min({more, left, part.text.size() - part.room});
        part.room += more;
        left -= more;
    };
    // Each part gets an equal share at first, and what short texts leave goes to the longer ones.
    // With 600 bytes for texts of 100, 100 and 1000, the shares of 200 leave 200 over, and the
    // long one ends with 400.
    for (Part& part : parts) give(part, share);
    for (;;) {
        const auto short_of = static_cast<size_t>(
            std::ranges::count_if(parts, [](const Part& part) { return part.room < part.text.size(); }));
        if (left == 0 || short_of == 0) break;
        // At least one byte, so that the loop also ends when fewer bytes are left than there are
        // parts in need.
        const size_t step = std::max<size_t>(1, left / short_of);
        for (Part& part : parts) give(part, step);
    }
    std::string text;
    for (const Part& part : parts) text += line(part.label, part.text, part.room);

    size_t shown = parts.size();
    // Goes on from the request before the recent one, back to the oldest not yet shown. Of five
    // with a known first, 4, 0 and 3 are shown already, and this visits 2 and 1. has_recent is
    // tested first because count - 2 wraps for a single request.
    for (size_t i = count - 2; has_recent && i-- > static_cast<size_t>(has_first);) {
        const bool is_last = i == static_cast<size_t>(has_first) && omitted_ == 0;
        const size_t used = text.size() + (is_last ? 0 : kOmittedRoom) + kRecent.size() + 1;
        if (used + kOmission.size() > room) break;
        text += line(kRecent, printable(requests_[i]), room - used);
        ++shown;
    }
    // Adds the requests that found no room here to those that were already gone before.
    const uint64_t omitted = saturating_sum(count - shown, omitted_);
    return omitted ? text + fmt::format("{}{}\n", kOmitted, omitted) : text;
}

std::string PersonsWords::text() const {
    // Remarks are built first, though they stand last, because the requests get all the bytes that
    // they leave.
    const std::string remarked = remarks(kMostRemarks);
    return requests(kMost - remarked.size()) + remarked;
}

}  // namespace zelk::agent
