#include <gtest/gtest.h>

#include "engine/tui/app/jobs.h"
#include "engine/tui/app/loop.h"
#include "engine/tui/commands/allowlist.h"
#include "engine/tui/commands/command_table.h"
#include "engine/tui/composer/composer.h"
#include "engine/tui/menus/file_menu.h"
#include "engine/tui/menus/list_view.h"
#include "engine/tui/menus/menu.h"
#include "engine/tui/menus/session_menu.h"
#include "engine/tui/menus/slash_palette.h"
#include "engine/tui/render/theme.h"
#include "tests/temp_folder.h"

using namespace zelk::tui;
using Kind = Key::Kind;

static std::string drawn(const std::vector<Line>& lines) {
    std::string out;
    for (const Line& line : lines) {
        for (const Span& span : line) out += span.style.bold ? "<" + span.text + ">" : span.text;
        out += '\n';
    }
    return out;
}
static const Theme& theme() {
    static Theme theme;
    theme.selected_completion.bold = true;
    return theme;
}

TEST(ListView, ItsWindowFollowsTheSelection) {
    struct Case {
        size_t count, selected, first_before, rows;
        ListWindow window;
    };
    for (const Case& c :
         {Case{3, 0, 0, 5, {0, 3, 0}}, Case{10, 0, 0, 5, {0, 4, 6}}, Case{10, 4, 0, 5, {1, 4, 5}},
          Case{10, 3, 1, 5, {1, 4, 5}}, Case{10, 0, 6, 5, {0, 4, 6}}, Case{10, 9, 0, 5, {6, 4, 0}},
          Case{6, 5, 9, 5, {2, 4, 0}},  // the list got shorter
          Case{5, 2, 0, 1, {2, 1, 2}}, Case{0, 0, 0, 5, {0, 0, 0}}, Case{4, 1, 0, 0, {0, 0, 4}}}) {
        EXPECT_EQ(list_window(c.count, c.selected, c.first_before, c.rows), c.window)
            << c.count << " " << c.selected << " " << c.rows;
    }
}

TEST(ListView, NarrowsMovesAndShows) {
    auto cell = [](std::string text) { return ListView::Cell{.text = std::move(text), .searched = true}; };
    ListView list({{.name = "alpha", .cells = {cell("first letter")}},
                   {.name = "beta", .cells = {cell("second")}},
                   {.name = "gamma", .cells = {cell("third")}, .aliases = {"c"}},
                   {.name = "delta"}},
                  {.none = "no matching letters"}, {});
    EXPECT_TRUE(list.key({Kind::up}));
    EXPECT_EQ(list.selected()->name, "delta");
    EXPECT_EQ(drawn(list.view(20, 3, theme())), "  gamma  third\n  <delta>\n");
    list.filter("ta");
    EXPECT_EQ(drawn(list.view(13, 5, theme())), "  <beta   >sec…\n  delta\n");
    ListView grouped({{.name = "one", .cells = {cell("a detail that is cut")}}, {.name = "two"}}, {}, {});
    EXPECT_EQ(drawn(grouped.view(34, 5, theme())), "  <one  >a detail that is cut\n  two\n");
    grouped = ListView(
        {{.name = "one", .cells = {{.text = "a detail that is cut"}, {.text = "First", .whole = true}}},
         {.name = "two", .cells = {{}, {.text = "Second", .whole = true}}}},
        {}, {});
    EXPECT_EQ(drawn(grouped.view(34, 5, theme())),
              "  <one  >a detail that is c…  First\n"
              "  two                       Second\n");
    EXPECT_EQ(drawn(grouped.view(26, 5, theme())), "  <one  >a detail that is c…\n  two\n");
    list.filter("zz");
    EXPECT_EQ(list.selected(), nullptr);
    EXPECT_EQ(drawn(list.view(13, 5, theme())), "  no matchin…\n");
    grouped.filter("zz");
    EXPECT_EQ(drawn(grouped.view(34, 5, theme())), "  No matches.\n") << "it was given no words of its own";
}

TEST(ListView, HasHeadingsATreeAndAnEnd) {
    using Kind = ListView::Item::Kind;
    auto tree = [](uint64_t newest) {
        return ListView({{.name = "Here", .kind = Kind::heading},
                         {.name = "main", .value = uint64_t{1}},
                         {.name = "tests", .value = uint64_t{2}, .depth = 1},
                         {.name = "one of them", .value = uint64_t{3}, .depth = 2},
                         {.name = "review", .value = newest, .depth = 1},
                         {.name = "Elsewhere", .kind = Kind::heading},
                         {.name = "Main line", .value = uint64_t{6}},
                         {.name = "more", .kind = Kind::last}},
                        {.not_found = "no such agent", .note = "enter shows it"},
                        {.plain = true, .stops = true});
    };
    ListView list = tree(4);
    EXPECT_EQ(drawn(list.view(40, 20, theme())),
              "  Here\n  <main>\n  ├ tests\n  │ └ one of them\n  └ review\n  Elsewhere\n  Main line\n"
              "  more\n\n  enter shows it\n");
    EXPECT_FALSE(list.key({::Kind::up}));
    for (int i = 0; i < 4; ++i) EXPECT_TRUE(list.key({::Kind::down}));
    EXPECT_EQ(list.selected()->name, "Main line");  // no heading on the way
    list.key({::Kind::up});
    list.renew(tree(5));  // what was selected has another value
    EXPECT_EQ(list.selected()->name, "review");
    list.filter("MAIN");
    EXPECT_EQ(drawn(list.view(40, 20, theme())),
              "  Here\n  <main>\n  Elsewhere\n  Main line\n  more\n\n  enter shows it\n");
    EXPECT_EQ(list.size(), 2u);
    list.select(uint64_t{6});
    list.renew(tree(4));  // what was typed holds, and the selection
    EXPECT_EQ(list.selected()->name, "Main line");
    list.filter("mn");  // found loosely elsewhere
    EXPECT_EQ(list.selected()->name, "more");
}

TEST(Menu, GoesThroughItsGroups) {
    Menu menu("Things",
              ListView({{.name = "a", .group = "First"},
                        {.name = "b", .group = "Second"},
                        {.name = "c", .group = "Second"}},
                       {.none = "none"}, {}),
              [](const ListView::Item&) {});
    auto head = [&](int columns) { return drawn({menu.rows(columns, 9, theme())[1]}); };
    EXPECT_EQ(head(50), "<  Things 3  [All]>  First  Second\n");
    menu.key({Kind::tab});
    menu.key({Kind::tab});
    EXPECT_EQ(head(50), "<  Things 2>  All  First<  [Second]>\n");
    EXPECT_EQ(head(32), "<  Things 2>  All  …<  [Second]>\n");
    EXPECT_EQ(drawn({menu.rows(50, 9, theme())[3]}), "  <b>\n");
    menu.key({Kind::tab});
    EXPECT_EQ(head(50), "<  Things 3  [All]>  First  Second\n");
}

TEST(SessionMenu, ShowsAllSessionsAndWhatBecomesOfTheChosenOne) {
    constexpr int64_t kNow = 1'000'000'000;
    SessionMenu menu("/w/here");
    auto shows = [&](int columns = 60) { return drawn(menu.view(columns, 12, theme())); };
    std::vector<zelk::sessions::CatalogEntry> entries = {
        {.id = "a",
         .workspace_root = "/w/here",
         .title = "Fix the parser",
         .updated_at_ms = kNow - 59'999,
         .history_len = 1},
        {.id = "d", .workspace_root = "/usr", .title = "Elsewhere", .history_len = 2},
        {.id = "b", .workspace_root = "/w/here", .updated_at_ms = kNow - 3'600'000 * 30, .history_len = 12},
        {.id = "e", .workspace_root = "/w/here", .title = "Lost", .problem = "session e is corrupt"}};
    EXPECT_TRUE(shows().contains("Loading sessions…"));
    menu.show(SessionMenu::list(entries, "/w/here", kNow));
    EXPECT_TRUE(shows().contains("<  Sessions 3  [Current workspace]>  All workspaces\n")) << shows();
    EXPECT_TRUE(
        shows().contains("  <Fix the parser    ><here · now · 1 turn>\n"
                         "  Untitled session  here ·  1d · 12 turns\n"))
        << shows();
    EXPECT_TRUE(shows(40).contains("  Untitled ses…  here ·  1d · 12 turns\n")) << shows(40);
    EXPECT_TRUE(shows(30).contains("  Untitled session\n")) << shows(30);

    // One that can't be opened says why.
    menu.key({Kind::up});
    EXPECT_TRUE(shows().contains("session e is corrupt")) << shows();
    menu.key({Kind::enter});
    EXPECT_FALSE(menu.take_choice());

    menu.key({Kind::up});
    menu.key({Kind::enter});
    EXPECT_EQ(menu.take_choice()->id, "b");
    EXPECT_TRUE(shows().contains("Opening…"));
    menu.key({Kind::enter});
    EXPECT_FALSE(menu.take_choice());
    menu.failed({"SessionBusy"});
    EXPECT_TRUE(
        shows().contains("  This session is open in another zelk. Close it there, then\n"
                         "  press enter to retry.\n"))
        << shows();

    // The selection stays when they are read once more.
    entries.insert(entries.begin(), {.id = "new", .workspace_root = "/w/here", .title = "New"});
    menu.show(SessionMenu::list(entries, "/w/here", kNow));
    menu.key({Kind::enter});
    EXPECT_EQ(menu.take_choice()->id, "b");
    menu.failed({"SessionBusy"});

    menu.key({Kind::tab});
    for (char typed : std::string("elsew")) menu.key({.kind = Kind::text, .text = std::string(1, typed)});
    menu.key({Kind::enter});
    EXPECT_TRUE(shows(80).contains("This session works in /usr. Restart zelk there?")) << shows(80);
    menu.key({.kind = Kind::text, .text = "n"});
    EXPECT_EQ(menu.take_choice()->folder, "");
    menu.failed({"Other"});
    menu.choose("d");
    menu.key({.kind = Kind::text, .text = "x"});
    EXPECT_FALSE(menu.take_choice());
    menu.key({.kind = Kind::text, .text = "y"});
    EXPECT_EQ(menu.take_choice()->folder, "/usr");
}

TEST(SlashPalette, CompletesCommandsAndArguments) {
    struct Case {
        std::string_view typed, entries, after_tab, run;
    };
    SlashPalette palette({[](const CommandEntry& command) -> std::vector<PaletteWord> {
        if (command.name == "/allowlist") return allowlist_words();
        return {{.name = "zelk/large",
                 .detail = "the big one",
                 .aliases = {"large"},
                 .next = {{"low"}, {"high"}}},
                {.name = "zelk/small", .detail = "the quick one", .current = true}};
    }});
    for (const Case& c : {
             Case{"/allowlist RE", "remove reset", "/allowlist remove ", "/allowlist RE"},
             Case{"/allowlist global add tool gr", "grep_files", "/allowlist global add tool grep_files",
                  "/allowlist global add tool gr"},
             Case{"/allowlist add ur", "url", "/allowlist add url ", "/allowlist add ur"},
             Case{"/allowlist workspace view", "", "/allowlist workspace view", "/allowlist workspace view"},
             Case{"/ve", "/version", "/version", "/version"},
             Case{"/ex", "/exit", "/exit", "/exit"},  // by the name that was typed
             Case{"/mode", "/model", "/model ", "/model"},
             Case{"/permissions RE", "remember revoke reset", "/permissions remember", "/permissions RE"},
             Case{"/model sm", "zelk/small", "/model zelk/small", "/model zelk/small"},
             Case{"/model ", "zelk/large zelk/small", "/model zelk/small",
                  "/model zelk/small"},  // the current one
             Case{"/model Zelk/large HI", "high", "/model zelk/large high", "/model zelk/large high"},
             Case{"/model other low", "", "/model other low", "/model other low"},
             Case{"/help me", "", "/help me", "/help me"},
             Case{"/nothing", "", "/nothing", "/nothing"},
             Case{"what is /help", "", "what is /help", "what is /help"},
         }) {
        Composer composer;
        composer.insert(c.typed);
        palette.update(composer);
        std::string entries;
        for (const Line& line : palette.view(80, 20, theme())) {
            entries += (entries.empty() ? "" : " ") + line[1].text.substr(0, line[1].text.find(' '));
        }
        EXPECT_EQ(entries, c.entries) << c.typed;
        EXPECT_EQ(palette.line(composer), c.run);
        EXPECT_EQ(palette.key({Kind::tab}, composer), !c.entries.empty());
        EXPECT_EQ(composer.shown(), c.after_tab);
    }
}

TEST(SlashPalette, SaysWhatIsntFoundAndGoesBackAWord) {
    SlashPalette palette({[](const CommandEntry&) -> std::vector<PaletteWord> {
        return {{.name = "zelk/large", .next = {{"low"}, {"high"}}}};
    }});
    Composer composer;
    auto type = [&](std::string_view text) {
        composer.set_text(std::string(text));
        palette.update(composer);
        return palette.remark();
    };
    EXPECT_EQ(type("/model qqq"), "no matching models");
    EXPECT_EQ(type("/model zelk/large qqq"), "no matching effort");
    EXPECT_EQ(type("/copy qqq"), "no matching copy targets");
    EXPECT_TRUE(palette.key({Kind::escape}, composer));
    EXPECT_EQ(palette.remark(), "");
    EXPECT_EQ(type("/rename qqq"), "");
    EXPECT_EQ(type("/model zelk/large "), "");
    EXPECT_TRUE(palette.key({Kind::left}, composer));
    EXPECT_EQ(composer.shown(), "/model ");
    EXPECT_FALSE(palette.key({Kind::left}, composer));
}

TEST(SlashPalette, ClosesUntilTheTextChanges) {
    SlashPalette palette;
    Composer composer;
    composer.insert("/");
    palette.update(composer);
    EXPECT_TRUE(palette.key({Kind::escape}, composer));
    palette.update(composer);
    EXPECT_FALSE(palette.open());
    EXPECT_FALSE(palette.key({Kind::up}, composer));
    composer.insert("s");
    palette.update(composer);
    EXPECT_TRUE(palette.open());
    palette.renew();
    composer.set_text("");
    palette.update(composer);
    EXPECT_FALSE(palette.open());
}

TEST(CommandTable, ReadsLines) {
    struct Case {
        std::string_view line, name, argument;
    };
    for (const Case& c : {Case{"/help", "/help", ""}, Case{"/help \t", "/help", ""}, Case{"/help me", "", ""},
                          Case{"/exit", "/quit", ""}, Case{"/model  gpt 5 ", "/model", "gpt 5"},
                          Case{"/models", "", ""}, Case{"help", "", ""}, Case{"", "", ""}}) {
        auto parsed = parse_command(c.line);
        EXPECT_EQ(parsed ? parsed->command->name : "", c.name) << c.line;
        EXPECT_EQ(parsed ? parsed->argument : "", c.argument) << c.line;
    }
}

// The folder comes back: tab tries once more, and enter never waits for it.
TEST(FileMenu, TabReadsAgainWhatCouldNotBeRead) {
    zelk::test::TempFolder folder;
    const zelk::test::TempEnvironment state("ZELK_HOME", (folder / "zelk").c_str());
    const std::string path = folder / "work";
    Loop loop;
    Jobs jobs(loop);
    FileMenu menu(jobs, [&] { return std::vector<std::string>{path}; });
    Composer composer;
    composer.insert("see @no");
    menu.update(composer);
    const auto settle = [&](auto done) {
        for (zelk::Deadline end = zelk::Deadline::in_ms(60'000); !done() && !end.passed();) {
            loop.wait(end);
            while (loop.run_next()) {}
        }
        return done();
    };
    EXPECT_TRUE(settle([&] { return !menu.alert().empty(); }));
    EXPECT_EQ(menu.alert(), "Files unavailable. tab to retry; esc to dismiss.");
    EXPECT_FALSE(menu.key({Kind::enter}, composer));
    folder.write("work/notes.txt", "");
    EXPECT_TRUE(menu.key({Kind::tab}, composer));
    EXPECT_TRUE(settle([&] { return drawn(menu.view(40, 4, theme())).contains("<no>tes.txt"); }));
    EXPECT_TRUE(menu.alert().empty());
    EXPECT_TRUE(menu.key({Kind::tab}, composer));
    EXPECT_EQ(composer.text(), "see @notes.txt ");
}
