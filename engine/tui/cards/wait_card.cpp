/*
 * Offers the ways out when a turn is stuck on trouble with the model. The kind of trouble and the
 * presence of a subagent fix the list of actions at construction; later updates replace only the
 * texts, so the numbers and the selection hold still while the message changes. Keys move the
 * selection or leave a chosen action in action_, which the owner collects with take_action();
 * nothing is carried out here. Drawing walks the same list, so the number in a row is the digit
 * that picks it.
 */
#include "engine/tui/cards/wait_card.h"

#include <fmt/format.h>

#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "engine/agent/retry/limit_question.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"
#include "engine/tui/view/status_rows.h"

namespace zelk::tui {
namespace {

using Need = agent::TurnFailureKind;

constexpr auto kLabels = enum_words<WaitAction>({{WaitAction::retry, "Retry"},
                                                 {WaitAction::sign_in, "Sign in"},
                                                 {WaitAction::use_gemini_key, "Use a Gemini API key"},
                                                 {WaitAction::change_model, "Change model"},
                                                 {WaitAction::open_screen, "Open its screen"},
                                                 {WaitAction::stop, "Stop this turn"}});

}  // namespace

WaitCard::WaitCard(const agent::TurnState& state, std::string subagent)
    : need_(state.need), subagent_(std::move(subagent)) {
    using enum WaitAction;
    if (need_ == Need::daily_limit) {  // asking again lifts it only where somebody has bought more
        if (state.on_plan) actions_.push_back(use_gemini_key);
        actions_.insert(actions_.end(), {change_model, retry, stop});
    } else {
        actions_.push_back(retry);
        if (need_ == Need::sign_in) actions_.push_back(sign_in);
        actions_.insert(actions_.end(), {change_model, stop});
    }
    // The stop action has to stay last, because escape and Ctrl-C pick the last entry whatever the
    // list holds. For a subagent out of quota the order becomes retry, change_model, open_screen,
    // stop.
    if (!subagent_.empty()) actions_.insert(actions_.end() - 1, open_screen);
    update(state);
}

std::string WaitCard::label(WaitAction action) const {
    using agent::LimitChoice;
    constexpr int kMostName = 80;  // else it is just "the subagent"
    // Width counts terminal columns, not bytes. With a longer name, open_screen falls through to
    // the table's "Open its screen".
    const bool short_name = display_width(subagent_) <= kMostName;
    if (action == WaitAction::open_screen && short_name)
        return fmt::format("Open {}'s screen", printable(subagent_));
    if (action == WaitAction::stop && !subagent_.empty())
        return "Stop " + (short_name ? printable(subagent_) : std::string("the subagent"));
    // Both limits borrow the shared wording for switching and cancelling, but only quota borrows
    // it for retry; under a daily limit that stays plain "Retry". A subagent's stop has already
    // returned above.
    const bool limited = need_ == Need::quota || need_ == Need::daily_limit;
    if (need_ == Need::quota && action == WaitAction::retry)
        return std::string(limit_choice_label(LimitChoice::retry));
    if (limited && action == WaitAction::change_model)
        return std::string(limit_choice_label(LimitChoice::switch_model));
    if (limited && action == WaitAction::stop) return std::string(limit_choice_label(LimitChoice::cancel));
    return std::string(kLabels[action]);
}

void WaitCard::update(const agent::TurnState& state) {
    const std::string text = printable(state.message);
    // The separator takes four bytes in UTF-8, as the dot alone is two, hence the + 4 below.
    // Without a separator, substr(0, npos) keeps the whole message as the trouble.
    const size_t dot = text.find(" · ");
    trouble_ = (subagent_.empty() ? "" : printable(subagent_) + ": ") + text.substr(0, dot);
    detail_ = dot == text.npos ? std::string() : text.substr(dot + 4);
    if (detail_ == "press Esc") detail_.clear();  // the keys stand below
}

bool WaitCard::key(const Key& key) {
    using Kind = Key::Kind;
    auto choose = [&](size_t index) {
        selected_ = index;
        action_ = actions_[index];
        return true;
    };
    if (key.kind == Kind::up || key.kind == Kind::down) {
        // Adding size - 1 steps back without taking an unsigned value below zero: with 4 actions,
        // up from 0 gives (0 + 3) % 4 = 3.
        selected_ = (selected_ + (key.kind == Kind::up ? actions_.size() - 1 : 1)) % actions_.size();
        return true;
    }
    if (key.kind == Kind::escape || key.is(Kind::control, 'c')) return choose(actions_.size() - 1);
    if (key.kind == Kind::enter && !key.shift && !key.alt) return choose(selected_);
    const bool digit = key.kind == Kind::text && key.text.size() == 1 && key.text[0] > '0';
    // Anything but a digit gets the list's size, which fails the bound below. With 3 actions "3"
    // gives index 2 and is taken; "4" gives 3, so the key is reported as not meant for the card.
    const size_t number = digit ? static_cast<size_t>(key.text[0] - '1') : actions_.size();
    return number < actions_.size() && choose(number);
}

std::vector<Line> WaitCard::view(int columns, int max_rows, const Theme& theme, Attention attention) const {
    constexpr std::string_view kHints[] = {
        "↑↓ choose   enter run   esc cancel this turn   or type a new message",
        "↑↓ choose   enter run   esc cancel this turn", "enter run   esc cancel"};
    Style strong = theme.warning;
    strong.bold = true;
    std::vector<Line> rows{rule_row(columns, theme), {{"  ⚠ " + trouble_, strong, {}}}};
    if (!detail_.empty()) rows.push_back({{"    " + detail_, theme.dim, {}}});
    // The 2 stands for the closing rule and the hint row. The blank row comes only if one more
    // still fits: with no detail and 3 actions, from 8 rows up.
    if (max_rows > static_cast<int>(rows.size() + actions_.size()) + 2) rows.emplace_back();
    for (size_t i = 0; i < actions_.size(); ++i) {
        const bool selected = i == selected_ && !is_beside(attention);
        rows.push_back({{fmt::format("  {}{} {}", selected ? "▸ " : "  ", i + 1, label(actions_[i])),
                         selected ? theme.tag : theme.dim,
                         {}}});
    }
    rows.push_back(rule_row(columns, theme));
    rows.push_back(attention == Attention::listens ? hint_row(kHints, columns, theme)
                                                   : attention_hint(attention, columns, theme));
    for (Line& row : rows) row = fit_line(std::move(row), columns);
    return rows;
}

}  // namespace zelk::tui
