/*
 * Runs lists of words through the reader and compares what it gave, written out as one string.
 * read() follows the order a caller needs: items until there are none, then the problem, then the
 * position.
 */
#include "base/text/flags.h"

#include <gtest/gtest.h>

#include <vector>

namespace zelk {
namespace {

// --yolo and --fist lie close to mistyped words and must still not be suggested; the row "--" is
// one the reader has to pass over.
constexpr FlagSpec kFlags[] = {{.form = "--model <id>"},
                               {.form = "--fast"},
                               {.form = "-r"},
                               {.form = "--yolo"},
                               {.form = "--fist", .hidden = true},
                               {.form = "--id <id>", .use_instead = "use --model"},
                               {.form = "--"}};

// "--model=x y | what was left" or the problem
std::string read(std::vector<std::string> words, FlagReader::Mode mode = FlagReader::Mode::all) {
    // The reader keeps views into words, which is a copy of its own and lives until the text is
    // built.
    FlagReader reader(kFlags, words, mode);
    std::string seen;
    while (auto item = reader.next()) {
        seen += std::string(item->flag) + "(" + std::string(item->value) + ") ";
    }
    // A problem replaces the items read before it.
    if (reader.problem()) return problem_text(*reader.problem());
    return seen + std::to_string(words.size() - reader.position()) + " left";
}

TEST(Flags, AreReadInEveryForm) {
    using Mode = FlagReader::Mode;
    struct Case {
        std::vector<std::string> words;
        std::string seen;
        Mode mode = Mode::all;
    };
    // "--model=" brings its own empty value, so -r after it is a flag, while a bare --model takes
    // the next word even if that is --fast. Of "--", "a", "--fast", "--" the first vanishes and
    // three plain words remain. In leading mode "ask" ends the reading without being used up: 3
    // words less position 1 leaves 2.
    for (const Case& c : std::vector<Case>{
             {{"--model", "x", "hello", ""}, "--model(x) (hello) () 0 left"},
             {{"--model=", "-r"}, "--model() -r() 0 left"},
             {{"--model", "--fast"}, "--model(--fast) 0 left"},
             {{"--", "a", "--fast", "--"}, "(a) (--fast) (--) 0 left"},
             {{"--model"}, "--model needs a value"},
             {{"--fast=1"}, "--fast doesn't take a value"},
             {{"--id", "7"}, "--id was removed; use --model"},
             {{"--modle"}, "unknown flag --modle (did you mean --model?)"},
             {{"--fisty"}, "unknown flag --fisty (did you mean --fast?)"},  // not the hidden one
             {{"--polo"}, "unknown flag --polo"},  // nothing that switches checks off
             {{"--\x1b[2J"}, "unknown flag --\\x1b[2J"},
             {{"- list them\n- count them"},
              "unknown flag - list them - count them; text that begins with \"-\" goes after --"},
             {{"-5"}, "unknown flag -5 (did you mean -r?)"},
             {{"--fast", "ask", "--json"}, "--fast() 2 left", Mode::leading},
             {{"--fast", "--json"}, "--fast() 1 left", Mode::leading}}) {
        EXPECT_EQ(read(c.words, c.mode), c.seen);
    }
}

}  // namespace
}  // namespace zelk
