/*
 * Plays the terminal's part: packets and times are handed to a clipboard, and the requests, ends
 * and data that come out are compared. The tests cover an image read, a paste that is announced
 * and then fetched, and the deadlines. All times are plain numbers given by the test, so nothing
 * waits.
 */
#include "engine/tui/input/terminal_clipboard.h"

#include <gtest/gtest.h>

#include "base/text/base64.h"

using zelk::base64;
using Clipboard = zelk::tui::TerminalClipboard;
using End = Clipboard::End;

static void take(Clipboard& clipboard, std::initializer_list<std::string> packets, int64_t now = 0) {
    for (const std::string& packet : packets) clipboard.take_packet(packet, now);
}
// Both end at the semicolon, so a case only appends the payload in base64.
static const std::string kPng = "type=read:status=DATA:mime=" + base64("image/png") + ";";
static const std::string kOffer = "type=read:status=DATA:mime=" + base64(".") + ";";

TEST(TerminalClipboard, AnswersWhatWasAskedFor) {
    struct Case {
        std::vector<std::string> packets;
        End end;
        std::string data;
    };
    // Each packet's payload is decoded by itself, so "pic" and "ture" join to "picture". In the
    // last case the first OK looks like ours until the list shows that it was a paste's; the first
    // DONE then closes that paste, and the read goes on with the second OK.
    for (const Case& c : {
             Case{{"type=read:status=OK", kPng + base64("pic"), kPng + base64("ture"),
                   "type=read:status=DONE"},
                  End::data,
                  "picture"},
             Case{{"type=read:status=OK", "type=read:status=DONE"}, End::empty, ""},
             Case{{"type=read:status=EPERM"}, End::denied, ""},
             Case{{"type=read:status=ENOSYS"}, End::unsupported, ""},
             Case{{"type=read:status=OK", kPng + "no base64"}, End::malformed, ""},
             Case{{"status"}, End::malformed, ""},
             // A paste in between is another matter.
             Case{{"type=read:status=OK", kOffer + base64("text/plain"), "type=read:status=DONE",
                   "type=read:status=OK", kPng + base64("pic"), "type=read:status=DONE"},
                  End::data,
                  "pic"},
         }) {
        Clipboard clipboard;
        EXPECT_EQ(clipboard.ask_for_image(0), "\x1b[?5522$p\x1b]5522;type=read;aW1hZ2UvcG5n\x1b\\");
        clipboard.take_mode(true, 0);
        for (const std::string& packet : c.packets) clipboard.take_packet(packet, 0);
        auto found = clipboard.take_found();
        ASSERT_TRUE(found) << c.packets.back();
        EXPECT_EQ(found->end, c.end) << c.packets.back();
        EXPECT_EQ(found->data, c.data);
    }
}

TEST(TerminalClipboard, TellsOfPastesAndFetchesThem) {
    Clipboard clipboard;
    // The place and the password of the announcement must come back in the request below, with the
    // password encoded again.
    take(clipboard, {"type=read:status=OK:loc=primary:pw=" + base64("key"),
                     kOffer + base64("text/plain image/png"), "type=read:status=DONE"});
    auto paste = clipboard.take_paste();
    ASSERT_TRUE(paste);
    EXPECT_EQ(paste->types, "text/plain image/png");
    EXPECT_EQ(clipboard.fetch(*paste, Clipboard::Type::text, 4, 0),
              "\x1b]5522;type=read:loc=primary:pw=" + base64("key") +
                  ":name=UGFzdGUgZXZlbnQ=;dGV4dC9wbGFpbg==\x1b\\");
    // The text is 5 bytes where fetch() allowed 4, so the read ends before any DONE.
    take(clipboard, {"type=read:status=OK",
                     "type=read:status=DATA:mime=" + base64("text/plain") + ";" + base64("12345")});
    auto found = clipboard.take_found();
    ASSERT_TRUE(found);
    EXPECT_EQ(found->end, End::too_large);
    EXPECT_FALSE(clipboard.idle()) << "the rest of it is still to come";
    // The closing packet ends the discarding at once, without waiting for its deadline.
    take(clipboard, {"type=read:status=DONE"});
    EXPECT_TRUE(clipboard.idle());
}

TEST(TerminalClipboard, NeverWaitsForGood) {
    Clipboard clipboard;
    (void)clipboard.ask_for_image(0);
    // The question for the mode was asked at 0 and has 2000 ms, so 1999 is still too early.
    clipboard.pass_time(1999);
    EXPECT_FALSE(clipboard.take_found());
    clipboard.pass_time(2000);
    EXPECT_EQ(clipboard.take_found()->end, End::unsupported);
    // The offer begins at 3000 and its silence may last 5000 ms, to 8000. It has a password, so
    // its end is reported even without a list. Discarding then takes another 5000 ms, to 13000,
    // before the clipboard is idle.
    take(clipboard, {"type=read:status=OK:pw=" + base64("key")}, 3000);
    clipboard.pass_time(8000);
    EXPECT_EQ(clipboard.take_paste()->end, End::timed_out);
    clipboard.pass_time(13'000);
    EXPECT_TRUE(clipboard.idle());
}
