#include "engine/policy/routine_commands.h"

#include <algorithm>
#include <span>

#include "base/contains.h"
#include "base/text/cut.h"
#include "engine/policy/shell_tokens.h"

namespace zelk::policy {
namespace {

using Words = std::span<const std::string_view>;

bool asks_version(Words words) { return words.size() == 1 && (words[0] == "-v" || words[0] == "--version"); }

// Only what stays in the project.
bool is_package_command(Words words, bool npm) {
    static constexpr std::string_view kElsewhere[]{"-g", "--global", "--location", "--location=global",
                                                   "--prefix"};
    if (words.empty()) return false;
    if (asks_version(words)) return true;
    if (words[0] == "run") return words.size() > 1;
    if (words[0] != "install" && words[0] != "test" && !(npm && (words[0] == "i" || words[0] == "ci")))
        return false;
    return std::ranges::none_of(words.subspan(1), [](std::string_view word) {
        return contains(kElsewhere, word) || word.starts_with("--prefix=");
    });
}

bool is_session_command(Words words) {
    if (words.size() < 2 || words[0] != "session" || words[1] != "current") return false;
    for (size_t i = 2; i < words.size(); ++i) {
        if (words[i] == "--json") continue;
        std::string_view count;
        if (words[i].starts_with("--tail="))
            count = words[i].substr(7);
        else if (words[i] == "--tail" && i + 1 < words.size())
            count = words[++i];
        if (count.empty() || count.find_first_not_of("0123456789") != std::string_view::npos) return false;
        count.remove_prefix(std::min(count.find_first_not_of('0'), count.size()));
        if (count.empty() || count.size() > 4 || (count.size() == 4 && count != "1000")) return false;
    }
    return true;
}

bool is_routine(Words words) {
    std::string_view program = words[0];
    words = words.subspan(1);
    if (program == "node") return asks_version(words);
    if (program == "which")
        return !words.empty() &&
               std::ranges::none_of(words, [](auto word) { return word.empty() || word[0] == '-'; });
    if (program == "npm") return is_package_command(words, true);
    if (program == "bun" || program == "pnpm" || program == "yarn") return is_package_command(words, false);
    if (program == "zig") return !words.empty() && words[0] == "build";
    return program == "zelk" && is_session_command(words);
}

}  // namespace

bool is_routine_command(std::string_view command) {
    command = trim(command, " \t");
    if (command.empty() || command.size() > 8192 || command.find_first_of("\r\n") != command.npos)
        return false;
    auto tokens = shell_tokens(command);
    if (!tokens) return false;

    std::vector<std::string_view> words;  // of one command
    const std::vector<ShellToken>& all = *tokens;
    for (size_t i = 0; i < all.size(); ++i) {
        if (all[i].raw == "&&") {
            if (words.empty() || !is_routine(words)) return false;
            words.clear();
            continue;
        }
        // 2>&1 at the end of a command
        const bool merges = i + 2 < all.size() && all[i].raw == "2" && all[i + 1].raw == ">&" &&
                            all[i].end == all[i + 1].start && all[i + 2].raw == "1" &&
                            (i + 3 == all.size() || all[i + 3].raw == "&&");
        if (merges) {
            i += 2;
            continue;
        }
        if (all[i].raw.find_first_of("\r\n#$()*;?[^`{}~") != std::string_view::npos) return false;
        if (!all[i].quoted && all[i].raw.find_first_of("&|<>") != std::string_view::npos) return false;
        words.push_back(all[i].text);
    }
    return !words.empty() && is_routine(words);
}

}  // namespace zelk::policy
