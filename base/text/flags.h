#pragma once
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace zelk {

// One flag, for its reader, the help and the shell completion.
struct FlagSpec {
    std::string_view form;  // "--model <id>": with a blank, it takes a value
    std::string_view description;
    std::string_view choices;      // usual values, separated by blanks; the reader takes others too
    std::string_view use_instead;  // set: the flag was removed, and this is the advice
    bool hidden = false;           // neither listed nor suggested

    std::string_view name() const { return form.substr(0, form.find(' ')); }
    bool takes_value() const { return form.contains(' '); }
};

struct FlagProblem {
    enum class Kind { unknown, needs_value, takes_no_value, removed } kind{};
    std::string_view name;    // as it was typed
    std::string_view detail;  // the flag that was probably meant, or the advice for a removed one
};
std::string problem_text(const FlagProblem& problem);  // "unknown flag --modle (did you mean --model?)"

// Goes through a command's words. What it gives points into them.
class FlagReader {
public:
    enum class Mode {
        all,
        leading  // ends quietly before the first word that is none of the flags
    };
    FlagReader(std::span<const FlagSpec> flags, std::span<const std::string> words, Mode mode = Mode::all)
        : flags_(flags), words_(words), mode_(mode) {}

    struct Item {
        std::string_view flag;   // "--model"; empty for a plain word
        std::string_view value;  // the flag's, or the word
    };
    std::optional<Item> next();  // nothing at the end, and nothing more after a problem

    const std::optional<FlagProblem>& problem() const { return problem_; }
    size_t position() const { return at_; }  // of the next word

private:
    const FlagSpec* find(std::string_view name) const;
    std::optional<Item> stop(FlagProblem::Kind kind, std::string_view name, std::string_view detail = {});

    std::span<const FlagSpec> flags_;
    std::span<const std::string> words_;
    Mode mode_;
    size_t at_ = 0;
    bool only_words_ = false;  // after "--"
    std::optional<FlagProblem> problem_;
};

}  // namespace zelk
