#include "app/browser/browser.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <functional>

#include "app/browser/chromium.h"
#include "base/json/json.h"
#include "tests/temp_folder.h"

namespace zelk::app {
namespace {

// The installed browser itself.
class RealBrowser : public testing::Test {
protected:
    void SetUp() override {
        if (!Browser::is_installed()) GTEST_SKIP() << "needs Chromium";
    }
    std::shared_ptr<BrowserPage> shown(const std::string& file, const std::string& html, Reach reach) {
        auto page = browser.open(reach);
        page->resize(500, 400);
        page->open("file://" + home.write(file, html));
        EXPECT_TRUE(page->loaded(soon(), Cancel::never()));
        return page;
    }
    static Deadline soon() { return Deadline::in_ms(20'000); }
    static bool comes(const std::function<bool()>& condition) {
        for (const Deadline end = soon(); !end.passed(); ::usleep(2000))
            if (condition()) return true;
        return false;
    }

    test::TempFolder home;
    test::TempEnvironment state{"ZELK_HOME", home.path().c_str()};
    Browser browser{find_chromium()};
};

TEST_F(RealBrowser, ShowsAPageThatCanBeClickedScrolledAndAsked) {
    const auto page = shown("a.html", R"html(<title>Shop</title><h1>Cups</h1>
<button id="buy" style="position:absolute;left:10px;top:100px;width:80px;height:30px"
  onclick="alert('sold');document.body.style.background='rgb(0,0,255)';throw new Error('no stock')">Buy</button>
<div style="height:3000px"></div>)html",
                            Reach::nothing);
    ASSERT_TRUE(comes([&] { return page->now()->picture.width() == 500; }));
    const auto summary = json::Document::parse(*page->summary(soon(), Cancel::never()));
    EXPECT_EQ((*summary)["title"].text(), "Shop");
    EXPECT_EQ((*summary)["headings"][0].text(), "Cups");

    page->click(20, 110);
    EXPECT_TRUE(comes([&] { return page->now()->errors == 1; }));
    const auto now = page->now();
    ASSERT_EQ(now->console.size(), 2U);
    EXPECT_EQ(now->console[0], "[warn] alert was dismissed: sold");
    EXPECT_EQ(now->console[1], "[error] Uncaught Error: no stock (a.html:3)");

    page->inspect(true);
    page->click(20, 110);
    std::string picked;
    EXPECT_TRUE(comes([&] { return !(picked = page->take_picked()).empty(); }));
    EXPECT_EQ(picked, R"({"selector":"button#buy","text":"Buy"})");
    EXPECT_FALSE(page->now()->inspecting);

    const auto png = page->png(soon(), Cancel::never());
    ASSERT_TRUE(png);
    EXPECT_EQ(ui::Image::decode(*png)->width(), 500);
}

}  // namespace
}  // namespace zelk::app
