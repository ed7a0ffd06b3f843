/*
 * Cuts answers into parts and gives each a name to type after /copy. copy_targets passes what
 * markdown_parts finds through name_of, which makes a readable name, and Targets::add, which makes
 * it unique and stops at the cap.
 */
#include "engine/tui/commands/copy_targets.h"

#include <algorithm>
#include <cctype>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "base/trace/trace.h"
#include "engine/tui/commands/markdown_parts.h"

namespace zelk::tui {
namespace {

constexpr size_t kLongestName = 48, kMostWords = 4, kMostTargets = 1000;

// The label, and the first words of the text.
std::string name_of(std::string_view label, std::string_view text) {
    std::string name(label);
    size_t words = 0;
    bool in_word = false;
    for (unsigned char c : text) {
        // Bytes from 128 up separate words just as blanks do.
        if (!std::isalnum(c) || c >= 128) {
            in_word = false;
            continue;
        }
        if (!in_word) {
            // A word begins only if the underscore and one character still fit.
            if (++words > kMostWords || name.size() + 2 > kLongestName) break;
            name += '_';
            in_word = true;
        }
        if (name.size() == kLongestName) break;
        name += static_cast<char>(std::tolower(c));
    }
    return name;
}

class Targets {
public:
    void add(std::string name, std::string_view text) {
        if (all.size() == kMostTargets) return;
        // The first code_python leaves next at 1; the second raises it to 2 and becomes
        // code_python_2. A new name can be taken too, by an earlier numbered one.
        if (int& next = next_[name]; next++ > 0 || names_.contains(name)) name = numbered(name, next);
        names_.insert(name);
        all.push_back({std::move(name), std::string(text)});
    }

    std::vector<CopyTarget> all;

private:
    std::string numbered(const std::string& name, int& number) const {
        for (number = std::max(number, 2);; ++number) {
            const std::string suffix = "_" + std::to_string(number);
            // The name is cut to make room: of 48 characters, 46 stay before "_2". Long names can
            // become equal that way, hence the check in names_.
            std::string_view start = std::string_view(name).substr(0, kLongestName - suffix.size());
            std::string unique(start.substr(0, start.find_last_not_of('_') + 1));
            if (unique += suffix; !names_.contains(unique)) return unique;
        }
    }

    std::unordered_set<std::string> names_;
    std::unordered_map<std::string, int> next_;  // the number that comes after a name's last one
};

}  // namespace

std::vector<CopyTarget> copy_targets(std::span<const std::string> answers) {
    Targets targets;
    targets.add("all", answers.empty() ? std::string() : answers.front());
    // Newest first, so its parts get the plain names.
    for (const std::string& answer : answers)
        for (const MarkdownPart& part : markdown_parts(answer, kMostTargets - targets.all.size()))
            targets.add(name_of(part.kind, part.about), part.text);
    if (targets.all.size() == kMostTargets)
        trace("input", "copy targets reached cap={}; later blocks are not offered", kMostTargets);
    return std::move(targets.all);
}

}  // namespace zelk::tui
