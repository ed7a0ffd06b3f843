#pragma once
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engine/policy/action.h"
#include "engine/tui/cards/attention.h"
#include "engine/tui/cards/text_field.h"
#include "engine/tui/input/key.h"
#include "engine/tui/render/line.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/screen/screen.h"

namespace zelk::tui {

// The prompt for one request: exactly what will be done, up to three choices, and room for a word to the
// model. What the model wrote stands in rows of its own and can't reach the texts around it. It stands under
// the conversation, or has a screen of its own where that has no room for all of it.
class ApprovalCard {
public:
    explicit ApprovalCard(policy::ApprovalRequest request);

    // Whether the key means something here. Others are text for the composer.
    bool key(const Key& key);
    bool writes() const { return amending_; }  // characters and enter belong to a note
    std::optional<policy::ApprovalAnswer> take_answer() { return std::exchange(answer_, std::nullopt); }
    bool take_refusal() { return std::exchange(note_full_, false); }  // the note is as long as it may be
    std::string summary() const;                                      // on one line, with the choices

    // Rows for the place of the composer, `rows` at most. What they have no room for they leave out, and say
    // so: then the request needs screen().
    struct View {
        std::vector<Line> rows;
        bool whole{};
    };
    View view(Size terminal, int rows, const Theme& theme, Attention attention = Attention::listens);
    std::vector<Line> screen(Size terminal, const Theme& theme, Attention attention = Attention::listens);
    const ShownRequest& shown() const { return on_screen_; }  // by the last screen()

private:
    struct Option {
        policy::ApprovalAnswer::Choice choice{};
        std::string label;
        TextField note;
    };
    const std::vector<Line>& request_rows(int columns, const Theme& theme);
    std::vector<Line> question_rows(int columns, const Theme& theme, bool names_file) const;
    std::vector<Line> reason_rows(int columns, const Theme& theme) const;
    Line title_row(int columns, const Theme& theme) const;
    std::vector<Line> option_rows(int columns, const Theme& theme, Attention attention, int most) const;
    void add_option(size_t index, int columns, const Theme& theme, Attention attention, bool wraps,
                    std::vector<Line>& rows) const;
    Line hints(int columns, const Theme& theme, Attention attention) const;
    bool can_amend() const;
    const policy::FileMutation* change() const {  // of a file; null: the request is something else
        return std::get_if<policy::FileMutation>(&request_.action.detail);
    }
    void choose(size_t option);

    policy::ApprovalRequest request_;
    std::vector<Option> options_;
    std::optional<policy::ApprovalAnswer> answer_;
    size_t selected_ = 0;
    bool amending_ = false, note_full_ = false;

    // The screen of its own: what of the request shows, and whether its end was there once. Without that
    // there is no yes.
    bool scrolls_ = false, end_seen_ = false, told_to_read_ = false;
    int scrolled_ = 0;  // rows from a command's start, or up from a change's end, where its question is
    int page_ = 1;
    ShownRequest on_screen_;

    struct {
        int columns = -1;
        Theme theme;
        std::vector<Line> rows;
    } laid_out_;
};

}  // namespace zelk::tui
