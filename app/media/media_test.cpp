/*
 * Tests how media is made, fetched and shown, from a request for a picture to a film played in the
 * viewer. The fixture puts a local server's address in the environment, so requests for providers
 * end there; last() then gives back what was sent and asked() how many requests came. Some tests
 * call the functions directly. Others give the model a ready answer, open the window, say
 * something and look at the elements by their ids.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>

#include "app/folios/folios_tab.h"
#include "app/media/media_request.h"
#include "app/media/posters.h"
#include "app/media/video_frames.h"
#include "app/media/web_pictures.h"
#include "app/window/window_test.h"
#include "base/net/url.h"
#include "base/process/child.h"
#include "tests/media_server.h"

namespace zelk::app {
namespace {

// The server is declared before the environment entries because members are built in that order
// and the first entry needs its address.
class MediaTest : public MainWindowTest {
protected:
    // Folds the answer and the error's text into one string, so that a table row can expect
    // either. The input must be valid JSON, since the parsed document is used unchecked. The store
    // is opened at the first call and kept for later ones in the same test.
    std::string ask(std::string input, std::string chat_model = {}) {
        if (!store) store = background::AppStore::open(home / ".zelk");
        auto parsed = json::Document::parse(std::move(input));
        auto made = run_media_request({parsed->root(), home / "work", std::move(chat_model), *store}, {});
        return made ? *made : made.error().text;
    }
    // A film of so many seconds.
    std::string film(const std::string& name, const std::string& seconds) {
        (void)home.write("work/" + name, "");
        // The empty file written just before is why -y is given: without it ffmpeg would not
        // simply overwrite it. At 30 pictures a second, "0.5" makes a film of 15.
        auto made = run({.argv = {"ffmpeg", "-y", "-v", "error", "-f", "lavfi", "-i",
                                  "testsrc=size=320x180:rate=30:duration=" + seconds, "-c:v", "mjpeg",
                                  home / "work" + "/" + name}},
                        {.deadline = Deadline::in_ms(60'000)});
        // An ASSERT can't stand here, as it returns nothing and this method returns a string.
        EXPECT_TRUE(made && made->end.ok()) << (made ? made->err : "");
        return home / "work" + "/" + name;
    }
    // Four bytes a pixel, all 0x7f. The factors are widened to size_t before they are multiplied,
    // so a large picture can't overflow an int.
    std::string picture(int width, int height) {
        return ui::Image::from_bgra(width, height, std::string(size_t(width) * size_t(height) * 4, '\x7f'))
            .png();
    }

    test::MediaServer server;
    test::TempEnvironment services{"ZELK_TEST_MEDIA_SERVICES_URL", server.address().c_str()},
        openai{"OPENAI_API_KEY", "o-key"}, xai{"XAI_API_KEY", "x-key"}, router{"OPENROUTER_API_KEY", nullptr};
    const std::string notes = home.write("work/notes.txt", "");
};

// Runs every row through ask() against the same server and folder, then looks at the files that
// the rows together have left.
TEST_F(MediaTest, PicturesAndSpeechAreMadeByWhoeverHasAKey) {
    struct Case {
        std::string input, chat_model;
        // What the answer and the server's last request must contain. An empty text is contained
        // in anything, so a row with an empty second one checks nothing about the request.
        std::string_view answer, asked;
    };
    // The part of a model's name before the slash picks the provider and the rest is sent:
    // "grok/imagine" goes to xai as "imagine". The row with a blank prompt also has a bad modality
    // and expects the complaint about the prompt, which fixes the order of the checks. "-hello"
    // begins like a command line option but must be spoken.
    const Case cases[] = {
        {R"({"prompt":" A cat, on a mat! "})", "local/tiny",
         R"("provider":"openai","model":"gpt-image-1","path":)",
         "/openai/v1/images/generations\nBearer o-key\n"
         R"({"model":"gpt-image-1","prompt":"A cat, on a mat!","size":"1024x1024","n":1})"},
        {R"({"prompt":"x","model":"grok/imagine","size":"9"})", "", R"("provider":"grok")",
         "/xai/v1/images/generations\nBearer x-key\n"
         R"({"model":"imagine","prompt":"x","n":1,"response_format":"b64_json"})"},
        {R"({"prompt":"refuse me"})", "", "Image provider error (openai/gpt-image-1): No such thing.", ""},
        {R"({"prompt":"x","model":"openrouter/a/b"})", "", "No connected image generator for openrouter/a/b.",
         ""},
        {R"({"prompt":"x","model":"anthropic/a"})", "", "No connected image generator", ""},
        {R"({"prompt":"  ","modality":"Image"})", "", "Provide a non-empty prompt for media_generate.", ""},
        {R"({"prompt":"x","modality":"Image"})", "", "Unsupported media modality 'Image'.", ""},
        {R"({"prompt":"x","modality":"video","model":"veo"})", "", "requires an API key for 'unknown'", ""},
        {R"({"prompt":"hi","modality":"audio","model":"openai/tts"})", "",
         R"("provider":"openai","model":"tts")", R"({"model":"tts","input":"hi","voice":"alloy"})"},
        {R"({"prompt":"-hello","modality":"audio"})", "", R"("provider":"espeak-ng","path":)", ""}};
    for (const Case& each : cases) {
        const std::string answer = ask(each.input, each.chat_model);
        EXPECT_TRUE(answer.contains(each.answer)) << each.input << answer;
        EXPECT_TRUE(server.last().contains(each.asked)) << server.last();
    }
    std::vector<std::string> files;
    for (const auto& file : std::filesystem::directory_iterator(home / "work/.zelk-media"))
        files.push_back(file.path().extension());
    // A directory is listed in no fixed order. The two pictures, the mp3 and the wav come from the
    // four rows that succeed; refused ones leave no file.
    std::ranges::sort(files);
    EXPECT_EQ(files, (std::vector<std::string>{".mp3", ".png", ".png", ".wav"}));
    // The comma and the space after it each become a dash, hence two in a row. Only the beginning
    // is compared, as more follows it in the name.
    EXPECT_TRUE(artifact_file_name("A cat, on a mat!", "png").starts_with("a-cat--on-a-mat-"));

    // Both answers carry the path of their file, so equal answers would mean one path for two
    // pictures.
    EXPECT_NE(ask(R"({"prompt":"x"})"), ask(R"({"prompt":"x"})")) << "one has taken the other's place";

    // A link in a repository leads no file elsewhere.
    std::filesystem::remove_all(home / "work/.zelk-media");
    // The real folder had to go first, as a link can't be made where something already stands.
    std::filesystem::create_directory_symlink(home.path(), home / "work/.zelk-media");
    EXPECT_TRUE(ask(R"({"prompt":"x"})").starts_with("Failed to write image: "));
}

TEST_F(MediaTest, AnswersShowPicturesOfTheWebWhenAPersonWantsThem) {
    server.picture = picture(100, 50);
    connect_provider();
    model.add({.text = "Look:\n\n![chart](" + server.address() + "/picture)"});
    open();
    say("show me");
    EXPECT_TRUE(sees("img-a1-1", "Show the image from 127.0.0.1"));
    // Nothing may be fetched before the click; so far there is only an offer to show the picture.
    EXPECT_EQ(server.asked(), 0);
    ASSERT_TRUE(window->wait_for([&] { return !current_thread(main->app)->running; }));
    ASSERT_TRUE(window->click("img-a1-1"));
    // The label goes away once the picture has taken its place.
    EXPECT_TRUE(window->wait_for([&] { return window->text_of("img-a1-1").empty(); }))
        << window->text_of("img-a1-1");
    EXPECT_EQ(server.asked(), 1);
    // The same element now opens the viewer instead of fetching again.
    ASSERT_TRUE(window->click("img-a1-1"));
    EXPECT_NE(window->find("mv-picture"), nullptr);
    window->key("escape");
    EXPECT_EQ(window->find("media-viewer"), nullptr);

    // What a search of ours has found can't carry anything.
    EXPECT_TRUE(ask(R"({"prompt":"a cat","modality":"image_search"})")
                    .contains(R"({"images":[{"title":"File:A.png","preview":")" + server.address()));
    EXPECT_TRUE(is_found_picture(server.address() + "/picture"));
}

TEST_F(MediaTest, PicturesAreReadAsTheyComeNear) {
    std::string text;
    // Thirty pictures make the text long enough for the last one to start out of view.
    for (int i = 1; i <= 30; ++i) {
        home.write(fmt::format("work/{}.png", i), picture(300, 200));
        text += fmt::format("![chart]({}.png)\n\n", i);
    }
    connect_provider();
    model.add({.text = "Written."});
    open();
    say("a plan");
    EXPECT_TRUE(sees("transcript", "Written."));
    (void)save_folio(main->app.current_thread_id, "", "Plan", "markdown", text);
    main.update([&](MainWindow& in, Cx& cx) {
        refresh_folios(in, cx, {});
        open_folio(in, cx, "plan");
    });
    // A card without children has its place in the text but no picture yet.
    auto shows = [&](int i) {
        const ui::Element* card = window->find(fmt::format("img-folio-plan-{}", i));
        return card && !card->children.empty();
    };
    ASSERT_TRUE(window->wait_for([&] { return shows(1); })) << window->text_of("fl-body");
    EXPECT_FALSE(shows(30));
    // The box is measured after the slide, otherwise the wheel could be turned at a place the list
    // has left.
    window->pass_time(std::chrono::milliseconds(500));  // the panel slides in
    const ui::Box list = *window->box_of("fl-body");
    // Far more than the list is long, so it stops at its end.
    window->wheel({list.x + 20, list.y + 20}, {}, {0, -1'000'000});
    // If the last card were still below, waiting for its picture would prove nothing.
    ASSERT_LT(window->box_of("img-folio-plan-30")->y, 700);
    EXPECT_TRUE(window->wait_for([&] { return shows(30); }));
}

TEST_F(MediaTest, APictureThatCannotBeShownSaysSo) {
    // Sixty bytes keep the PNG signature and header, 33 bytes together, but not the whole file.
    home.write("work/bad.png", picture(10, 10).substr(0, 60));
    connect_provider();
    model.add({.text = "Look:\n\n![chart](bad.png)"});
    open();
    say("show me");
    EXPECT_TRUE(sees("img-a1-1", "bad.png  ·  Unsupported or oversized image"));
}

TEST_F(MediaTest, WebPicturesHaveTheirLimits) {
    // Gives the size of the loaded picture or the error's text, so that both kinds of outcome
    // compare as strings.
    auto load = [&](std::string content, const std::string& path = "/picture") {
        server.picture = std::move(content);
        auto loaded = load_web_picture(server.address() + path, {});
        return loaded ? std::to_string(loaded->width()) + "x" + std::to_string(loaded->height())
                      : loaded.error().text;
    };
    EXPECT_EQ(load(picture(100, 50)), "100x50");
    // Scaled down to 520 on the longest side, while the smaller one above keeps its size.
    EXPECT_EQ(load(picture(2000, 2000)), "520x520");
    // This has 50,000 pixels against the 4,000,000 of the one before, so it is the long side that
    // is refused, not the area.
    EXPECT_EQ(load(picture(5000, 10)), "Unsupported or oversized image");
    EXPECT_EQ(load("<svg xmlns='http://www.w3.org/2000/svg'/>"), "Invalid image");
    EXPECT_EQ(load(""), "Image unavailable");
    // One byte over 12,582,912. The content is no picture either, yet the error names the size.
    EXPECT_EQ(load(std::string((12 << 20) + 1, 'x')), "Image too large (12 MB limit)");
    EXPECT_EQ(load("", "/again"), "Image unavailable");
    EXPECT_EQ(load("", "/none"), "Image unavailable");
}

TEST_F(MediaTest, FilmsPlayOverTheWholeWindow) {
    const std::string path = film("a b.mov", "0.5"), broken = home.write("work/broken.mp4", "no film");
    EXPECT_TRUE(make_poster(path, poster_path(path), {}));  // shorter than a second
    EXPECT_FALSE(make_poster(broken, poster_path(broken), {}));
    connect_provider();
    model.add({.text = "Two films."});
    open();
    ASSERT_TRUE(window->wait_for([&] { return window->find("composer") != nullptr; }));
    window->drop({700, 400}, {path, broken});
    say("what is this?");
    EXPECT_TRUE(sees("a-1", "Two films."));
    ASSERT_TRUE(window->wait_for([&] { return !current_thread(main->app)->running; }));
    ASSERT_TRUE(window->click("um-0-0"));
    EXPECT_TRUE(sees("media-viewer", "a b.mov 1 / 2"));
    // The frame has to be the first child; before one has come, that place is empty or holds the
    // play badge.
    auto has_frame = [&] {
        const ui::Element* area = window->find("mv-video");
        return area && !area->children.empty() && area->children[0].shows<ui::Picture>();
    };
    EXPECT_TRUE(window->wait_for(has_frame));
    // Its last picture stays.
    EXPECT_TRUE(window->wait_for([&] { return window->find("mv-video")->children.size() == 2; }));
    EXPECT_TRUE(has_frame());
    window->key("right");
    EXPECT_TRUE(sees("media-viewer", "This video format can't be played here."));
    // From the second of two items the step goes around to the first.
    window->key("right");
    EXPECT_TRUE(sees("media-viewer", "1 / 2"));
    // The close button is tried only if the backdrop can't be clicked.
    ASSERT_TRUE(window->click("mv-backdrop") || window->click("mv-close"));
    EXPECT_EQ(window->find("media-viewer"), nullptr);
}

}  // namespace
}  // namespace zelk::app
