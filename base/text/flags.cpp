/*
 * Reads a command's words one by one against a list of flags, and puts what went wrong into a
 * sentence. The caller repeats next() until it gives nothing, then asks problem(), since the end
 * and a mistake look alike until then. The first problem is kept and ends the reading for good.
 * Names and values are views, so the words and the flags must outlive the reader and what it gave.
 */
#include "base/text/flags.h"

#include <algorithm>
#include <vector>

#include "base/contains.h"
#include "base/text/display.h"
#include "base/text/nearest_name.h"

namespace zelk {
namespace {

// Who mistypes must not be talked into working without permission checks.
constexpr std::string_view kNeverSuggested[] = {"--full-access", "--yolo"};

// "-" alone and "--" are no flags: the first is a plain word, the second ends the flags.
bool looks_like_flag(std::string_view word) { return word.size() >= 2 && word[0] == '-' && word != "--"; }

// "--model" of "--model=x"; a flag with one dash has no such form.
std::string_view name_of(std::string_view word) {
    // Without "=" find() gives npos and the whole word is the name. "-r=1" stays whole too, and so
    // matches no "-r".
    return word.starts_with("--") ? word.substr(0, word.find('=')) : word;
}

}  // namespace

std::string problem_text(const FlagProblem& problem) {
    // The name is what somebody typed and may hold terminal sequences, so it is escaped before it
    // goes into a message.
    std::string name = printable(problem.name);
    switch (problem.kind) {
        case FlagProblem::Kind::unknown:
            // No flag has a blank: that is a prompt, perhaps a long one.
            if (problem.name.find_first_of(" \t\n") != problem.name.npos)
                return "unknown flag " + short_line(problem.name, 80) +
                       "; text that begins with \"-\" goes after --";
            if (problem.detail.empty()) return "unknown flag " + name;
            return "unknown flag " + name + " (did you mean " + std::string(problem.detail) + "?)";
        case FlagProblem::Kind::needs_value: return name + " needs a value";
        case FlagProblem::Kind::takes_no_value: return name + " doesn't take a value";
        case FlagProblem::Kind::removed: return name + " was removed; " + std::string(problem.detail);
    }
    return name;
}

const FlagSpec* FlagReader::find(std::string_view name) const {
    for (const FlagSpec& flag : flags_) {
        if (flag.name() == name && name != "--") return &flag;  // "--" is there for the help
    }
    return nullptr;
}

std::optional<FlagReader::Item> FlagReader::stop(FlagProblem::Kind kind, std::string_view name,
                                                 std::string_view detail) {
    problem_ = {kind, name, detail};
    return std::nullopt;
}

std::optional<FlagReader::Item> FlagReader::next() {
    if (problem_ || at_ >= words_.size()) return std::nullopt;
    std::string_view word = words_[at_];
    std::string_view name = name_of(word);
    // This comes before at_ moves, so position() still points to the word that ended the reading.
    // "--" ends it as well.
    if (mode_ == Mode::leading && !(looks_like_flag(word) && find(name))) return std::nullopt;
    ++at_;
    if (!only_words_ && word == "--") {
        only_words_ = true;
        // This goes one level deep at most: only_words_ is set now, and a second "--" comes out as
        // a plain word.
        return next();
    }
    if (only_words_ || !looks_like_flag(word)) return Item{{}, word};
    const FlagSpec* flag = find(name);
    if (!flag) {
        std::vector<std::string_view> names;
        for (const FlagSpec& other : flags_) {
            // Removed and hidden flags are left out, so that advice doesn't lead to a flag that
            // fails or isn't listed.
            if (!other.hidden && other.use_instead.empty() && looks_like_flag(other.name()) &&
                !contains(kNeverSuggested, other.name()))
                names.push_back(other.name());
        }
        return stop(FlagProblem::Kind::unknown, name, nearest_name(name, names));
    }
    if (!flag->use_instead.empty()) return stop(FlagProblem::Kind::removed, name, flag->use_instead);
    // The name is shorter than the word only when "=" follows it: 7 of 9 bytes in "--model=x".
    // "--model=" therefore has a value, an empty one.
    bool has_value = name.size() < word.size();
    if (!flag->takes_value()) {
        if (has_value) return stop(FlagProblem::Kind::takes_no_value, name);
        return Item{flag->name(), {}};
    }
    if (has_value) return Item{flag->name(), word.substr(name.size() + 1)};
    // at_ is already past the flag, so this means that no word is left to be its value.
    if (at_ == words_.size()) return stop(FlagProblem::Kind::needs_value, name);
    return Item{flag->name(), words_[at_++]};  // whatever it looks like
}

}  // namespace zelk
