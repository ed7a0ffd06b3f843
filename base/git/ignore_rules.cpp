/*
 * Parses the text of one ignore file into rules and decides by them whether a path is ignored.
 * add() sorts a pattern into one of four kinds while reading, so that plain names and endings are
 * compared without the glob matcher. ignores() walks from the deepest rules up through above_ and
 * stops at the first verdict; judge() tries the rules of one file and leaves the comparison to
 * fits(). rules_ is filled in the constructor and not changed after.
 */
#include "base/git/ignore_rules.h"

#include <algorithm>

#include "base/text/cut.h"
#include "base/text/glob.h"
#include "base/trace/trace.h"

namespace zelk::git {
namespace {

constexpr std::string_view kSpecial = "*?[\\";

// Blanks at the end don't count, unless a backslash stands before them.
std::string_view without_open_blanks(std::string_view line) {
    // kept is the length up to the last byte that counts. For "a\" with two blanks after it,
    // backslash and blank count as a pair, so kept is 3 and the second blank goes.
    size_t kept = 0;
    for (size_t i = 0; i < line.size(); ++i) {
        if (line[i] == '\\') {
            if (i + 1 == line.size()) return line;
            ++i;
        } else if (line[i] == ' ') {
            continue;
        }
        kept = i + 1;
    }
    return line.substr(0, kept);
}

bool same(std::string_view a, std::string_view b, bool ignore_case) {
    return a.size() == b.size() && (a == b || (ignore_case && equal_ignoring_case(a, b)));
}

bool glob_fits(std::string_view pattern, std::string_view text, GitGlob options) {
    int steps = kGlobSteps;
    GlobMatch match = git_glob_match(pattern, text, options, steps);
    // The matcher can run out of steps on a costly pattern; the rule then counts as not fitting.
    if (match == GlobMatch::aborted && steps == 0)
        trace("indexer", "ignore rule of {} bytes given up on {} bytes", pattern.size(), text.size());
    return match == GlobMatch::yes;
}

}  // namespace

IgnoreRules::IgnoreRules(std::string folder, std::string_view text, const IgnoreRules* above)
    : folder_(std::move(folder)), above_(above) {
    if (text.starts_with("\xef\xbb\xbf")) text.remove_prefix(3);
    for (std::string_view line : split(text, '\n')) add(line);
    // judge() takes the first rule that fits, so the last line of the file has to come first.
    std::ranges::reverse(rules_);
}

void IgnoreRules::add(std::string_view line) {
    line = without_return(line);
    line = line.substr(0, line.find('\0'));
    if (line.starts_with('#')) return;
    line = without_open_blanks(line);
    Rule rule;
    if (line.starts_with('!')) {
        rule.kept = true;
        line.remove_prefix(1);
    }
    if (line.ends_with('/')) {
        rule.folders_only = true;
        line.remove_suffix(1);
    }
    if (line.empty()) return;
    rule.literal = std::min(line.find_first_of(kSpecial), line.size());
    if (line.contains('/')) {
        rule.kind = Rule::Kind::path;
        if (line.starts_with('/')) {
            line.remove_prefix(1);
            if (rule.literal) --rule.literal;
        }
    } else if (rule.literal == line.size()) {
        rule.kind = Rule::Kind::name;
    } else if (line[0] == '*' && line.find_first_of(kSpecial, 1) == line.npos) {
        rule.kind = Rule::Kind::ending;
        line.remove_prefix(1);
    } else {
        rule.kind = Rule::Kind::name_glob;
    }
    // A "]" may end a set. What stands behind a backslash is there as it is.
    if (rule.literal && !line.empty() && rule.kind != Rule::Kind::ending) rule.first = line[0];
    if (!line.empty() && !std::string_view("*?[]\\").contains(line.back())) rule.last = line.back();
    rule.text = line;
    rules_.push_back(std::move(rule));
}

bool IgnoreRules::ignores(const IgnoreRules* rules, std::string_view path, bool is_folder, bool ignore_case) {
    // A verdict of kept ends the walk as well, so a "!" rule in a deep file outweighs the files
    // above.
    for (; rules; rules = rules->above_)
        if (Verdict verdict = rules->judge(path, is_folder, ignore_case); verdict != Verdict::none)
            return verdict == Verdict::ignored;
    return false;
}

IgnoreRules::Verdict IgnoreRules::judge(std::string_view path, bool is_folder, bool ignore_case) const {
    const std::string_view name = path.substr(path.rfind('/') + 1);
    // Path patterns count from folder_, which the path must begin with: "src/lib/a.c" under
    // "src/lib/" leaves "a.c".
    path.remove_prefix(folder_.size());
    if (name.empty() || path.empty()) return Verdict::none;
    for (const Rule& rule : rules_) {
        // Nearly all rules end here.
        if (!ignore_case && ((rule.last && rule.last != name.back()) ||
                             (rule.first && rule.first != (rule.kind == Rule::Kind::path ? path : name)[0])))
            continue;
        if ((is_folder || !rule.folders_only) && fits(rule, path, name, ignore_case))
            return rule.kept ? Verdict::kept : Verdict::ignored;
    }
    return Verdict::none;
}

bool IgnoreRules::fits(const Rule& rule, std::string_view path, std::string_view name, bool ignore_case) {
    std::string_view text = rule.text;
    switch (rule.kind) {
        case Rule::Kind::name: return same(name, text, ignore_case);
        case Rule::Kind::ending:
            return name.size() >= text.size() &&
                   same(name.substr(name.size() - text.size()), text, ignore_case);
        case Rule::Kind::name_glob:
            return glob_fits(text, name, {.is_path = false, .ignore_case = ignore_case});
        case Rule::Kind::path: break;
    }
    size_t literal = rule.literal;
    if (path.size() < literal || !same(path.substr(0, literal), text.substr(0, literal), ignore_case))
        return false;
    if (literal == text.size()) return path.size() == literal;
    return glob_fits(text.substr(literal), path.substr(literal),
                     {.is_path = true, .ignore_case = ignore_case});
}

}  // namespace zelk::git
