#pragma once
#include <memory>
#include <string>
#include <vector>

#include "engine/tui/app/features.h"
#include "engine/tui/render/line.h"
#include "engine/tui/view/branch.h"
#include "engine/tui/view/footer.h"

namespace zelk::tui {

class AccountDesk;
class Cards;
class FullAccessMark;
struct Face;
struct Theme;

// What stands around the composer: above it what goes on, and in the last row how the agent works.
class BottomRows {
public:
    BottomRows(Face& face, const Cards& cards, const std::vector<std::unique_ptr<Feature>>& features);

    void follow();
    bool moves() const;  // something there changes by itself
    void add_status(const Theme& theme, std::vector<Line>& rows) const;
    Line footer(Footer::Armed armed, const Theme& theme) const;

private:
    Line team_row(const Theme& theme) const;
    std::string news() const;

    Face& face_;
    const Cards& cards_;
    const std::vector<std::unique_ptr<Feature>>& features_;
    const AccountDesk& accounts_;
    const FullAccessMark& full_access_;
    Branch branch_;
};

}  // namespace zelk::tui
