#pragma once
#include <string>
#include <utility>
#include <vector>

#include "engine/tui/view/layer.h"

namespace zelk::tui {

struct Detail {
    std::string label, value;
    bool bulleted{};
};

// What there is to know, label by label, in the composer's place. The arrows scroll it; who writes on has
// left it.
class DetailsPanel : public Layer {
public:
    DetailsPanel(std::string title, std::vector<Detail> details)
        : title_(std::move(title)), details_(std::move(details)) {}

    bool key(const Key& key) override;
    bool takes_text() const override { return false; }
    View view(const Room& room, const Theme& theme) override;

private:
    std::vector<Line> rows(int columns, const Theme& theme) const;

    const std::string title_;
    const std::vector<Detail> details_;
    size_t first_{}, page_{1};
};

}  // namespace zelk::tui
