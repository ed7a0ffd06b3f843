// The page of what is remembered, by clicks.
#include "app/state/page.h"
#include "app/window/window_test.h"
#include "background/notes/memories.h"

namespace zelk::app {
namespace {

// Each test calls open_memories first: it connects a provider, opens the window, then puts the
// settings page into the app's state and notifies the window. An ASSERT that fails inside a helper
// ends just that helper, not the test that called it.
class MemoryPageTest : public MainWindowTest {
protected:
    void open_memories() {
        connect_provider();
        open();
        window->resize(1000, 1400);
        main.update([&](MainWindow& in, Cx& cx) {
            show_page(in.app, {Page::Kind::settings, "memory"});
            cx.notify();
        });
        ASSERT_TRUE(sees("settings-page", "Nothing learned about this project yet."));
    }
    // Selecting all first makes the new words replace whatever the field still holds, such as the
    // refused token before "Likes tea".
    void add(const std::string& content) {
        ASSERT_TRUE(window->click("mem-field"));
        window->key("ctrl-a");
        window->type(content);
        window->key("enter");
    }
    std::string page() { return window->text_of("settings-page"); }
    background::MemoryRecord first() { return store->in_database(background::load_memories)->at(0); }
};

TEST_F(MemoryPageTest, AddsEditsAndTakesBackADeletion) {
    open_memories();
    add("use ghp_0123");
    ASSERT_TRUE(sees("settings-page", "Refused to store sensitive secret, API key, or token in memory."));
    add("Likes tea");
    ASSERT_TRUE(sees("mem-row/1", "Learned just now"));
    EXPECT_FALSE(page().contains("Refused"));
    EXPECT_EQ(first().project_path, home.path());

    ASSERT_TRUE(window->click("mem-text/1"));
    window->type(", no milk");
    window->key("escape");
    // Escape must have dropped the first edit: had it stayed, the row would read "Likes tea, no
    // milk and milk" after this one.
    ASSERT_TRUE(window->click("mem-text/1"));
    window->type(" and milk");
    ASSERT_TRUE(window->click("mem-save"));
    ASSERT_TRUE(sees("mem-row/1", "Likes tea and milk"));
    ASSERT_TRUE(window->click("mem-on/1"));
    ASSERT_TRUE(sees("mem-row/1", "Off · "));

    // Taken after the edit and the switch to off, so the comparison below asks undo for the whole
    // record, not just its words. The row must also come back under id 1, or the second deletion
    // finds nothing to click.
    const background::MemoryRecord before = first();
    ASSERT_TRUE(window->click("mem-del/1"));
    ASSERT_TRUE(sees("settings-page", "Deleted “Likes tea and milk”"));
    ASSERT_TRUE(window->click("mem-undo"));
    EXPECT_EQ(first(), before);
    ASSERT_TRUE(window->click("mem-del/1"));
    window->pass_time(std::chrono::seconds(13));
    EXPECT_FALSE(page().contains("Deleted"));
}

TEST_F(MemoryPageTest, ShowsWhatOthersKeepAsSoonAsItIsThere) {
    open_memories();
    // A second store on the same folder acts as another writer: the test doesn't tell the window,
    // which has to notice the 30 records, nearly 4 MB, by itself.
    auto other = background::AppStore::open(home / ".zelk");
    other->in_database([](background::Database& database) {
        for (int i = 0; i < 30; ++i) {
            const std::string content = "Number " + std::to_string(i) + std::string(1 << 17, 'x');
            EXPECT_TRUE(background::add_memory(database, {.scope = "global", .content = content}));
        }
    });
    ASSERT_TRUE(window->wait_for([&] { return page().contains("All projects 30"); })) << page();
    ASSERT_TRUE(window->click("mem-scope/1"));
    ASSERT_TRUE(sees("settings-page", "Each task starts with 0 of these 30."));
    ASSERT_TRUE(window->click("mem-search"));
    // Ids count from 1 and the contents from 0, so "Number 12" is row 13. Row 1, "Number 0", has
    // to go.
    window->type("number 12");
    ASSERT_TRUE(window->wait_for([&] { return window->find("mem-row/1") == nullptr; }));
    EXPECT_NE(window->find("mem-row/13"), nullptr);
}

}  // namespace
}  // namespace zelk::app
