#include "engine/tui/app/cards.h"

#include <algorithm>

namespace zelk::tui {
namespace {

constexpr int64_t kTypingPauseMs = 700;
constexpr int64_t kSeenMs = 300;  // nobody answers faster what they have only just seen

bool passed(const std::optional<int64_t>& since, int64_t ms) {
    return !since || monotonic_ms() >= *since + ms;
}

}  // namespace

void Cards::close() {
    card_.emplace<0>();
    drawn_ = shown_ = false;
}

bool Cards::held_back() const { return set_aside_ || !passed(typed_at_, kTypingPauseMs); }

void Cards::begin() {
    drawn_ = shown_ = chosen_ = full_screen_ = set_aside_ = false;
    up_since_.reset();
}

bool Cards::update() {
    const uint64_t question = tab_.question();
    if (question != std::exchange(question_, question) && question != 0) {
        begin();
        auto asked = tab_.asked(question);
        if (!asked)
            close();
        else if (auto* request = std::get_if<policy::ApprovalRequest>(&*asked))
            card_.emplace<ApprovalCard>(std::move(*request));
        else
            card_.emplace<QuestionCard>(std::get<std::vector<tools::UserQuestion>>(std::move(*asked)));
        return open();
    }
    if (question != 0) return false;

    const TurnStatus& status = tab_.status();
    const bool waits = tab_.running() && !status.stopping && status.trouble &&
                       status.trouble->state == agent::TurnState::State::need_user;
    auto* card = std::get_if<WaitCard>(&card_);
    if (!waits) {
        close();
    } else if (card) {
        card->update(*status.trouble);
    } else {
        begin();
        card_.emplace<WaitCard>(*status.trouble);
        return true;
    }
    return false;
}

AgentState Cards::state() const {
    if (auto* approval = std::get_if<ApprovalCard>(&card_))
        return {AgentState::Kind::permission, {}, approval->summary()};
    if (auto* questions = std::get_if<QuestionCard>(&card_))
        return {AgentState::Kind::question, {}, questions->summary()};
    return {};
}

bool Cards::settled() const { return shown_ && up_since_ && passed(up_since_, kSeenMs) && !held_back(); }

Attention Cards::attention() const {
    if (!composer_.empty() && !chosen_) return Attention::writing;
    return settled() ? Attention::listens : Attention::settling;
}

Deadline Cards::due() const {
    if (!open() || settled() || !up_since_) return {};
    const int64_t at = std::max(*up_since_ + kSeenMs, typed_at_ ? *typed_at_ + kTypingPauseMs : 0);
    return Deadline::in_ms(std::max<int64_t>(at - monotonic_ms(), 0));
}

void Cards::shown() {
    shown_ = drawn_;
    if (shown_ && !up_since_) up_since_ = monotonic_ms();
}

std::optional<Key> Cards::key_went_elsewhere(const Key& key) {
    typed_at_ = monotonic_ms();
    chosen_ = false;
    const auto digit = std::exchange(early_digit_, std::nullopt);
    return key.kind == Key::Kind::text && *typed_at_ < early_at_ + kTypingPauseMs ? digit : std::nullopt;
}

bool Cards::key(const Key& key) {
    const Attention attention = this->attention();
    if (attention == Attention::writing) {
        const bool chooses = key.kind == Key::Kind::up || key.kind == Key::Kind::down;
        return chooses && settled() && (chosen_ = true);
    }
    if (attention == Attention::settling) {
        const bool digit =
            key.kind == Key::Kind::text && key.text.size() == 1 && key.text[0] > '0' && key.text[0] <= '9';
        if (digit && drawn_ && !held_back() && (!early_digit_ || *early_digit_ == key)) {
            early_digit_ = key;
            early_at_ = monotonic_ms();
            return true;
        }
        // The key that answered the last card, still held down, means nothing more.
        const bool answers = key.kind == Key::Kind::text || key.kind == Key::Kind::enter;
        if (!answers || key != answered_with_ || passed(answered_at_, kTypingPauseMs)) return false;
        answered_at_ = monotonic_ms();
        return true;
    }
    bool taken = false, full = false;
    const bool was_open = open();
    if (auto* approval = std::get_if<ApprovalCard>(&card_)) {
        taken = approval->key(key);
        full = approval->take_refusal();
        if (auto answer = approval->take_answer()) {
            if (!answer->note.empty())
                tab_.transcript().apply(
                    agent::SessionText{agent::SessionText::Kind::user_feedback, answer->note, {}, {}});
            tab_.answer(question_, std::move(*answer));
            close();
        }
    } else if (auto* questions = std::get_if<QuestionCard>(&card_)) {
        taken = questions->key(key);
        full = questions->take_refusal();
        if (questions->cancelled()) {
            tab_.cancel();
            close();
        } else if (auto answers = questions->take_answers()) {
            tab_.answer(question_, std::move(*answers));
            close();
        }
    } else if (auto* trouble = std::get_if<WaitCard>(&card_)) {
        taken = trouble->key(key);
        if (auto action = trouble->take_action()) {
            if (*action == WaitAction::retry) tab_.retry();
            if (*action == WaitAction::stop) tab_.cancel();
            model_wish_ |= *action == WaitAction::change_model;
        }
    }
    if (taken) early_digit_.reset();
    if (full) notice_ = "That edit exceeds the input limit and was not applied.";
    if (was_open && !open()) {
        answered_with_ = key;
        answered_at_ = monotonic_ms();
    }
    return taken;
}

Cards::View Cards::view(Size terminal, int rows, const Theme& theme) {
    View view;
    drawn_ = open();
    if (auto* approval = std::get_if<ApprovalCard>(&card_)) {
        ApprovalCard::View below = approval->view(terminal, rows, theme, attention());
        // Nothing covers the composer while somebody writes there.
        view.full_screen = !below.whole && attention() != Attention::writing && !held_back();
        if (std::exchange(full_screen_, view.full_screen) != view.full_screen) {
            shown_ = false;
            up_since_.reset();
            if (!view.full_screen) below = approval->view(terminal, rows, theme, attention());
        }
        view.rows = view.full_screen ? approval->screen(terminal, theme, attention()) : std::move(below.rows);
    } else if (auto* questions = std::get_if<QuestionCard>(&card_)) {
        view.rows = questions->view(terminal, rows, theme, attention());
    } else if (auto* trouble = std::get_if<WaitCard>(&card_)) {
        view.rows = trouble->view(terminal.columns, rows, theme, attention());
    }
    return view;
}

}  // namespace zelk::tui
