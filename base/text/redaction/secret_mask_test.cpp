/*
 * Runs texts through SecretMask and compares what mask and mask_rows leave of them. Some cases
 * call learn first, so that a value is found again without its name or in part; others use an
 * empty mask, which still finds what shows by itself, is broken over lines or stands below a
 * label. The last ones hold the limits on time and on the number of secrets.
 */
#include "base/text/redaction/secret_mask.h"

#include <gtest/gtest.h>

#include <ctime>

#include "base/text/base64.h"
#include "base/text/cut.h"

namespace zelk {
namespace {

// With 41 characters, its halves and the rows of 14, 14 and 13 below are each longer than the
// eight bytes that make a known piece.
const std::string kKey = "sk-proj-Zq8vT3nXw7Lk2Pf9Rb4Yc6Hd1Jm5Sg0Ae";

TEST(SecretMask, KnowsASecretWhereverItStands) {
    SecretMask mask;
    mask.learn("export OPENAI_API_KEY=" + kKey);
    const std::string half = kKey.substr(0, 20), rest = kKey.substr(20);
    // "me:" fills one base64 group of three bytes and "you:" runs into a second, so the key is
    // encoded from two different offsets.
    for (const std::string& text : {
             "the value is " + kKey + " they say",   // without the name that gave it away
             "  │ " + half + "\n  │ " + rest,        // broken by a frame
             "\x1b[31m" + half + "\x1b[32m" + rest,  // in two colours
             R"({"out":"\u001b[32m)" + half + R"(\u001b[0m)" + rest + "\"}",  // the same, written out
             R"({"out":"a\n)" + half + R"(\n)" + rest + R"(\nb"})", "Basic " + base64("me:" + kKey),
             "Basic " + base64("you:" + kKey),
             "it ends in " + kKey.substr(kKey.size() - 12),  // a part of it
         }) {
        const std::string masked = mask.mask(text);
        // No ten characters in a row may survive, wherever in the key they begin.
        for (size_t at = 0; at + 10 <= kKey.size(); ++at)
            EXPECT_FALSE(masked.contains(kKey.substr(at, 10))) << masked;
        EXPECT_TRUE(masked.contains("[redacted]")) << masked;
    }
    EXPECT_EQ(mask.mask("nothing\nto hide"), "nothing\nto hide");

    std::vector<std::string> rows{"  key: " + kKey.substr(0, 14) + "  ", "  " + kKey.substr(14, 14),
                                  "  " + kKey.substr(28) + " end"};
    mask.mask_rows(rows);
    EXPECT_EQ(rows, (std::vector<std::string>{"  key: [redacted]", "  [redacted]", "  [redacted] end"}));
    // Joined, the rows read "...Aepassword: hunter2", so the key's range takes in "password:" as
    // well. The word behind it is found only because each row is also searched by itself.
    rows = {"token: " + kKey, "password: hunter2"};
    mask.mask_rows(rows);
    EXPECT_EQ(rows, (std::vector<std::string>{"token: [redacted]", "[redacted] [redacted]"}));
}

TEST(SecretMask, FindsWhatIsBrokenWithoutKnowingIt) {
    const std::string half = kKey.substr(0, 20), rest = kKey.substr(20);
    const SecretMask mask;
    EXPECT_EQ(mask.mask(R"({"out":"a \u001b[32m)" + half + R"(\x1B[1;31m)" + rest + "\"}"),
              R"({"out":"a [redacted]"})");
    EXPECT_EQ(mask.mask(R"({"out":"a\\n)" + half + R"(\\n)" + rest + R"(\\n"})"),
              R"({"out":"a\\n[redacted]\\n"})");
    EXPECT_EQ(mask.mask(R"(C:\new\name \e \)"), R"(C:\new\name \e \)");
}

TEST(SecretMask, SplitsNoCharacter) {
    SecretMask mask;
    mask.learn("PASSWORD=schlüsselbärte");
    // ö begins with the same byte as ä, and ļ ends with the same byte as ü. The match would stop
    // inside these characters, so it is widened to take them whole.
    EXPECT_EQ(mask.mask("schlüsselbö, ,ļsselbärte"), "[redacted], ,[redacted]");
}

TEST(SecretMask, FindsAValueBelowItsLabel) {
    const SecretMask mask;
    // The value goes on into the next line as long as its word reaches the line end; "more" is
    // followed by a blank, so "it" stays.
    EXPECT_EQ(mask.mask("PASSWORD=\nhunter2!abc\nmore of\nit"), "PASSWORD=\n[redacted]\n[redacted] of\nit");
    EXPECT_EQ(mask.mask("a\n │ api_key: \r\n │   hunter2, he said"),
              "a\n │ api_key: \n │   [redacted], he said");
    EXPECT_EQ(mask.mask(R"({"out":"db_password:\n  hunter2\n"})"),
              R"({"out":"db_password:\n  [redacted]\n"})");
    // A line below that is an assignment of its own is not the value of the label above.
    EXPECT_EQ(mask.mask("TOKEN=\nDB_PASSWORD=hunter2"), "TOKEN=\nDB_PASSWORD=[redacted]");
    EXPECT_EQ(mask.mask("The files:\nhunter2"), "The files:\nhunter2");
    const std::string line(300, 'x');
    // Before each line the bytes hidden so far are compared with 512: 0 and 300 pass, 600 does
    // not, so the third line stays.
    EXPECT_EQ(mask.mask("SECRET=\n" + line + "\n" + line + "\n" + line),
              "SECRET=\n[redacted]\n[redacted]\n" + line);
}

// What repeats itself in one long line must not be read from its beginning again and again.
TEST(SecretMask, IsThroughALongLineSoon) {
    // Processor time, not time on the wall.
    const std::clock_t start = std::clock();  // the machine may have much else to do
    for (std::string_view part : {"-----BEGIN ", "eyJ.", "\\", " --a b", " -p", "x://a@b",
                                  R"(\"token\":\"\",)", "&key=a", "sk-", "authorization: <"}) {
        std::string line;
        while (line.size() < 1 << 20) line += part;
        EXPECT_FALSE(SecretMask().mask(line).empty());
    }
    EXPECT_LT(std::clock() - start, 60 * CLOCKS_PER_SEC);
}

TEST(SecretMask, VouchesForNothingWhenThereAreTooMany) {
    std::string text;
    // One more than the 1024 that a mask holds. Thereafter mask gives up this text as a whole, and
    // mask_rows hides each row that is not empty.
    for (int i = 0; i < 1025; ++i) text += "password=\"secret-number-" + std::to_string(100'000 + i) + "\"\n";
    SecretMask mask;
    mask.learn(text);
    EXPECT_EQ(mask.mask(text), "[redacted]");
    std::vector<std::string> rows{"anything", ""};
    mask.mask_rows(rows);
    EXPECT_EQ(rows, (std::vector<std::string>{"[redacted]", ""}));
}

}  // namespace
}  // namespace zelk
