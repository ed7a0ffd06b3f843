#pragma once
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "base/sync/deadline.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/terminal_reports.h"
#include "engine/tui/cards/approval_card.h"
#include "engine/tui/cards/question_card.h"
#include "engine/tui/cards/wait_card.h"
#include "engine/tui/composer/composer.h"

namespace zelk::tui {

// What the agent wants from the person, below the conversation: a permission, an answer, a decision about
// trouble with its model. It may come while somebody types. So a card listens only once it was on the screen
// for a moment and the typing has paused, and while a text stands in the composer only after it was chosen
// with the arrows. What is typed before that goes where it went all along.
class Cards {
public:
    Cards(AgentTab& tab, const Composer& composer) : tab_(tab), composer_(composer) {}

    bool update();  // takes up what waits now; true when that is something new
    void close();
    bool open() const { return card_.index() != 0; }

    AgentState state() const;  // of an agent that waits for an answer; else finished

    bool key(const Key& key);  // whether the card took it
    // Anything else is typing. Answers a digit from just before that the card kept to itself: it was a text's
    // first character.
    std::optional<Key> key_went_elsewhere(const Key& key);
    // The change of another model was asked for, once.
    bool take_model_wish() { return std::exchange(model_wish_, false); }
    std::string take_notice() { return std::exchange(notice_, {}); }  // for the person; mostly empty

    struct View {
        std::vector<Line> rows;
        bool full_screen{};
    };
    View view(Size terminal, int rows, const Theme& theme);
    void shown();                                // all of the last view() has reached the terminal
    void covered() { drawn_ = shown_ = false; }  // the screen shows something else, or must be drawn anew

    Deadline due() const;  // when the card may begin to listen

    // Somebody typed a moment ago: what they typed into stays on top until they pause. A card that they set
    // aside for something else waits until that is done.
    bool held_back() const;
    void set_aside(bool aside) { set_aside_ = aside && open(); }

private:
    Attention attention() const;
    bool settled() const;
    void begin();

    AgentTab& tab_;
    const Composer& composer_;
    std::variant<std::monostate, ApprovalCard, QuestionCard, WaitCard> card_;
    uint64_t question_ = 0;  // that the card shows
    bool drawn_ = false, shown_ = false, full_screen_ = false;
    bool set_aside_ = false;
    bool chosen_ = false;  // with the arrows, in spite of a text in the composer
    bool model_wish_ = false;
    std::optional<int64_t> up_since_, typed_at_, answered_at_;
    Key answered_with_;
    std::optional<Key> early_digit_;  // for a card that had only just come up, or for the composer
    int64_t early_at_ = 0;
    std::string notice_;
};

}  // namespace zelk::tui
