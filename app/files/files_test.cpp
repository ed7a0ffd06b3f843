#include <sys/stat.h>

#include "app/browser/task_pages.h"
#include "app/files/files_tab.h"
#include "app/panel/panel.h"
#include "app/window/window_test.h"
#include "base/files/file.h"

namespace zelk::app {
namespace {

TEST(Files, ReadsTheBeginningOfTextAlone) {
    test::TempFolder home;
    constexpr size_t kMost = 512 << 10;
    struct Case {
        std::string bytes;
        size_t shown;  // 0: nothing
        bool truncated;
    };
    for (const Case& c :
         {Case{std::string(kMost, 'a'), kMost, false}, Case{std::string(kMost + 1, 'a'), kMost, true},
          Case{std::string(7999, 'a') + '\0', 0, false}, Case{std::string(8000, 'a') + '\0', 8001, false},
          Case{"a\xff", 4, false}}) {
        home.write("file", c.bytes);
        const auto read = read_text_preview(home / "file");
        EXPECT_EQ(read ? read->text.size() : 0, c.shown);
        EXPECT_EQ(read && read->truncated, c.truncated);
    }
    ASSERT_EQ(::mkfifo((home / "pipe").c_str(), 0600), 0);
    EXPECT_FALSE(read_text_preview(home / "pipe"));
}

TEST(Files, ColoursGoOnFromLineToLine) {
    const std::vector<CodeLine> lines = code_lines({"\tlet a; /* so", "it", "", "goes */ b"}, "x/Some.RS");
    EXPECT_EQ(lines[0].text, "    let a; /* so");
    EXPECT_EQ(lines[2].text, " ");
    for (size_t i : {1U, 3U}) EXPECT_EQ(lines[i].spans.at(0).kind, CodeKind::comment);
    EXPECT_EQ(lines[3].spans[0].size, 7U);
    EXPECT_TRUE(code_lines({"let a;"}, "notes").at(0).spans.empty());
}

TEST_F(MainWindowTest, FilesAreFoundInTheTreeAndRead) {
    home.write("work/src/main.rs", "fn main() {}\n");
    home.write("work/B.txt", "b\n");
    home.write("work/a\nb.txt", std::string("\0", 1));
    home.write("work/c.png", "no picture");
    home.write("work/build/made", "");
    home.write("work/node_modules/x.js", "");
    connect_provider();
    open();
    ASSERT_TRUE(window->wait_for([&] { return current_thread(std::as_const(main->app)) != nullptr; }));
    main.update([](MainWindow& in, Cx& cx) { show_panel_tab(in, cx, {"files", {}}); });
    window->pass_time(std::chrono::milliseconds(300));
    EXPECT_TRUE(sees("ft-rows", "src a\\x0ab.txt B.txt c.png"));
    EXPECT_FALSE(window->text_of("ft-rows").contains("build"));
    EXPECT_TRUE(window->click("ft/" + (home / "work/src")));
    ASSERT_TRUE(sees("ft-rows", "src main.rs"));
    main->memory.of<FilesMemory>().search.cell().value.set_text("MAIN");
    ASSERT_TRUE(sees("ft-rows", "main.rs src"));
    EXPECT_TRUE(window->click("fs/0"));
    EXPECT_TRUE(sees("fv-list", "1 fn main() {}"));
    home.write("work/src/main.rs", "fn other() {}\n");
    EXPECT_TRUE(window->click("ib-rt-refresh"));
    EXPECT_TRUE(sees("fv-list", "other"));
    EXPECT_TRUE(window->click("ib-fv-back"));
    main->memory.of<FilesMemory>().search.cell().value.set_text("nothing");
    EXPECT_TRUE(sees("file-tree", "No matches Only folders that were opened are searched."));
    main->memory.of<FilesMemory>().search.cell().value.set_text("");
    EXPECT_TRUE(window->click("ft/" + (home / "work/a\nb.txt")));
    EXPECT_TRUE(sees("file-viewer", "Binary file"));
    EXPECT_TRUE(window->click("ib-fv-back"));
    EXPECT_TRUE(window->click("ft/" + (home / "work/c.png")));
    EXPECT_TRUE(sees("file-viewer", "This file can't be shown"));
}

TEST_F(MainWindowTest, OfficeFilesAreReadBesideTheConversation) {
    const std::string samples = "app/office/samples/";
    auto copy = [&](const std::string& sample, const std::string& to) {
        home.write("work/" + to, *read_file(samples + sample, 1 << 20));
        return home / "work/" + to;
    };
    const std::string deck = copy("deck.pptx", "deck.PPTX"), letter = copy("letter.docx", "letter.docx"),
                      broken = home.write("work/broken.docx", "PK");
    connect_provider();
    open();
    ASSERT_TRUE(window->wait_for([&] { return current_thread(std::as_const(main->app)) != nullptr; }));
    auto show = [&](const std::string& path) {
        main.update([&](MainWindow& in, Cx& cx) { open_in_panel(in, cx, path); });
    };
    show(letter);
    EXPECT_TRUE(sees("file-office-docx-scroll", "Letter Part one before after a tab next line • bullet"));
    show(deck);
    ASSERT_TRUE(sees("file-viewer", "Roadmap • The team Prev Slide 1 / 3 Next"));
    window->pass_time(std::chrono::milliseconds(300));
    for (int i = 0; i < 3; ++i) window->click("file-office-next");
    EXPECT_TRUE(sees("file-viewer", "Next • Only one line"));
    EXPECT_TRUE(sees("file-viewer", "Slide 3 / 3"));
    copy("letter.docx", "letter.docx");
    show(broken);
    EXPECT_TRUE(sees("file-viewer", "Could not read word/document.xml"));
    copy("report.docx", "broken.docx");  // it is followed
    EXPECT_TRUE(sees("file-viewer", "Quarterly report"));
    if (!Browser::shows_pdf()) return;
    show(copy("page.pdf", "page #1.pdf"));
    ASSERT_TRUE(sees("file-viewer", "page #1.pdf PDF Document · 2 KB"));
    window->pass_time(std::chrono::milliseconds(300));
    ASSERT_TRUE(window->click("file-office-pdf-open"));
    EXPECT_TRUE(window->wait_for([&] {
        const auto page = TaskPages::of_window().of(main->app.current_thread_id).page;
        return page && page->now()->url.contains("/page%20%231.pdf#") && page->now()->picture;
    }));
}

}  // namespace
}  // namespace zelk::app
