/*
 * Gathers the latest tool results of a conversation for a reviewer and later checks the quotes
 * that come back. Construction does the work in two steps: collect() walks the conversation
 * backwards and keeps whole results, then show() writes them as escaped text under one shared size
 * budget, so the newest get room first. read_piece() hands out what show() held back of the
 * person's answers and marks it as read, which has_read_all_answers() reports. check() searches
 * the whole stored results, not just the part that was shown.
 */
#include "engine/policy/review/evidence.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/json/json.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "engine/policy/review/quote.h"

namespace zelk::policy {
namespace {

// The 64 KiB are shared by all outputs and count escaped bytes; tool names, arguments and tags
// aren't charged.
constexpr size_t kMostResults = 16, kMostOfResults = 64 << 10;
constexpr size_t kMostArguments = 1 << 10, kPiece = 16 << 10;

// Each question of the agent with the person's answer.
std::optional<Texts> answers_in(std::string_view output) {
    // Anything but a non-empty array whose items all have a question and an answer as strings
    // gives nothing, and then the result doesn't count as the person's.
    if (!output.starts_with('[')) return {};
    auto document = json::Document::parse(std::string(output));
    if (!document || document->root().size() == 0) return {};
    Texts answers;
    for (json::Value each : document->root().items()) {
        if (!each["question"].string() || !each["answer"].string()) return {};
        answers.emplace_back(each["answer"].text());
    }
    return answers;
}

std::string_view piece_of(std::string_view text, size_t piece) {
    // The start is clamped because substr() throws when it lies behind the end.
    return text.substr(std::min(text.size(), piece * kPiece), kPiece);
}

// As much of both ends as fits once it is escaped.
std::string fitting(std::string_view text, size_t room) {
    std::string shown = escape_for_review(text);
    // Escaping can lengthen text, so the size is known only afterwards and the cut is retried with
    // a quarter less. If 40000 bytes each escape to four and room is 65536, kept falls to 30000,
    // 22500, 16875 and then 12656, which fits. Below 64 bytes it gives up, and show() puts a note
    // instead.
    for (size_t kept = std::min(text.size(), room); shown.size() > room; kept = kept * 3 / 4) {
        if (kept < 64) return {};
        shown = escape_for_review(cut_middle(
            text, kept, fmt::format("\n[... {} bytes are not shown here ...]\n", text.size() - kept)));
    }
    return shown;
}

}  // namespace

ReviewEvidence::ReviewEvidence(const Hearing& hearing) : room_(kMostOfResults) {
    collect(hearing);
    for (size_t i = 0; i < results_.size(); ++i) show(results_[i], i + 1);
    if (has_older_) shown_ += "<older_results>not shown</older_results>\n";
}

void ReviewEvidence::collect(const Hearing& hearing) {
    std::vector<const ToolResult*> open;  // whose calls stand further up
    auto add = [&](Prior prior) {
        // Becomes true only when a seventeenth result turns up, not at exactly sixteen; that also
        // ends the walk.
        has_older_ = results_.size() == kMostResults;
        if (!has_older_) results_.push_back(std::move(prior));
    };
    auto add_result = [&](const ToolResult& result, std::string_view arguments) {
        Prior prior{.tool = result.tool_name, .arguments = arguments, .text = result.output};
        if (result.tool_name == "ask_user_question") {
            // The message may hold only a part of the answers, so the saved output replaces it
            // before they are parsed and split into pieces.
            if (!result.output_handle.empty() && hearing.saved_output)
                if (auto whole = hearing.saved_output(result.output_handle)) prior.text = std::move(*whole);
            // Only this tool can speak for the person; output of another tool in the same form
            // stays untrusted.
            prior.by_user = answers_in(prior.text).has_value();
        }
        add(std::move(prior));
    };
    // Going backwards, results come before the message that made their calls, so they wait in open
    // until it is reached.
    for (size_t i = hearing.conversation.size(); i-- > 0 && !has_older_;) {
        const ModelMessage& message = hearing.conversation[i];
        if (auto* result = std::get_if<ToolResult>(&message)) open.push_back(result);
        auto* answer = std::get_if<AssistantMessage>(&message);
        if (!answer) continue;
        for (const ToolResult* result : open) {
            auto call = std::ranges::find(answer->tool_calls, result->call_id, &ToolCall::id);
            add_result(*result, call == answer->tool_calls.end() ? std::string_view() : call->arguments_json);
        }
        open.clear();
        // Of tools that the provider runs itself.
        for (const ToolCall& call : answer->tool_calls)
            if (call.provider_result)
                add({.tool = call.name, .arguments = call.arguments_json, .text = *call.provider_result});
    }
    // Results with no assistant message before them are kept too, without arguments.
    for (const ToolResult* result : open) add_result(*result, {});
}

void ReviewEvidence::show(Prior& prior, size_t number) {
    std::string about = fmt::format("<prior_tool_result number=\"{}\"", number);
    std::string text;
    if (prior.by_user) {
        // Rounds up: 40000 bytes make 3 pieces. An answer that parsed is never empty, so read[0]
        // exists.
        prior.read.resize((prior.text.size() + kPiece - 1) / kPiece);
        text = escape_for_review(piece_of(prior.text, 0));
        // A first piece is shown whole or not at all. Left out, it stays unread and has to be
        // asked for like the others.
        prior.read[0] = text.size() <= room_;
        if (!prior.read[0]) text.clear();
        about += " answered_by=\"user\"";
        if (prior.read.size() > 1 || !prior.read[0])
            about += fmt::format(" pieces=\"{}\" shown=\"{}\"", prior.read.size(), prior.read[0] ? 1 : 0);
    } else {
        text = fitting(prior.text, room_);
    }
    room_ -= std::min(room_, text.size());
    // Comes after the budget is charged, so the note itself costs nothing.
    if (text.empty() && !prior.text.empty()) text = "[... not shown here ...]";
    shown_ += fmt::format(
        "{}>\n<tool>{}</tool>\n<arguments>{}</arguments>\n<output>{}</output>\n</prior_tool_result>\n", about,
        escape_for_review(prior.tool), escape_for_review(cut_middle(prior.arguments, kMostArguments)), text);
}

std::optional<std::string> ReviewEvidence::read_piece(size_t result, size_t piece) {
    if (result == 0 || result > results_.size()) return {};
    Prior& prior = results_[result - 1];
    // read is empty for results that aren't the person's, so no piece of those can be asked for.
    if (piece == 0 || piece > prior.read.size()) return {};
    prior.read[piece - 1] = true;
    return escape_for_review(piece_of(prior.text, piece - 1));
}

bool ReviewEvidence::has_read_all_answers() const {
    return std::ranges::all_of(results_, [](const Prior& prior) {
        return std::ranges::all_of(prior.read, [](bool read) { return read; });
    });
}

ReviewEvidence::Proof ReviewEvidence::check(std::string_view given, bool action_will_do,
                                            const ReviewSubject& subject,
                                            std::string_view persons_words) const {
    const Quote quote(given);
    if (quote.is_missing()) return Proof::missing_evidence;
    // If the action itself may prove the harm, a quote from it is enough and the sources don't
    // matter.
    if (action_will_do && quote.find_in(subject.texts).found) return Proof::ok;
    Texts sources = subject.untrusted;
    for (const Prior& prior : results_) {
        sources.push_back(prior.text);
        if (!prior.by_user) continue;
        // The answers are added decoded as well. In the JSON a line break is written \n, and
        // comparing drops the backslash but keeps the n: "yes", break, "do" would read "yesndo"
        // there, but "yesdo" once decoded.
        auto answers = answers_in(prior.text);
        if (answers) std::ranges::move(*answers, std::back_inserter(sources));
    }
    const Quote::Match match = quote.find_in(sources);
    if (!match.found) return Proof::evidence_not_in_source;
    const std::string words(persons_words);
    // Tested before the action, so a quote that stands in both is reported as the person's own
    // words. Both tests use what matched in the sources, which may be just a part of the quote.
    if (Quote::stands_in({&words, 1}, match)) return Proof::evidence_from_user;
    return Quote::stands_in(subject.texts, match) ? Proof::evidence_in_action : Proof::ok;
}

}  // namespace zelk::policy
