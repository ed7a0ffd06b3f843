#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "ui/element.h"
#include "ui/theme.h"

namespace zelk::app {

// Long code may be shown piece by piece. Two are alike when they look alike.
struct CodePiece {
    std::shared_ptr<const std::string> whole;  // what the button copies
    bool begins = true, ends = true;
    bool operator==(const CodePiece& other) const { return begins == other.begins && ends == other.ends; }
};

// A card with the language's name, a button that copies the code, and the code in colours.
ui::Element code_block(std::string_view language, const std::string& code, const ui::Theme& theme,
                       std::string copy_label, const CodePiece* piece);

}  // namespace zelk::app
