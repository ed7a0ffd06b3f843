/*
 * Checks result_json mostly through the parsed JSON, and MarkFilter by splitting one text at every
 * place. The outcomes come from failed, which stands for a command that exited with 2.
 */
#include "engine/tools/shell/result_json.h"

#include <gtest/gtest.h>

#include "base/json/json.h"
#include "engine/tools/shell/snapshot_command.h"

namespace zelk::tools::shell {
namespace {

CommandOutcome failed(std::string output) {
    CommandOutcome outcome{.state = CommandOutcome::State::completed,
                           .end = ChildEnd{ChildEnd::Kind::exited, 2}};
    // Has to come before the move. The count must match the output, or "nothing executed" would
    // not be advised.
    outcome.stdout_bytes = output.size();
    outcome.output = std::move(output);
    return outcome;
}

// Blank lines don't count, so USAGE is found after two of them, while the usage line after 1 to 4
// is the fifth and comes too late.
TEST(ShellResult, AdvisesWhereACommandWasWrittenWrongly) {
    for (auto [output, advice] : {
             std::pair{"zsh:1: parse error near `)'\n", "so nothing executed"},
             std::pair{"zsh:1: parse error near `)'\nmore\n", ""},  // others may have run
             std::pair{"a\n/dev/fd/0: eval: line 3: unexpected EOF while looking for matching",
                       "line by line"},
             std::pair{"zsh: condition expected: parse error\n", ""},
             std::pair{"\n\nUSAGE: thing FILE\n", "usage error"},
             std::pair{"1\n2\n3\n4\nusage: thing\n", ""},
         }) {
        auto result = json::Document::parse(result_json(failed(output))).value();
        std::string_view given = result["retry_guidance"].text();
        EXPECT_TRUE(*advice ? given.contains(advice) : given.empty()) << output << given;
    }
}

TEST(ShellResult, FitsTheModelsLimitWhateverWasPrinted) {
    // The escape character grows in JSON, the pair of bytes isn't text and goes through printable,
    // and 日 takes three bytes.
    for (const std::string& piece :
         {std::string("x"), std::string("\x1b"), std::string("\0\xff", 2), std::string("日")}) {
        CommandOutcome outcome = failed({});
        while (outcome.output.size() < 32'000) outcome.output += piece;
        EXPECT_FALSE(shows_all(outcome));
        outcome.full_output_handle = "handle";
        std::string text = result_json(outcome);
        EXPECT_LE(text.size(), 16'384u);
        // Keeps the search from cutting far more than it must.
        EXPECT_GT(text.size(), 16'000u);
        auto result = json::Document::parse(text).value();
        EXPECT_EQ(result["output_truncated"].boolean(), true);
        EXPECT_EQ(result["full_output_handle"].text(), "handle");
    }
}

TEST(ShellResult, NeverShowsTheMarkOfAFailedStart) {
    const std::string text = "one mark MARK two MA", mark = "MARK";
    // Cuts 10 to 12 fall inside MARK, so the filter has to know it across two calls. The final MA
    // only begins like it and must still come out.
    for (size_t cut = 0; cut <= text.size(); ++cut) {
        MarkFilter filter(mark);
        std::string shown = filter.pass(text.substr(0, cut));
        shown += filter.pass(text.substr(cut));
        shown += filter.rest();
        EXPECT_EQ(shown, "one mark  two MA");
        EXPECT_TRUE(filter.found());
    }
}

}  // namespace
}  // namespace zelk::tools::shell
