#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace zelk::git {

// The rules of one ignore file, as git reads them. Immutable: threads share them.
class IgnoreRules {
public:
    // `folder` holds the file: "src/lib/" relative to the repository, empty at its top and for the rules that
    // count everywhere. `above` are the rules that these come after; they must live as long.
    IgnoreRules(std::string folder, std::string_view text, const IgnoreRules* above);

    // The last rule that fits decides, in the deepest file that has one. The path is relative to the
    // repository and lies below the folder of these rules.
    static bool ignores(const IgnoreRules* rules, std::string_view path, bool is_folder, bool ignore_case);

private:
    enum class Verdict { none, ignored, kept };
    struct Rule {
        enum class Kind {
            name,    // "build"
            ending,  // "*.o"
            name_glob,
            path  // with a slash before its end: relative to the folder
        } kind{};
        bool kept{};  // began with "!"
        bool folders_only{};
        char first{}, last{};  // bytes that a name or path that fits begins and ends with; 0: any
        size_t literal{};      // bytes before the first wildcard
        std::string text;
    };
    void add(std::string_view line);
    Verdict judge(std::string_view path, bool is_folder, bool ignore_case) const;
    static bool fits(const Rule& rule, std::string_view path, std::string_view name, bool ignore_case);

    std::string folder_;
    const IgnoreRules* above_;
    std::vector<Rule> rules_;  // the last one first
};

}  // namespace zelk::git
