#pragma once
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engine/tools/tool.h"
#include "engine/tui/cards/attention.h"
#include "engine/tui/cards/text_field.h"
#include "engine/tui/input/key.h"
#include "engine/tui/render/line.h"
#include "engine/tui/screen/screen.h"

namespace zelk::tui {

struct Theme;

// What the model wants to know from the person: one question at a time, each with its options and with room
// for an answer in their own words.
class QuestionCard {
public:
    // `asker`: the subagent that asks; empty: the agent that shows.
    explicit QuestionCard(std::vector<tools::UserQuestion> questions, std::string asker = {});

    // Whether the key means something here. Text that names no option begins an answer of its own.
    bool key(const Key& key);
    bool writes() const { return current().writes_own(); }  // characters and enter belong to an answer
    std::optional<Texts> take_answers();  // once every question has one; none when a server's were closed
    bool cancelled() const { return cancelled_; }  // the turn, too
    std::string summary() const;                   // of the current question, on one line, with its options
    bool take_refusal() { return std::exchange(answer_full_, false); }  // an answer is as long as it may be

    std::vector<Line> view(Size terminal, int rows, const Theme& theme,
                           Attention attention = Attention::listens);

private:
    struct Question {
        tools::UserQuestion asked;
        TextField own;
        size_t selected = 0;  // past the options: the person's own answer
        std::optional<std::string> answer;
        bool writes_own() const { return selected == asked.options.size(); }
    };
    struct OptionRows {
        std::vector<Line> rows;
        std::vector<size_t> starts;  // of each option
        size_t cursor_row = 0;  // that must show: the selected option's first, or the one with the cursor
    };
    Question& current() { return questions_[index_]; }
    const Question& current() const { return questions_[index_]; }
    void accept();
    OptionRows option_rows(int columns, const Theme& theme, Attention attention) const;
    void own_rows(int columns, const Theme& theme, bool selected, OptionRows& into) const;
    Line hints(int columns, const Theme& theme, Attention attention) const;

    std::vector<Question> questions_;
    const std::string asker_;
    size_t index_ = 0;
    int columns_ = 80;  // as last drawn: up and down follow the rows
    bool cancelled_ = false, closed_ = false, done_ = false, answer_full_ = false;
};

}  // namespace zelk::tui
