#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/tui/render/theme.h"
#include "engine/tui/screen/row_writer.h"
#include "engine/tui/transcript/transcript.h"

namespace zelk::cli {

// A run as a terminal shows it while it happens: what is final goes into the scrollback, below it stands what
// still changes. It only says what to write, from the cursor on. No mode of the terminal stays changed
// between two writes, so however the process ends, the terminal is in order.
class LiveView {
public:
    // For the terminal at standard output; none where it can't move its cursor. `about`: the run, in the
    // first row.
    static std::unique_ptr<LiveView> open(std::string_view theme, bool colour, const std::string& workspace,
                                          std::string about);
    LiveView(tui::Size size, const tui::Theme& theme, tui::Colours colours);
    ~LiveView();

    bool take(const agent::SessionEvent& event);  // false: it has nothing to do with the view
    void end();                                   // nothing changes any more
    std::string paint();
    // Makes room for other writers, who leave the cursor at the start of a row. paint() goes on there.
    std::string clear();

private:
    bool is_out_of_sight() const;
    std::string start_row();
    std::string head();      // once
    std::string to_start();  // of what may still change

    tui::Size size_;
    const tui::Theme theme_;
    const tui::Colours colours_;
    tui::Transcript transcript_;
    std::string about_;
    std::string_view activity_ = "• Working";
    size_t final_blocks_ = 0;       // that were written
    std::vector<tui::Line> shown_;  // below them
    bool row_started_ = false;      // the cursor stands where a row begins
    bool ended_ = false;
};

}  // namespace zelk::cli
