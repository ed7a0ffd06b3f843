#include "engine/tui/app/cards.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <variant>

#include "base/sync/deadline.h"
#include "engine/tui/app/loop.h"
#include "engine/tui/cards/approval_card.h"
#include "engine/tui/cards/question_card.h"
#include "engine/tui/cards/wait_card.h"

namespace zelk::tui {
namespace {

constexpr int64_t kTypingPauseMs = 700;
constexpr int64_t kSeenMs = 300;  // nobody answers faster what they have only just seen

using Content = std::variant<ApprovalCard, QuestionCard, WaitCard>;

class Card : public Layer {
public:
    // `question`: its number; 0 for trouble with the model.
    Card(const Cards::Around& around, uint64_t question, Content content)
        : around_(around), question_(question), content_(std::move(content)) {
        note_state();
    }
    const std::shared_ptr<AgentState>& state() const { return state_; }

    bool key(const Key& key) override;
    View view(const Room& room, const Theme& theme) override;
    void reached_terminal() override {
        shown_ = true;
        if (up_since_) return;
        up_since_ = monotonic_ms();
        clock_.at(listens_at());
    }
    void left_terminal() override { shown_ = false; }

private:
    bool is_waited_for() const {
        if (!question_) return around_.tab.needs_person();
        return std::ranges::any_of(around_.tab.questions(),
                                   [&](const auto& waiting) { return waiting.number == question_; });
    }
    // Somebody typed a moment ago: what they typed into stays on top until they pause.
    bool held_back() const { return monotonic_ms() < around_.layers.typed_ms() + kTypingPauseMs; }
    bool settled() const {
        return shown_ && up_since_ && monotonic_ms() >= *up_since_ + kSeenMs && !held_back();
    }
    Deadline listens_at() const {
        const int64_t at =
            std::max(up_since_.value_or(0) + kSeenMs, around_.layers.typed_ms() + kTypingPauseMs);
        return at > monotonic_ms() ? Deadline::in_ms(at - monotonic_ms()) : Deadline();
    }
    bool text_beside() const { return !around_.prompt.composer().empty() && !around_.layers.menu_open(); }
    Attention attention() const {
        // Chosen with the arrows, in spite of the text.
        if (text_beside() && chosen_ms_ <= around_.layers.typed_ms()) return Attention::writing;
        return settled() ? Attention::listens : Attention::settling;
    }
    bool keep_digit(const Key& key);
    void pass_digit_on(const Key& key);
    void note_state();

    bool take(ApprovalCard& card, const Key& key);
    bool take(QuestionCard& card, const Key& key);
    bool take(WaitCard& card, const Key& key);
    void refuse_edit() {
        around_.tab.transcript().add_notice("That edit exceeds the input limit and was not applied.");
    }

    const Cards::Around& around_;
    const uint64_t question_;
    Content content_;
    std::shared_ptr<AgentState> state_ = std::make_shared<AgentState>();
    Waker clock_{around_.loop, [] {}};  // it looks another way once it listens
    bool shown_ = false, full_screen_ = false;
    std::optional<int64_t> up_since_;
    int64_t chosen_ms_ = 0, early_ms_ = 0;
    std::optional<Key> early_digit_;  // for a card that had only just come up, or for the composer
};

void Card::note_state() {
    if (auto* approval = std::get_if<ApprovalCard>(&content_))
        *state_ = {AgentState::Kind::permission, {}, approval->summary()};
    if (auto* questions = std::get_if<QuestionCard>(&content_))
        *state_ = {AgentState::Kind::question, {}, questions->summary()};
}

bool Card::keep_digit(const Key& key) {
    const bool digit =
        key.kind == Key::Kind::text && key.text.size() == 1 && key.text[0] > '0' && key.text[0] <= '9';
    if (!digit || !shown_ || held_back() || (early_digit_ && *early_digit_ != key)) return false;
    early_digit_ = key;
    early_ms_ = monotonic_ms();
    return true;
}

// It was a text's first character.
void Card::pass_digit_on(const Key& key) {
    const auto digit = std::exchange(early_digit_, std::nullopt);
    if (digit && key.kind == Key::Kind::text && monotonic_ms() < early_ms_ + kTypingPauseMs)
        around_.prompt.key(*digit);
}

bool Card::key(const Key& key) {
    const Attention attention = this->attention();
    bool taken = false;
    if (attention == Attention::writing) {
        taken = (key.kind == Key::Kind::up || key.kind == Key::Kind::down) && settled();
        if (taken) chosen_ms_ = monotonic_ms();
    } else if (attention == Attention::settling) {
        taken = keep_digit(key);
    } else {
        taken = std::visit([&](auto& card) { return take(card, key); }, content_);
        if (taken) early_digit_.reset();
        note_state();
    }
    if (!taken) pass_digit_on(key);
    return taken;
}

bool Card::take(ApprovalCard& card, const Key& key) {
    const bool taken = card.key(key);
    if (card.take_refusal()) refuse_edit();
    if (auto answer = card.take_answer()) {
        const std::string note = answer->note;
        closed = true;
        if (around_.tab.answer(question_, std::move(*answer)) && !note.empty())
            around_.tab.transcript().apply(
                agent::SessionText{agent::SessionText::Kind::user_feedback, note, {}, {}});
    }
    return taken;
}

bool Card::take(QuestionCard& card, const Key& key) {
    const bool taken = card.key(key);
    if (card.take_refusal()) refuse_edit();
    if (card.cancelled()) {
        around_.tab.cancel();
        closed = true;
    } else if (auto answers = card.take_answers()) {
        around_.tab.answer(question_, std::move(*answers));
        closed = true;
    }
    return taken;
}

bool Card::take(WaitCard& card, const Key& key) {
    const bool taken = card.key(key);
    if (auto action = card.take_action()) {
        if (*action == WaitAction::retry) around_.tab.retry();
        if (*action == WaitAction::stop) around_.tab.cancel();
        if (*action == WaitAction::change_model) around_.change_model();
    }
    return taken;
}

Layer::View Card::view(const Room& room, const Theme& theme) {
    closed |= !is_waited_for();
    // It takes the place of a menu only after a pause, and never of a list that helps with what is written.
    const bool menu = around_.layers.menu_open();
    clock_.at(listens_at());
    if (closed || around_.prompt.listing() || (menu && held_back())) return {};

    View view{.place = text_beside() ? View::Place::below : View::Place::instead};
    int rows = room.rows;
    if (text_beside()) {
        const int most = room.terminal.rows < 16 ? 1 : 3;
        rows -= 1 + static_cast<int>(around_.prompt.composer().view(room.columns, most, theme).rows.size());
    }
    if (auto* approval = std::get_if<ApprovalCard>(&content_)) {
        ApprovalCard::View below = approval->view(room.terminal, rows, theme, attention());
        // Nothing covers the composer while somebody writes there.
        const bool full_screen = !below.whole && attention() != Attention::writing && !held_back();
        if (std::exchange(full_screen_, full_screen) != full_screen) {
            shown_ = false;
            up_since_.reset();
            if (!full_screen) below = approval->view(room.terminal, rows, theme, attention());
        }
        if (full_screen) view.place = View::Place::screen;
        view.rows = full_screen ? approval->screen(room.terminal, theme, attention()) : std::move(below.rows);
    } else if (auto* questions = std::get_if<QuestionCard>(&content_)) {
        view.rows = questions->view(room.terminal, rows, theme, attention());
    } else if (auto* trouble = std::get_if<WaitCard>(&content_)) {
        if (const auto& state = around_.tab.status().trouble) trouble->update(*state);
        view.rows = trouble->view(room.columns, rows, theme, attention());
    }
    return view;
}

}  // namespace

void Cards::update() {
    std::erase_if(states_, [](const State& state) { return state.expired(); });
    auto open = [&](uint64_t question, Content content) -> State {
        auto card = std::make_unique<Card>(around_, question, std::move(content));
        State state = card->state();
        states_.push_back(state);
        around_.layers.open(std::move(card), Layers::Over::all_but_cards);
        return state;
    };
    for (const agent::Questions::Waiting& question : around_.tab.take_new_questions()) {
        if (auto* request = std::get_if<policy::ApprovalRequest>(question.asked.get()))
            open(question.number, ApprovalCard(*request));
        else if (auto* questions = std::get_if<std::vector<tools::UserQuestion>>(question.asked.get()))
            open(question.number, QuestionCard(*questions));
    }
    if (around_.tab.needs_person() && trouble_.expired())
        trouble_ = open(0, WaitCard(*around_.tab.status().trouble));
}

bool Cards::open() const {
    return !std::ranges::all_of(states_, [](const State& state) { return state.expired(); });
}

AgentState Cards::state() const {
    for (const State& state : states_)
        if (auto known = state.lock()) return *known;
    return {};
}

}  // namespace zelk::tui
