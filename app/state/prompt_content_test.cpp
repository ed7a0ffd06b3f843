/*
 * Checks that drafts become the right parts and shown text, that stored text turns back into what
 * was shown, and that pictures fit the limits. Two further tests cover how typed addresses are
 * completed and how a site's icon is kept. Files are made in temporary folders and the icon comes
 * from a local test server, so no outside site is needed.
 */
#include "app/state/prompt_content.h"

#include <gtest/gtest.h>

#include <QImage>
#include <random>

#include "app/state/links.h"
#include "app/state/site_icons.h"
#include "base/files/file.h"
#include "base/json/json.h"
#include "base/text/base64.h"
#include "tests/model_server/model_server.h"
#include "tests/temp_folder.h"

namespace zelk::app {
namespace {

TEST(PromptContent, CarriesChipsTextAndFiles) {
    test::TempFolder home;
    home.write("notes.txt", "x");
    // "/plans" is close to a mode but isn't one. It shows up in the text and sends no part, so
    // there are four parts: mode, skill, text and file.
    const DraftParts draft{.chips = {"/plan", "$review-it", "/plans"},
                           .attached_paths = {home / "notes.txt"}};
    auto prompt = prompt_content("go", draft);
    ASSERT_TRUE(prompt);
    EXPECT_EQ(prompt->text, "/plan $review-it /plans go\n📎 notes.txt");
    auto parts = json::Document::parse(prompt->content);
    ASSERT_TRUE(parts && parts->root().size() == 4) << prompt->content;
    EXPECT_TRUE(parts->root()[0]["text"].text().starts_with("Mode: /plan — "));
    EXPECT_TRUE(parts->root()[1]["text"].text().contains("`review-it`"));
    EXPECT_EQ(parts->root()[2]["text"].text(), "go");
    EXPECT_EQ(parts->root()[3]["resource"]["uri"].text(), home / "notes.txt");

    // When the task is opened again, it looks as it did.
    std::string kept;
    // Puts the parts together as the stored text that shown_prompt reads: an attachment becomes a
    // "File: " line followed by its words.
    for (json::Value part : parts->root().items()) {
        json::Value file = part["resource"];
        if (file) kept.append("File: ").append(file["uri"].text()).append("\n").append(file["text"].text());
        if (!file) kept.append(part["text"].text()).append("\n");
    }
    // "/plans" is missing now, because it never had a part to be recovered from.
    EXPECT_EQ(shown_prompt(kept), "/plan $review-it go\n📎 notes.txt");
    // The second line isn't an attachment's wording, so neither line is changed.
    EXPECT_EQ(shown_prompt("File: a\nMode: fast"), "File: a\nMode: fast") << "somebody wrote this";
}

// The line break and the invisible tag letter are written out as codes, while the joiner inside
// the Persian word stays, as it belongs to the spelling. No such file exists on disk: attachments
// of this kind are not opened.
TEST(PromptContent, NamesOfFilesSayNoMoreThanIsSeen) {
    const std::string path = "/home/a\nb\U000e0049 می\u200cخواهم.txt";
    const auto prompt = prompt_content("", {.attached_paths = {path}});
    ASSERT_TRUE(prompt);
    EXPECT_EQ(prompt->text, "📎 a\\x0ab\\u{e0049} می\u200cخواهم.txt");
    const auto parts = json::Document::parse(prompt->content);
    const json::Value file = parts->root()[0]["resource"];
    EXPECT_EQ(file["uri"].text(), path) << "the engine finds it";
    EXPECT_TRUE(file["text"].text().starts_with("Attached file: a\\x0ab\\u{e0049} می"));
}

TEST(Links, AreCompletedAsTheyWereMeant) {
    for (auto [typed, meant] : {std::pair{" :3000 ", "http://localhost:3000"},
                                {"3000", "http://localhost:3000"},
                                {"0.0.0.0:8080/a", "http://localhost:8080/a"},
                                {"https://0.0.0.0", "https://localhost"},
                                {"0.0.0.0.example.org", "https://0.0.0.0.example.org"},
                                {"localhost:1", "http://localhost:1"},
                                {"[::1]", "http://[::1]"},
                                {"/tmp/a b", "file:///tmp/a b"},
                                {"abc", "https://abc"},
                                {":a", "https://:a"},
                                {" ", ""}})
        EXPECT_EQ(full_address(typed), meant);
}

TEST(Links, KeepTheIconOfASiteThatWasOpened) {
    test::TempFolder home;
    test::TempEnvironment home_variable{"HOME", home.path().c_str()}, state_variable{"ZELK_HOME", nullptr};
    test::ModelServer site{std::vector<test::ModelAnswer>()};
    int asked = 0;
    site.serve("/favicon.ico", [&](const http::ServerRequest&, http::Responder& out) {
        ++asked;
        // The length is given because the bytes begin with zeros, where a plain C string would
        // end.
        out.reply(200, {}, std::string_view("\0\0\1\0icon", 8));
    });
    const std::string address = site.url("/a?b"), path = site_icon_path(address);
    // The second round has to be answered by the icon that the first one kept, so the server is
    // asked once.
    for (int i = 0; i < 2; ++i) fetch_site_icon(address, Cancel::never());
    EXPECT_EQ(read_file(path, 100).value_or("").size(), 8u);
    EXPECT_EQ(asked, 1);
    EXPECT_EQ(site_icon_path("https://../../x"), site_icon_path("https://..")) << "only the host counts";
    // An address without a host has no place for an icon.
    EXPECT_EQ(site_icon_path("mailto:a@b"), "");
}

// Whatever a camera makes: the engine takes it.
TEST(PromptContent, MakesPicturesFitForTheEngine) {
    test::TempFolder home;
    // Noise hardly compresses, so the files come out large. The generator has its default seed,
    // which gives the same picture on each run.
    QImage noise(2600, 2000, QImage::Format_RGB32);
    std::minstd_rand random;
    for (int y = 0; y < noise.height(); ++y)
        for (int x = 0; x < noise.width(); ++x) noise.setPixel(x, y, static_cast<uint>(random()));
    ASSERT_TRUE(noise.save(QString::fromStdString(home / "photo.jpg"), "JPEG", 90));
    ASSERT_TRUE(noise.copy(0, 0, 40, 30).save(QString::fromStdString(home / "small.bmp"), "BMP"));
    home.write("broken.png", "no picture");
    // The BMP is no photograph and small, so it goes as a PNG; the photo stays a JPEG, whether
    // whole or scaled down.
    for (auto [name, type] : {std::pair{"photo.jpg", "image/jpeg"}, {"small.bmp", "image/png"}}) {
        auto prompt = prompt_content("", {.attached_paths = {home / name}});
        ASSERT_TRUE(prompt) << prompt.error().text;
        auto parts = json::Document::parse(prompt->content);
        ASSERT_TRUE(parts);
        EXPECT_EQ(parts->root()[0]["mimeType"].text(), type);
        // Measured after decoding, since kMostImageBytes, repeated here as a number, limits the
        // picture's bytes and not its base64 text.
        EXPECT_LE(from_base64(parts->root()[0]["data"].text())->size(), 3932160u);
        EXPECT_EQ(prompt->text, "![Image](" + (home / name) + ")");
    }
    // A camera's photos go as they are, but together they still have to be one message.
    ASSERT_TRUE(noise.copy(0, 0, 1800, 1600).save(QString::fromStdString(home / "a.jpg"), "JPEG", 90));
    const size_t whole = read_file(home / "a.jpg", 8 << 20)->size();
    for (size_t photos : {1, 3, 12}) {
        // The inner braces make a list that holds the same path as many times as photos says.
        auto prompt = prompt_content("", {.attached_paths = {photos, home / "a.jpg"}});
        ASSERT_TRUE(prompt) << prompt.error().text;
        // 15 << 19 is 7,864,320 bytes, 7.5 MiB, for the whole message with its base64 and JSON.
        EXPECT_LT(prompt->content.size(), 15u << 19) << photos;
        if (photos == 1) {
            // Base64 adds a third, so a photo that went unchanged makes the message longer than
            // the file.
            EXPECT_GT(prompt->content.size(), whole);
        }
    }
    // The ending makes it an image, but the bytes can't be decoded. The error gives the file's
    // name without its folder.
    auto refused = prompt_content("", {.attached_paths = {home / "broken.png"}});
    ASSERT_FALSE(refused);
    EXPECT_TRUE(refused.error().text.starts_with("Could not decode image broken.png: "))
        << refused.error().text;
    EXPECT_FALSE(prompt_content("", {.attached_paths = {home / "gone.png"}}));
}

}  // namespace
}  // namespace zelk::app
