/*
 * Keeps a card for each tool call of a turn and reports its changes to the host as ToolActivity. A
 * card is made by announce, learns its subject from streamed arguments, is tied to the tool that
 * runs by start, and ends through close or one of its kin. Cards are never removed from cards_, so
 * the positions held in places_ stay right. The closed flag is set before the last report, which
 * lets the ways of closing overlap without a second one.
 */
#include "engine/agent/calls/cards.h"

#include <fmt/format.h>

#include <algorithm>
#include <span>

#include "base/json/partial.h"
#include "base/json/writer.h"
#include "base/text/display.h"
#include "base/text/redaction/secrets.h"
#include "engine/agent/calls/target.h"
#include "engine/agent/host.h"
#include "engine/conversation/tool_facts.h"
#include "engine/tools/toolbox/request.h"
#include "engine/tools/wording/titles.h"

namespace zelk::agent {
namespace {

using Stage = ToolActivity::Stage;

// The provider runs these itself: their results may still come with the next answer.
bool is_provider_search(std::string_view tool) { return shown_tool_name(tool) != tool; }

}  // namespace

// The pointer is good only until the next announce, which may move the cards to new memory.
CallCards::Card* CallCards::find(std::string_view key) {
    const auto place = places_.find(key);
    return place == places_.end() ? nullptr : &cards_[place->second];
}

// A card keeps the id under which it was announced; the call may have got another since.
CallCards::Card* CallCards::find(const ToolCall& call) {
    // An empty provisional_id finds nothing, since announce makes no card for an empty id.
    Card* card = find(call.id);
    return card ? card : find(call.provisional_id);
}

void CallCards::report(const ToolCall& call, Stage stage, std::string text,
                       std::shared_ptr<const ToolResult> result) {
    const Card* card = find(call);
    // The tool that really runs comes first, then the step's, then the session's. All three may
    // fail, and the title is then made with a null tool.
    tools::ToolRef tool = card && card->runs ? card->runs : tools::find_tool(tools_, call.name);
    if (!tool) tool = tools::find_tool(session_.setup.tools, call.name);
    // Only a completed call is worded as done. One that failed or was denied keeps the wording for
    // now.
    const auto when = stage == Stage::completed ? tools::When::done : tools::When::now;
    const Placement placement = card ? card->placement : Placement::local;
    std::string title = tools::call_title(tool.get(), call, session_.setup.workspace_root, when,
                                          card ? card->target : std::string());
    host_.report(ToolActivity{.stage = stage,
                              .call = call,
                              .title = tools::placed_title(std::move(title), placement),
                              .text = std::move(text),
                              .result = std::move(result),
                              .placement = placement});
}

// May be called again for the same call: start and close do so to make sure there is a card. A
// call without an id gets none.
void CallCards::announce(const ToolCall& call) {
    if (call.id.empty() || find(call)) return;
    // The position is taken before the card is added: with two cards there, the new one gets 2.
    places_.emplace(call.id, cards_.size());
    cards_.push_back({.key = call.id, .tool = call.name});
    report(call, Stage::announced, {}, nullptr);
}

void CallCards::add_arguments(std::string_view call_id, std::string_view piece) {
    constexpr size_t kMostRead = 8192;
    Card* card = find(call_id);
    if (!card || card->described || card->closed) return;
    card->arguments += piece;
    // Each attempt reads the collected text from its beginning. A piece without a quote can
    // neither open nor close a string, so it is just stored.
    if (!piece.contains('"')) return;
    const tools::ToolRef tool = tools::find_tool(tools_, card->tool);
    const std::string_view only[] = {tool ? tool->subject : std::string_view()};
    constexpr std::string_view kInToolbox[] = {"run", "open", "search"};
    std::string_view about;
    std::optional<std::string_view> subject;
    using Keys = std::span<const std::string_view>;
    // For the toolbox the keys are tried in the order run, open, search, and `about` keeps the one
    // that was found. Another tool has its single subject, which is empty if the tool is unknown.
    for (std::string_view key : card->tool == tools::kToolbox ? Keys(kInToolbox) : Keys(only)) {
        if (!key.empty()) subject = json::partial_string(card->arguments, key);
        about = key;
        if (subject) break;
    }
    if (!subject && card->arguments.size() < kMostRead) return;
    // Set even when nothing was found: after 8192 bytes the search is given up for good, and later
    // pieces return at the top.
    card->described = true;
    if (subject) {
        // The real arguments are still incomplete, so the title is made from a small object with
        // the subject alone, such as {"command":"ls"}. A command is redacted first, as it may hold
        // secrets.
        ToolCall call{.id = card->key, .name = card->tool, .arguments_json = {}};
        json::Writer(call.arguments_json)
            .begin_object()
            .member(about, about == "command" ? redact_secrets(*subject) : std::string(*subject))
            .end_object();
        report(call, Stage::announced, {}, nullptr);
    }
    card->arguments = {};
}

void CallCards::start(const ToolCall& call, tools::ToolRef tool, Placement placement) {
    // A call that never showed in the stream gets its card here.
    announce(call);
    if (Card* card = find(call)) {  // the toolbox turned out to run another one
        card->tool = call.name;
        card->runs = std::move(tool);
        card->placement = placement;
        card->target = call_target(session_, call);  // it may be gone once the call has ended
    }
    report(call, Stage::started, {}, nullptr);
}

void CallCards::close(const ToolCall& call, Stage stage, std::string text,
                      std::shared_ptr<const ToolResult> result) {
    // A call that ended without a start still gets a card, so that people see how it ended.
    announce(call);
    Card* card = find(call);
    if (!card || std::exchange(card->closed, true)) return;
    report(call, stage, std::move(text), std::move(result));
}

// Only key and tool are left to report with, so these calls carry no arguments. The title can
// still use the target that start stored.
void CallCards::close_open(Stage stage, std::string_view text) {
    for (Card& card : cards_)
        if (!std::exchange(card.closed, true))
            report({.id = card.key, .name = card.tool}, stage, std::string(text), nullptr);
}

void CallCards::close_unrun(Card& card, std::string_view why) {
    if (std::exchange(card.closed, true)) return;
    // Gives, for example, "Connection interrupted before write_file ran".
    report({.id = card.key, .name = card.tool}, Stage::failed,
           fmt::format("{} before {} ran", why, cut_printable(card.tool, 4096)), nullptr);
}

void CallCards::close_interrupted() {
    for (Card& card : cards_) close_unrun(card, "Connection interrupted");
}

// Compares both ids, as the call may have got its final one after its card was made. Provider
// searches stay open here, but close_interrupted closes them too.
void CallCards::close_missing(std::span<const ToolCall> in_answer) {
    for (Card& card : cards_) {
        auto is_here = [&](const ToolCall& call) {
            return call.id == card.key || call.provisional_id == card.key;
        };
        if (!is_provider_search(card.tool) && std::ranges::none_of(in_answer, is_here))
            close_unrun(card, "Cut off at the output limit");
    }
}

}  // namespace zelk::agent
