#pragma once
#include <functional>
#include <string>

#include "engine/config/key_files.h"
#include "engine/tui/view/layer.h"

namespace zelk::tui {

// A field for a key, which nobody can read there.
class KeyScreen : public Layer {
public:
    using Entered = std::function<void(const Secret&)>;
    // `left`: by escape.
    KeyScreen(config::PastedKey kind, Entered entered, std::function<void()> left)
        : kind_(kind), entered_(std::move(entered)), left_(std::move(left)) {}
    ~KeyScreen() override { wipe(typed_); }

    bool key(const Key& key) override;
    View view(const Room& room, const Theme& theme) override;

private:
    const config::PastedKey kind_;
    const Entered entered_;
    const std::function<void()> left_;
    std::string typed_, refusal_;
};

}  // namespace zelk::tui
