#pragma once
#include <functional>
#include <string>

#include "engine/tui/view/layer.h"

namespace zelk::tui {

// A yes or no to something that a person asked for themselves: nothing of it happens before.
class ConfirmCard : public Layer {
public:
    struct About {
        std::string kind, question;        // "Permission rule", "Remember allow for this saved session?"
        std::string subject, consequence;  // what it is about, from outside; what will happen
    };
    ConfirmCard(About about, std::function<void(bool yes)> answered)
        : about_(std::move(about)), answered_(std::move(answered)) {}

    bool key(const Key& key) override;
    bool takes_text() const override { return false; }
    View view(const Room& room, const Theme& theme) override;

private:
    const About about_;
    const std::function<void(bool yes)> answered_;
    bool cancels_{};  // what is selected
};

}  // namespace zelk::tui
