#include "engine/policy/routine_commands.h"

#include <algorithm>
#include <span>

#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "engine/policy/shell_tokens.h"

namespace zelk::policy {
namespace {

using Words = std::span<const std::string_view>;

template <size_t N>
bool is_in(const std::string_view (&list)[N], std::string_view word) {
    return std::ranges::find(list, word) != std::end(list);
}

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
        return is_in(kElsewhere, word) || word.starts_with("--prefix=");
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

// A remote's name or its address. "ext::…" is a command line.
bool is_remote(std::string_view word) {
    static constexpr std::string_view kSchemes[]{"file", "git", "ssh", "git+ssh", "ssh+git", "http", "https"};
    size_t end = 0;
    while (end < word.size() &&
           (is_letter_or_digit(word[end]) || std::string_view("+-.").contains(word[end])))
        ++end;
    std::string_view rest = word.substr(end);
    if (rest.starts_with("::")) return false;
    return !rest.starts_with("://") || is_in(kSchemes, lower_ascii(word.substr(0, end)));
}

bool is_fetch_word(std::string_view word, bool options_ended) {
    static constexpr std::string_view kOptions[]{"--all",
                                                 "--tags",
                                                 "-t",
                                                 "--no-tags",
                                                 "-n",
                                                 "--quiet",
                                                 "-q",
                                                 "--verbose",
                                                 "-v",
                                                 "--dry-run",
                                                 "--force",
                                                 "-f",
                                                 "--unshallow",
                                                 "--update-shallow",
                                                 "--progress",
                                                 "--multiple",
                                                 "--atomic",
                                                 "--append",
                                                 "-a",
                                                 "--porcelain",
                                                 "--show-forced-updates",
                                                 "--no-show-forced-updates",
                                                 "--write-fetch-head",
                                                 "--no-write-fetch-head",
                                                 "--set-upstream",
                                                 "--refetch",
                                                 "--prefetch",
                                                 "--ipv4",
                                                 "-4",
                                                 "--ipv6",
                                                 "-6",
                                                 "--recurse-submodules",
                                                 "--no-recurse-submodules"};
    static constexpr std::string_view kWithValue[]{
        "--depth=",           "--deepen=", "--shallow-since=",
        "--shallow-exclude=", "--jobs=",   "--recurse-submodules="};
    if (word.empty()) return true;
    if (word[0] == '-' && !options_ended)
        return is_in(kOptions, word) ||
               std::ranges::any_of(kWithValue, [&](auto start) { return word.starts_with(start); });
    return !is_letter_or_digit(word[0]) || is_remote(word);
}

bool is_git_command(Words words) {
    if (words.empty()) return false;
    if (words[0] == "status") return true;
    if (words[0] == "remote") return words.size() == 2 && words[1] == "-v";
    if (words[0] == "worktree") return words.size() > 1 && words[1] == "list";
    if (words[0] != "fetch" || words.size() < 2) return false;
    bool ended = false;
    return std::ranges::all_of(words.subspan(1), [&](std::string_view word) {
        if (word != "--" || ended) return is_fetch_word(word, ended);
        ended = true;
        return true;
    });
}

Routine routine_segment(Words words) {
    std::string_view program = words[0];
    words = words.subspan(1);
    bool yes = false;
    if (program == "git") return is_git_command(words) ? Routine::unless_git_starts_programs : Routine::no;
    if (program == "node") yes = asks_version(words);
    if (program == "which")
        yes = !words.empty() &&
              std::ranges::none_of(words, [](auto word) { return word.empty() || word[0] == '-'; });
    if (program == "npm") yes = is_package_command(words, true);
    if (program == "bun" || program == "pnpm" || program == "yarn") yes = is_package_command(words, false);
    if (program == "zig") yes = !words.empty() && words[0] == "build";
    if (program == "zelk") yes = is_session_command(words);
    return yes ? Routine::yes : Routine::no;
}

}  // namespace

Routine routine_command(std::string_view command) {
    command = trim(command, " \t");
    if (command.empty() || command.size() > 8192 || command.find_first_of("\r\n") != command.npos)
        return Routine::no;
    auto tokens = shell_tokens(command);
    if (!tokens) return Routine::no;

    Routine answer = Routine::yes;
    std::vector<std::string_view> words;
    auto end_segment = [&] {
        Routine segment = words.empty() ? Routine::no : routine_segment(words);
        words.clear();
        if (segment != Routine::yes) answer = segment;
        return segment != Routine::no;
    };
    const std::vector<ShellToken>& all = *tokens;
    for (size_t i = 0; i < all.size(); ++i) {
        if (all[i].raw == "&&") {
            if (!end_segment()) return Routine::no;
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
        if (all[i].raw.find_first_of("\r\n#$()*;?[^`{}~") != std::string_view::npos) return Routine::no;
        if (!all[i].quoted && all[i].raw.find_first_of("&|<>") != std::string_view::npos) return Routine::no;
        words.push_back(all[i].text);
    }
    return end_segment() ? answer : Routine::no;
}

}  // namespace zelk::policy
