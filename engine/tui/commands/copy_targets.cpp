#include "engine/tui/commands/copy_targets.h"

#include <algorithm>
#include <cctype>

#include "base/contains.h"
#include "base/text/cut.h"
#include "engine/tui/render/markdown_reader.h"

namespace zelk::tui {
namespace {

constexpr size_t kLongestName = 48, kMostWords = 4, kMostTargets = 1000;

// The label, and the first words of the text.
std::string name_of(std::string_view label, std::string_view text) {
    std::string name(label);
    size_t words = 0;
    bool in_word = false;
    for (unsigned char c : text) {
        if (!std::isalnum(c) || c >= 128) {
            in_word = false;
            continue;
        }
        if (!in_word) {
            if (++words > kMostWords || name.size() + 2 > kLongestName) break;
            name += '_';
            in_word = true;
        }
        if (name.size() == kLongestName) break;
        name += static_cast<char>(std::tolower(c));
    }
    return name;
}

void add(std::vector<CopyTarget>& targets, std::string name, std::string_view text) {
    if (targets.size() == kMostTargets) return;
    auto is_taken = [&](std::string_view wanted) { return contains(targets, wanted, &CopyTarget::name); };
    std::string unique = name;
    for (int number = 2; is_taken(unique); ++number) {
        const std::string suffix = "_" + std::to_string(number);
        unique = std::string(trim(name.substr(0, kLongestName - suffix.size()), "_")) + suffix;
    }
    targets.push_back({std::move(unique), std::string(text)});
}

bool is_list_item(std::string_view line) {
    if (line.starts_with("- ") || line.starts_with("* ") || line.starts_with("+ ")) return true;
    const size_t digits = std::min(line.find_first_not_of("0123456789"), line.size());
    return digits > 0 && (line.substr(digits).starts_with(". ") || line.substr(digits).starts_with(") "));
}

void add_text(std::vector<CopyTarget>& targets, std::string_view text) {
    std::string part;
    auto end_part = [&] {
        const std::string_view whole = trim(part, "\n");
        if (!whole.empty())
            add(targets,
                is_list_item(trim(whole)) ? "list"
                : whole.starts_with('>')  ? "quote"
                                          : "paragraph",
                whole);
        part.clear();
    };
    for (std::string_view line : split(text, '\n')) {
        if (line.starts_with('#')) {
            end_part();
            const std::string_view heading = trim(line, "# ");
            add(targets, name_of("heading", heading), heading);
        } else if (trim(line).empty()) {
            end_part();
        } else {
            part += std::string(line) + "\n";
        }
    }
    end_part();
}

}  // namespace

std::vector<CopyTarget> copy_targets(std::span<const std::string> answers) {
    std::vector<CopyTarget> targets{{"all", answers.empty() ? std::string() : answers.front()}};
    for (const std::string& answer : answers) {
        MarkdownReader reader;
        reader.add(answer);
        reader.finish();
        for (const MarkdownBlock& block : reader.take()) {
            if (block.kind == MarkdownBlock::Kind::code)
                add(targets, name_of("code", block.language), block.text);
            else if (block.kind == MarkdownBlock::Kind::text)
                add_text(targets, block.text);
        }
    }
    return targets;
}

}  // namespace zelk::tui
