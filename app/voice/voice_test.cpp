/*
 * Tests the voice from its smallest parts up to the whole path. Cutting sound into utterances, the
 * sound clock, spoken text and the placing of dictated words are checked as plain calls, and the
 * desktop's voice against a script. `VoiceTest` opens the main window with a `SoundRoom` and goes
 * through listening, speaking, dictating and fetching the models with a Python worker. Its
 * callbacks only collect what they get; the tests wait for that with `soon`, which lets the window
 * go on working meanwhile.
 */
#include "app/voice/voice.h"

#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <functional>

#include "app/chat/dictation.h"
#include "app/state/backstage.h"
#include "app/state/composer.h"
#include "app/voice/saying.h"
#include "app/voice/spoken_text.h"
#include "app/voice/utterances.h"
#include "app/voice/voice_worker.h"
#include "app/window/window_test.h"
#include "base/net/http_server.h"
#include "tests/sound_room/sound_room.h"

namespace zelk::app {
namespace {

// `said` counts chunks. Four loud and ten quiet ones make 14: the closing pause belongs to an
// utterance, the quiet before it doesn't. Two loud chunks are too few and give nothing. In the
// third case 3 + 2 + 2 + 10 make 17, as a gap of two doesn't end it, and the last three come from
// `finish`.
TEST(Utterances, EndWithAPauseAndLeaveOutClicks) {
    struct Case {
        std::string_view sound;  // a chunk each: loud or quiet
        std::vector<size_t> said;
    };
    // An utterance is cut after 300 chunks of 40 ms. The one left over is as short as a click, so
    // `finish` gives nothing for it.
    const std::string longest(301, '#');                                                // 12 s and a click
    for (const Case& each : {Case{"  ####          ", {14}}, Case{"##          ", {}},  // a click
                             Case{"###  ##                   ###", {17, 3}},  // the last is taken at the end
                             Case{longest, {300}}}) {
        Utterances utterances;
        std::vector<size_t> said;
        const auto add = [&](const Samples& samples) {
            // `take` gives back empty samples as long as no utterance has ended.
            if (!samples.empty()) said.push_back(samples.size() / kHeardChunk);
        };
        for (char c : each.sound) add(utterances.take(Samples(kHeardChunk, c == '#' ? 1000 : 100)));
        add(utterances.finish());
        EXPECT_EQ(said, each.said) << each.sound;
    }
}

TEST(SoundClock, KnowsHowMuchIsStillToCome) {
    SoundClock clock;
    int64_t now = 100'000;
    // Hands over chunks at the given distance in ms, and tells how far the clock's sound lies
    // behind the present; 0 means that nothing is still to come.
    const auto hear = [&](int chunks, int64_t apart) {
        for (int i = 0; i < chunks; ++i) clock.take_chunk(now += apart);
        return now - clock.until();
    };
    EXPECT_EQ(hear(25, kChunkTime), 0);
    // One chunk of 40 ms leaves 960 of the 1000 ms, ten more leave 560. The next twenty hold 800
    // ms, more than is missing, and the clock has to stop at the present.
    now += 1000;  // the recorder stood still, and hands over what it has
    EXPECT_GT(hear(1, 0), 900);
    EXPECT_GT(hear(10, 0), 500);
    EXPECT_EQ(hear(20, 0), 0);
    // Now chunks come at their usual pace, so nothing catches up. Within 150 of them, 6 s, the
    // clock must have given up the lost second, or speech would seem to be still on its way for
    // good.
    now += 1000;  // this time it has lost that second
    EXPECT_GT(hear(1, 0), 900);
    EXPECT_LT(hear(150, kChunkTime), kChunkTime);
}

TEST(SpokenText, LeavesOutMarksAndCode) {
    struct Case {
        std::string reply, spoken;
    };
    for (const Case& each :
         {Case{"## Done\r\n\r\n- **two** files\n* `a.txt`\n", "Done two files a.txt"},
          Case{"Look:\n```sh\nrm -rf build\n```\nThat was __it__.", "Look: That was it."},
          Case{"```\nall code\n```", ""}, Case{std::string(500, 'a'), std::string(420, 'a')}}) {
        EXPECT_EQ(spoken_text(each.reply), each.spoken) << each.reply;
    }
    // The limit is 420 bytes, and each umlaut takes two. After the "a", 209 of them reach 419; the
    // next would be cut in half at 420.
    std::string umlauts = "a";
    for (int i = 0; i < 300; ++i) umlauts += "ä";
    EXPECT_EQ(spoken_text(umlauts).size(), 419);  // never half of one
}

// Selection and caret count bytes: "ä" is two long, so {4, 6} replaces it, and the caret after
// "say ö" is 6. Spaces are added only where words would touch, not before a full stop, not beside
// a space and not in Japanese. The caret stands right after the words, before a space that was
// added behind them.
TEST(Dictation, WordsArePartedAsTheLanguageAsks) {
    struct Case {
        std::string_view base;
        ui::TextRange selection;
        std::string_view words, language, text;
        size_t caret;
    };
    for (const Case& each :
         {Case{"", {0, 0}, "hello", "en", "hello", 5}, Case{"ab", {1, 1}, "x", "en", "a x b", 3},
          Case{"ab", {2, 2}, "x", "ja", "abx", 3}, Case{"see .", {4, 4}, "this", "en", "see this.", 8},
          Case{"say ä now", {4, 6}, "ö", "de", "say ö now", 6}, Case{"ä", {2, 2}, "ö", "de", "ä ö", 5}}) {
        const Dictated dictated = insert_dictated(each.base, each.selection, each.words, each.language);
        EXPECT_EQ(dictated.text, each.text);
        EXPECT_EQ(dictated.caret, each.caret) << each.text;
    }
}

class VoiceTest : public MainWindowTest {
protected:
    void SetUp() override {
        // The models must be in place before the window opens.
        room.install_models(home / ".zelk");
        open();
    }
    // The callbacks write into this object. Dropping the tasks first makes sure that none comes
    // while the window is taken down.
    void TearDown() override {
        task = {};
        speech = {};
        MainWindowTest::TearDown();
    }
    void hear() {
        task = listen({.language = "en",
                       .level = [this](float level) { loudest = std::max(loudest, level); },
                       .heard = [this](std::string words) { heard.push_back(std::move(words)); },
                       .ended = [this](Phrase why) { ended.emplace_back(why.english); }});
    }
    // Python and speech take their time where many tests run at once.
    bool soon(const std::function<bool()>& condition) {
        // A single `wait_for` gives up sooner than a loaded machine needs, so it is repeated until
        // 400 s have passed.
        for (const Deadline end = Deadline::in_ms(400'000); !end.passed();)
            if (window->wait_for(condition)) return true;
        return false;
    }
    bool listens() {
        // Levels begin at 0 and `loudest` at -1, so even the level of a silent chunk shows that
        // sound arrives. `hear` doesn't reset it: it tells about the first listening of a test
        // only.
        return soon([&] { return loudest >= 0; });
    }

    test::SoundRoom room{home};
    ui::Task task, speech;
    float loudest = -1;
    std::vector<std::string> heard, ended;
};

TEST_F(VoiceTest, UnderstandsEachSentenceAndNeverItself) {
    hear();
    ASSERT_TRUE(listens());
    EXPECT_TRUE(voice_state().listening);
    room.play("what is the weather");
    EXPECT_TRUE(soon([&] { return heard.size() == 1; }));
    EXPECT_GT(loudest, 0.1);

    bool over = false;
    // The listener is still at work while this sounds. Had it taken the words for a person's, they
    // would stand in `heard` at the end.
    speech = speak("write a letter", [&] { over = true; });
    EXPECT_TRUE(voice_state().speaking);
    EXPECT_TRUE(soon([&] { return over; }));
    EXPECT_FALSE(voice_state().speaking);
    // `over` isn't enough to wait for: what is heard while speech still counts as about is
    // dropped, and the next sentence would be lost with it.
    EXPECT_TRUE(soon([] { return !speech_is_about(monotonic_ms()); }));
    room.play("open the window");
    // Comes right after the sentence was played, which must still be understood; `ended` then
    // brings an empty phrase, as nothing went wrong.
    finish_listening();
    EXPECT_TRUE(soon([&] { return !ended.empty(); }));
    EXPECT_EQ(heard, (std::vector<std::string>{"what is the weather", "open the window"}));
    EXPECT_EQ(ended, std::vector<std::string>{""});
    // The sound files shared with the worker must be gone by now.
    for (const auto& file : std::filesystem::directory_iterator(home / ".zelk/cache"))
        EXPECT_FALSE(file.path().filename().string().starts_with("glide-")) << file.path();
}

// Everybody on the machine can see a program's arguments.
TEST(Speech, IsReadByTheDesktopsVoice) {
    const test::TempFolder folder;
    // Only this folder is on the PATH, so no other program can speak. The script gets by with what
    // the shell has built in.
    const test::TempEnvironment home("HOME", folder.path().c_str()), path("PATH", folder.path().c_str());
    folder.write("spd-say", "#!/bin/sh\nIFS= read -r words\necho \"$*: $words\" >\"$HOME/said\"\n");
    std::filesystem::permissions(folder / "spd-say", std::filesystem::perms::owner_all);
    say("!-!the wall\nhas ears", Cancel::never());
    // The words came through the input and not as arguments, which stand before the colon. The
    // line break became a space, or `read` would have stopped there. Of the two spaces after the
    // colon one is the script's; the other was sent, and keeps the line from beginning with `!-!`.
    EXPECT_EQ(folder.read("said"), "--wait --pipe-mode:  !-!the wall has ears\n");
}

TEST_F(VoiceTest, SaysWhyItEnded) {
    hear();
    ASSERT_TRUE(listens());
    room.pull_out();
    EXPECT_TRUE(soon([&] { return !ended.empty(); }));
    // One missing file is enough for the models to count as not installed, so the second attempt
    // ends with the other sentence.
    std::filesystem::remove(home / ".zelk/voice-env/voices-v1.0.bin");
    hear();
    EXPECT_TRUE(soon([&] { return ended.size() == 2; }));
    EXPECT_EQ(ended, (std::vector<std::string>{"Microphone disconnected or unavailable.",
                                               "Open Glide to install the local voice models first."}));
}

TEST_F(VoiceTest, DictatedWordsStandWhereTheCursorWas) {
    const auto text = [&] { return main->app.composer.text; };
    const auto dictate = [&] {
        EXPECT_TRUE(window->click("ib-dictate"));
        EXPECT_TRUE(voice_state().listening);
        // Its patience with the last words is no patience with Python.
        EXPECT_TRUE(ask_voice_worker(R"("cmd":"warmup","only":"stt")", std::chrono::minutes(5), {}));
    };
    window->type("Now , thanks");
    // Eight steps back from the end of 12 characters put the cursor at 4, between the space and
    // the comma. So the words need no further space on either side.
    for (int i = 0; i < 8; ++i) window->key("left");
    dictate();
    room.play("please stop now");
    // Enter ends the dictation but keeps what was just said; escape, further down, throws it away
    // and leaves the text as it was.
    window->key("enter");
    EXPECT_TRUE(soon([&] { return text() == "Now please stop now, thanks"; })) << text();
    dictate();
    room.play("hello world");
    window->key("escape");
    EXPECT_FALSE(dictates(*main));
    EXPECT_EQ(text(), "Now please stop now, thanks");
}

// What the window's card does, with Python and pip as they are.
TEST_F(VoiceTest, ModelsAreFetchedAndAFailureNamesItsStep) {
    // Takes away what `SetUp` installed, so that the setup begins from nothing.
    std::filesystem::remove_all(home / ".zelk/voice-env");
    room.offer_packages();
    std::atomic<bool> whole = false;
    const auto server = *http::Server::start([&](const http::ServerRequest& request, http::Responder& out) {
        // The first model arrives whole. Any other request is promised 1000 bytes and gets four,
        // so that download breaks off until `whole` is set.
        if (request.target == "/voice/kokoro-v1.0.onnx" || whole) return void(out.reply(200, {}, "a model"));
        out.raw("HTTP/1.1 200 OK\r\nContent-Length: 1000\r\n\r\nhalf");
    });
    const test::TempEnvironment address{"ZELK_TEST_MEDIA_SERVICES_URL",
                                        ("http://127.0.0.1:" + std::to_string(server->port())).c_str()};
    const auto fetched = [&] {
        install_voice_models();
        EXPECT_TRUE(voice_setup().running);
        EXPECT_TRUE(soon([] { return !voice_setup().running; }));
        // Joined, so that one comparison also shows that the other of the two is empty.
        return voice_setup().error.append(voice_setup().status.english);
    };
    EXPECT_EQ(fetched(), "Could not download Kokoro voices.");
    EXPECT_FALSE(voice_models_installed());
    // The half that did arrive must not stay behind.
    EXPECT_FALSE(std::filesystem::exists(home / ".zelk/voice-env/voices-v1.0.bin.part"));
    whole = true;
    EXPECT_EQ(fetched(), "Voice models ready");
    EXPECT_TRUE(voice_models_installed());
    hear();
    ASSERT_TRUE(listens());
    room.play("hello world");
    EXPECT_TRUE(soon([&] { return heard == std::vector<std::string>{"hello world"}; }));
}

}  // namespace
}  // namespace zelk::app
