/*
 * Turns what waits in the agents' tabs into cards over the composer, and decides from two times
 * whether a key belongs to a card or to the text. `Cards::update` opens layers for new questions
 * and for trouble; a layer's `key` passes the answer back to the tab, and its `view` closes it
 * once the tab no longer waits. The two times are when the card reached the terminal and when
 * somebody last typed; `attention()` weighs them for drawing and for keys alike. A card owns its
 * `AgentState`, and `Cards` only watches it.
 */
#include "engine/tui/app/cards.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <variant>

#include "base/sync/deadline.h"
#include "engine/tui/accounts/accounts.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/loop.h"
#include "engine/tui/app/open_agent.h"
#include "engine/tui/cards/approval_card.h"
#include "engine/tui/cards/question_card.h"
#include "engine/tui/cards/wait_card.h"
#include "engine/tui/commands/model_commands.h"
#include "engine/tui/view/layer.h"

namespace zelk::tui {
namespace {

constexpr int64_t kTypingPauseMs = 700;
constexpr int64_t kSeenMs = 300;  // nobody answers faster what they have only just seen

using Content = std::variant<ApprovalCard, QuestionCard, WaitCard>;

// Holds one request for its whole life. It keeps the agent's id and looks the tab up again for
// each use, so the tab may go while the card is still open.
class Card : public Layer {
public:
    // `question`: its number; 0 for trouble with the model.
    Card(Face& face, AgentId agent, uint64_t question, Content content)
        : face_(face), agent_(agent), question_(question), content_(std::move(content)) {
        note_state();
    }
    const std::shared_ptr<AgentState>& state() const { return state_; }

    bool key(const Key& key) override;
    KeyTarget target() override;
    View view(const Room& room, const Theme& theme) override;
    void reached_terminal() override {
        shown_ = true;
        // Only the first arrival starts the time, or later drawings would keep putting off the
        // moment at which the card listens. `view` clears it when the card changes to or from the
        // full screen.
        if (up_since_) return;
        up_since_ = monotonic_ms();
        clock_.at(listens_at());
    }
    void left_terminal() override { shown_ = false; }

private:
    AgentTab& tab() const { return *face_.agents.find(agent_); }
    // A question is waited for while its number is still among the tab's. Trouble has no number
    // (0), so there the tab's own need for a person decides. Without a tab the answer is no in
    // both cases.
    bool is_waited_for() const {
        const AgentTab* tab = face_.agents.find(agent_);
        if (!tab || !question_) return tab && tab->needs_person();
        return std::ranges::any_of(tab->questions(),
                                   [&](const auto& waiting) { return waiting.number == question_; });
    }
    PromptArea& prompt() const { return face_.agents.shown().prompt(); }
    // Somebody typed a moment ago: what they typed into stays on top until they pause.
    bool held_back() const {
        return !turned_to() && monotonic_ms() < face_.layers.typed_ms() + kTypingPauseMs;
    }
    bool seen() const { return shown_ && up_since_ && monotonic_ms() >= *up_since_ + kSeenMs; }
    bool settled() const { return seen() && !held_back(); }
    Deadline listens_at() const {
        // Both waits must be over, so the later one counts. With the card up at 1000 and the last
        // typing at 900 that is max(1300, 1600) = 1600; asked at 1200, the deadline is 400 ms
        // away.
        const int64_t at =
            std::max(up_since_.value_or(0) + kSeenMs, face_.layers.typed_ms() + kTypingPauseMs);
        return at > monotonic_ms() ? Deadline::in_ms(at - monotonic_ms()) : Deadline();
    }
    bool text_beside() const { return !prompt().composer().empty() && !face_.layers.menu_open(); }
    // Turning to the card holds only until somebody types again: a later `typed_ms` undoes it
    // without any reset.
    bool turned_to() const { return turned_ms_ > face_.layers.typed_ms(); }
    bool can_turn_to(Attention attention, const Key& arrow) const {
        if (attention == Attention::settling) return !beside_;
        if (attention != Attention::writing) return attention == Attention::sent;
        if (settled()) return true;
        // While somebody writes it moves in the text, but brings no old prompt in its place.
        const Composer& composer = prompt().composer();
        // The arrow turns to the card only where it can't move in the text any more: up at
        // position 0, down behind the last character. In a text of size 3, down needs the cursor
        // at 3.
        const size_t end = arrow.kind == Key::Kind::up ? 0 : composer.shown().size();
        return seen() && !composer.recalling() && composer.cursor() == end;
    }
    // The order matters. Text in the composer comes first (`writing`), unless somebody turned to
    // the card since. If such text stood beside the card and no longer does, the state is `sent`,
    // and an arrow is needed before the card takes answers. Only a card that never had text beside
    // it, or was turned to, comes to `listens` by waiting. This isn't a plain query: it sets
    // `beside_`, and only if the card was on the screen with the text.
    Attention attention() {
        if (text_beside() && !turned_to()) {
            beside_ |= shown_;
            return Attention::writing;
        }
        if (beside_ && seen()) return Attention::sent;
        return !beside_ && settled() ? Attention::listens : Attention::settling;
    }
    void note_state();

    bool take(ApprovalCard& card, const Key& key);
    bool take(QuestionCard& card, const Key& key);
    bool take(WaitCard& card, const Key& key);
    void refuse_edit() {
        tab().transcript().add_notice("That edit exceeds the input limit and was not applied.");
    }

    // `show_agent` comes first because `prompt()` is that of the agent on show. Where at most one
    // model is listed for a main agent there is nothing to pick from, so the prompt gets the start
    // of the command instead.
    void change_model() {
        show_agent(face_, agent_);  // a subagent's models are chosen where it works
        if (tab().child()) tab().models().ask();
        if (tab().child() || tab().models().listed().size() > 1)
            open_model_menu(face_);
        else
            prompt().set_text("/model ");
    }

    Face& face_;
    const AgentId agent_;
    const uint64_t question_;
    Content content_;
    std::shared_ptr<AgentState> state_ = std::make_shared<AgentState>();
    Waker clock_{face_.loop, [] {}};  // it looks another way once it listens
    bool shown_ = false, full_screen_ = false;
    std::optional<int64_t> up_since_;
    // A text stood beside it: the composer has the keys until somebody turns to the card.
    bool beside_ = false;
    int64_t turned_ms_ = 0;
};

// Writes into the object that `Cards` watches instead of replacing it, or the weak pointer there
// would expire. For a `WaitCard` the state stays as it was made.
void Card::note_state() {
    if (auto* approval = std::get_if<ApprovalCard>(&content_))
        *state_ = {AgentState::Kind::permission, {}, approval->summary()};
    if (auto* questions = std::get_if<QuestionCard>(&content_))
        *state_ = {AgentState::Kind::question, {}, questions->summary()};
}

// Has to agree with `key` about who gets the next key: the card itself is named only when it
// listens, and a card still settling with no text beside it has a target of its own.
KeyTarget Card::target() {
    const Attention attention = this->attention();
    if (attention == Attention::settling && !beside_) return KeyTarget::new_card;
    if (attention != Attention::listens) return KeyTarget::composer;
    const auto* approval = std::get_if<ApprovalCard>(&content_);
    const auto* questions = std::get_if<QuestionCard>(&content_);
    const bool writes = (approval && approval->writes()) || (questions && questions->writes());
    return writes ? KeyTarget::list : KeyTarget::card;
}

bool Card::key(const Key& key) {
    const Attention attention = this->attention();
    const bool arrow = key.kind == Key::Kind::up || key.kind == Key::Kind::down;
    const bool cancels = key.kind == Key::Kind::escape || key.is(Key::Kind::control, 'c');
    // An early turn also puts `up_since_` into the future: an arrow at 5000 sets it to 5400, so
    // `seen()` holds from 5700, a whole typing pause after the arrow. `held_back()` can't do this,
    // as it is false once somebody has turned to the card.
    if (arrow && !turned_to() && can_turn_to(attention, key)) {
        // What is pressed as fast was meant before anybody had seen that the card has the keys.
        if (attention == Attention::settling || (attention == Attention::writing && held_back()))
            up_since_ = monotonic_ms() + kTypingPauseMs - kSeenMs;
        beside_ = false;
        // `turned_to` asks for strictly more than the typing time. If both fall on 5000, this
        // gives 5001, and the turn still counts.
        turned_ms_ = std::max(monotonic_ms(), face_.layers.typed_ms() + 1);
        return true;
    }
    if (attention == Attention::settling) {
        // In the composer it would bring back an old prompt, or send the one from which somebody has turned.
        const bool sends = key.kind == Key::Kind::enter || key.kind == Key::Kind::tab;
        // False leaves the key to the composer, so letters go on into the text while the card
        // settles.
        return !beside_ && (arrow || (sends && text_beside()));
    }
    // After the text was sent, escape and control-c still reach the card, so that it can be
    // cancelled without turning to it first.
    if (attention == Attention::writing || (attention == Attention::sent && !cancels)) return false;
    const bool taken = std::visit([&](auto& card) { return take(card, key); }, content_);
    note_state();
    return taken;
}

bool Card::take(ApprovalCard& card, const Key& key) {
    const bool taken = card.key(key);
    if (card.take_refusal()) refuse_edit();
    if (auto answer = card.take_answer()) {
        // Copied before the answer is moved away. The note goes into the transcript only if the
        // tab took the answer.
        const std::string note = answer->note;
        closed = true;
        if (tab().answer(question_, std::move(*answer)) && !note.empty())
            tab().transcript().apply(
                agent::SessionText{agent::SessionText::Kind::user_feedback, note, {}, {}});
    }
    return taken;
}

bool Card::take(QuestionCard& card, const Key& key) {
    const bool taken = card.key(key);
    if (card.take_refusal()) refuse_edit();
    // Asked before the answers: a cancelled card stops the agent's work and sends none.
    if (card.cancelled()) {
        tab().cancel();
        closed = true;
    } else if (auto answers = card.take_answers()) {
        tab().answer(question_, std::move(*answers));
        closed = true;
    }
    return taken;
}

// Doesn't close the card, whatever was chosen. `view` does that when the tab no longer needs a
// person, so the card stays up if an action, such as a sign-in, settles nothing.
bool Card::take(WaitCard& card, const Key& key) {
    const bool taken = card.key(key);
    if (auto action = card.take_action()) {
        if (*action == WaitAction::retry) tab().retry();
        if (*action == WaitAction::stop) tab().cancel();
        if (*action == WaitAction::change_model) change_model();
        if (*action == WaitAction::open_screen) show_agent(face_, agent_);
        if (*action == WaitAction::sign_in) Accounts(face_, agent_).sign_in_for_turn();
        if (*action == WaitAction::use_gemini_key) Accounts(face_, agent_).use_gemini_key_for_turn();
    }
    return taken;
}

Layer::View Card::view(const Room& room, const Theme& theme) {
    // Catches requests that ended without this card, and agents that are gone. It must stay ahead
    // of the rest, since `tab()` dereferences what it finds without a check.
    closed |= !is_waited_for();
    if (closed) return {};
    // What a subagent asks its parent the person sees where it works; both would answer otherwise.
    const bool shows = question_ && tab().asks_parent() ? agent_ == face_.agents.shown_id()
                                                        : face_.agents.below(agent_, face_.agents.shown_id());
    if (!shows) return {};
    // It takes the place of a menu only after a pause, and never of a list that helps with what is written.
    const bool menu = face_.layers.menu_open();
    // Set before the early return below, so that a card held back by a menu is looked at again
    // when the pause is over.
    clock_.at(listens_at());
    if (prompt().listing() || (menu && held_back())) return {};

    const bool beside = text_beside() || beside_;
    View view{.place = beside ? View::Place::below : View::Place::instead};
    int rows = room.rows;
    if (beside) {
        const int most = room.terminal.rows < 16 ? 1 : 3;
        // The composer keeps its place above the card, with one row more. Of 20 rows, a text of
        // two leaves the card 17.
        rows -= 1 + static_cast<int>(prompt().composer().view(room.columns, most, theme).rows.size());
    }
    if (auto* approval = std::get_if<ApprovalCard>(&content_)) {
        ApprovalCard::View below = approval->view(room.terminal, rows, theme, attention());
        // Nothing covers the composer while somebody writes there.
        const bool full_screen =
            !below.whole && !beside_ && attention() != Attention::writing && !held_back();
        // Changing to or from the full screen shows the person something new, so the card must be
        // seen afresh before it listens. That changes `attention()`, and the rows made above with
        // the old one are made again.
        if (std::exchange(full_screen_, full_screen) != full_screen) {
            shown_ = false;
            up_since_.reset();
            if (!full_screen) below = approval->view(room.terminal, rows, theme, attention());
        }
        if (full_screen) view.place = View::Place::screen;
        view.rows = full_screen ? approval->screen(room.terminal, theme, attention()) : std::move(below.rows);
        if (full_screen) {
            view.request = approval->shown();
            view.request->id = question_;
        }
    } else if (auto* questions = std::get_if<QuestionCard>(&content_)) {
        view.rows = questions->view(room.terminal, rows, theme, attention());
    } else if (auto* trouble = std::get_if<WaitCard>(&content_)) {
        if (const auto& state = tab().status().trouble) trouble->update(*state);
        view.rows = trouble->view(room.columns, rows, theme, attention());
    }
    return view;
}

}  // namespace

void Cards::update() {
    // An expired state means that the card itself is gone. These go first, so that an agent in
    // trouble again can get a new card below.
    std::erase_if(open_, [](const Open& card) { return card.state.expired(); });
    auto open = [&](AgentId agent, uint64_t question, Content content) {
        auto card = std::make_unique<Card>(face_, agent, question, std::move(content));
        // The state is fetched before the card is moved into the layers. What is kept here doesn't
        // hold it alive.
        open_.push_back({agent, question == 0, card->state()});
        face_.layers.open(std::move(card), Layers::Over::all_but_cards);
    };
    for (const Agents::Entry& entry : face_.agents.all()) {
        const AgentId agent = entry.id;
        AgentTab* tab = entry.tab.get();
        for (const AgentTab::Question& question : tab->take_new_questions()) {
            if (auto* request = std::get_if<policy::ApprovalRequest>(question.asked.get()))
                open(agent, question.number, ApprovalCard(*request));
            else if (auto* questions = std::get_if<std::vector<tools::UserQuestion>>(question.asked.get()))
                open(agent, question.number,
                     QuestionCard(*questions, tab->child() ? tab->child()->name : ""));
        }
        // New questions are handed out by the tab, but trouble is a condition that lasts over many
        // updates. Without the look at `open_` each of them would add another card.
        if (tab->needs_person() && std::ranges::none_of(open_, [&](const Open& card) {
                return card.agent == agent && card.trouble;
            }))
            open(agent, 0, WaitCard(*tab->status().trouble, tab->child() ? tab->child()->name : ""));
    }
}

bool Cards::open(AgentId agent) const {
    // Checks for expiry itself, because a card may have gone since the last `update`.
    return std::ranges::any_of(
        open_, [&](const Open& card) { return card.agent == agent && !card.state.expired(); });
}

AgentState Cards::state(AgentId agent) const {
    for (const Open& card : open_)
        if (auto state = card.agent == agent ? card.state.lock() : nullptr) return *state;
    return {};
}

}  // namespace zelk::tui
