#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "base/crypto/secret.h"
#include "engine/tui/view/layer.h"

namespace zelk::tui {

// A field for a key, which nobody can read there.
class KeyScreen : public Layer {
public:
    using Entered = std::function<void(const Secret&)>;
    // `name`: whose key, as in "Gemini". `left`: by escape.
    KeyScreen(std::string_view name, Entered entered, std::function<void()> left)
        : name_(name), entered_(std::move(entered)), left_(std::move(left)) {}
    ~KeyScreen() override { wipe(typed_); }

    bool key(const Key& key) override;
    View view(const Room& room, const Theme& theme) override;

private:
    const std::string name_;
    const Entered entered_;
    const std::function<void()> left_;
    std::string typed_, refusal_;
};

}  // namespace zelk::tui
