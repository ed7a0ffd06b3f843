/*
 * Holds flag_complaint to its exact wording, using the program's own command table; an empty
 * complaint means that the words pass. The ranges and hints expected here come from that table and
 * the launch flags, so a change there shows up in these cases.
 */
#include "engine/cli/usage_error.h"

#include <gtest/gtest.h>

namespace zelk::cli {
namespace {

TEST(UsageError, SaysWhatIsWrongWithTheFlags) {
    struct Case {
        std::string_view command;
        std::vector<std::string> words;
        std::string complaint;
    };
    for (const Case& c : std::vector<Case>{
             {"status", {"--json"}, ""},
             {"login", {"--disconnect"}, "unknown flag --disconnect"},
             {"logout", {"--disconect"}, "unknown flag --disconect (did you mean --disconnect?)"},
             {"session", {"--tail", "1_000", "last"}, ""},
             {"session", {"--tail=0", "last"}, "--tail takes a whole number from 1 to 1000, not 0"},
             {"session", {"last", "--whatever"}, ""},  // its own reader's business
             {"sessions", {"--limit", "\x1b"}, "--limit takes a whole number from 1 to 100, not \\x1b"},
             {"pr",
              {"--add-dir=/tmp"},
              "unknown flag --add-dir; it goes before the command: zelk --add-dir <path> pr"},
             {"ask", {"-c", "and why?"}, "unknown flag -c; use --resume last"},
             {"help", {"--anything"}, ""}}) {
        // The answer of find_command is dereferenced at once, so each case has to name a command
        // that the table has.
        EXPECT_EQ(flag_complaint(*find_command(c.command), c.words), c.complaint);
    }
}

}  // namespace
}  // namespace zelk::cli
