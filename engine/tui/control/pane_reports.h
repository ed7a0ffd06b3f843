#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/terminal/korv/pane.h"
#include "engine/terminal/korv/session_name.h"
#include "engine/tui/app/features.h"
#include "engine/tui/app/jobs.h"

namespace zelk::tui {

// Tells the programs around this terminal what its agents do: a pane manager each state once, and a terminal
// that gave us a token how to bring the session back in its tab.
class PaneReports {
public:
    explicit PaneReports(Face& face);

    void follow();
    // The last words to the pane manager. `for_good`: nor does the terminal bring the session back.
    void leave(bool for_good);
    bool all_told() const { return !telling_.running(); }

private:
    using Manager = terminal::korv::PaneManager;
    using Word = std::function<void(Manager&)>;
    void tell(Word word) { words_.push_back(std::move(word)); }
    void tell_next();
    void tell_state();
    void tell_tab();
    void keep_rule();

    Face& face_;
    std::shared_ptr<Manager> manager_;  // null: there is none
    std::vector<Word> words_;           // in their order
    std::optional<std::pair<Manager::Work, std::string>> told_state_;
    std::string told_session_, told_title_, told_tab_, named_;
    std::optional<terminal::korv::TabCommand> tab_;
    std::optional<terminal::korv::SessionName> name_;
    bool rule_kept_{};
    Jobs telling_, rule_;
};

std::unique_ptr<Feature> report_to_panes(Face& face);

}  // namespace zelk::tui
