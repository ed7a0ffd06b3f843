#include "app/chat/home.h"

#include <algorithm>
#include <cstdlib>

#include "app/chat/placement.h"
#include "app/config/language.h"
#include "app/config/letters.h"
#include "app/config/secret_text.h"
#include "app/sidebar/projects.h"
#include "app/state/composer.h"
#include "app/state/threads.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "ui/application.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

constexpr size_t kIdeas = 3;

struct Idea {
    std::string_view role, title, prompt;
};
constexpr Idea kForRoles[] = {
    {"", "Find what delays the first screen",
     "Trace startup from the entry point. Identify one avoidable file read or slow operation."},
    {"", "Turn a recent bug fix into a regression test",
     "Inspect a recently changed function and add one focused regression test for an uncovered edge case."},
    {"designer", "Polish the first screen",
     "Review spacing, typography and keyboard focus in the first screen. Propose one specific improvement."},
    {"designer", "Check small windows",
     "Find where controls clip in a narrow window and fix the highest-impact issue."},
    {"founder", "Improve the first run",
     "Identify a barrier to completing the first task and suggest a concrete change."},
    {"founder", "Prepare a release note",
     "Summarize the latest user-visible changes from the commit history in plain language."},
    {"researcher", "Check the evidence",
     "Compare the main claims in the docs to the implementation and cite the relevant files."},
    {"researcher", "Trace a result",
     "Explain how an input becomes an output, with links to the relevant code."},
};
constexpr Idea kForAll[] = {
    {"", "Map a typical user journey",
     "Follow the most common task from entry point to saved result. Note the files involved and one likely "
     "failure point."},
    {"", "Find expensive background work",
     "Locate polling, uncached reads or repeated network requests. Quantify the most likely source of idle "
     "overhead."},
    {"", "Plan a safe release",
     "List the shortest build and smoke checks for this project based on the existing scripts."},
    {"", "Improve error recovery",
     "Trace the most common failing action and suggest a recovery message that tells the user what to do."},
    {"", "Explain the last three commits",
     "Summarize the three most recent commits and identify which user flows they affected."},
    {"", "Find a quick accessibility fix",
     "Check visible labels, keyboard focus and contrast on the main screen. Fix one issue and verify it."},
};

std::string first_letter_large(std::string_view name) {
    std::string_view first = first_characters(name, 1);
    return upper_case(first) + std::string(name.substr(first.size()));
}

std::string role_greeting(std::string_view role) {
    if (role == "founder") return "What should we ship today?";
    if (role == "researcher") return "What should we explore today?";
    if (role == "designer") return "What should we design today?";
    return "What should we build today?";
}

// The account's name where it is a person's, of letters alone.
std::string account_name() {
    const char* user = std::getenv("USER");
    if (!user) user = std::getenv("USERNAME");
    std::string name = user ? user : "";
    const size_t letters = count_characters(name);
    auto is_letter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c & 0x80); };
    if (letters < 2 || letters > 16 || !std::ranges::all_of(name, is_letter)) return {};
    return name == "admin" || name == "root" || name == "user" || name == "test" ? "" : name;
}

GreetingFacts facts_of(const MainWindow& window, const std::string& folder) {
    const AppStore& store = *window.store;
    GreetingFacts facts{.turn = window.home_turn};
    if (!store.flag("memory_enabled", true)) return facts;
    facts.role = store.text("profile_role");
    if (store.flag("use_account_name", false)) facts.account = account_name();
    if (folder.empty() || folder == home_folder()) return facts;
    std::string name = project_display_name(store, folder), plain = lower_case(name);
    if (count_characters(name) <= 22 && plain != "untitled" && plain != "project" && plain != "dynamic" &&
        name.find_first_of("\n/\\") == std::string::npos && !looks_like_secret(name))
        facts.project = std::move(name);
    return facts;
}

Element suggestion_card(Cx& cx, const StarterSuggestion& idea, size_t i) {
    const Theme& theme = cx.theme();
    return ui::column()
        .id("greet-sugg", i)
        .fill_rest()
        .height(74)
        .padding(14, 12)
        .radius(16)
        .border(1, theme.tint_faint)
        .cursor(ui::Cursor::hand)
        .text_size(12.5f, 18)
        .colour(theme.text_muted)
        .hover({.fill = theme.surface_low, .text = theme.text})
        .on_click(cx.listen([prompt = idea.prompt](MainWindow& in, Cx& now) {
            set_composer_text(in.app, prompt);
            in.app.focus_composer = true;
            now.notify();
        }))
        .child(ui::text(idea.title).max_lines(3));
}

Element title(std::string words, bool low) {
    return ui::text(std::move(words))
        .font(ui::font_named("Instrument Serif"))
        .text_size(low ? 30.f : 40.f, low ? 38.f : 50.f);
}

// For those who have no project yet.
Element project_card(Cx& cx, std::string id, std::string_view icon, std::string_view name,
                     std::string_view about, bool is_new) {
    const Theme& theme = cx.theme();
    return ui::column()
        .id(std::move(id))
        .fill_rest()
        .padding(16)
        .radius(20)
        .fill(theme.surface)
        .hover({.fill = theme.surface_high})
        .cursor(ui::Cursor::hand)
        .on_click(cx.listen([is_new](MainWindow&, Cx& now) {
            ui::Application::current().ask_for_files(
                {.kind = is_new ? ui::FileQuestion::save : ui::FileQuestion::open_folder},
                [self = now.weak(), is_new](std::vector<std::string> chosen) {
                    if (chosen.empty()) return;
                    self.update([&](MainWindow& in, Cx& then) {
                        if (is_new)
                            create_project_folder(in.app, chosen[0]);
                        else
                            open_project_folder(in.app, chosen[0]);
                        in.app.focus_composer = true;
                        then.notify();
                    });
                });
        }))
        .child(ui::icon(icon, 24, theme.text))
        .child(ui::text(translate(name))
                   .ellipsis()
                   .text_size(14.5f, 20)
                   .weight(ui::Weight::semibold)
                   .margin(ui::Edges{0, 14, 0, 0}))
        .child(ui::text(translate(about)).ellipsis().text_size(12.5f, 19).colour(theme.text_muted));
}

}  // namespace

std::string greeting(const GreetingFacts& facts) {
    if (interface_language() != "en") return translate("What shall we work on?");
    if (!facts.account.empty() && facts.turn % 4 == 0)
        return "What’s next, " + first_letter_large(facts.account) + "?";
    switch (facts.turn % 5) {
        case 0: return role_greeting(facts.role);
        case 1:
            return facts.project.empty() ? "Where should we start?"
                                         : "What’s next for " + facts.project + "?";
        case 2: return "What needs a closer look?";
        case 3: return facts.project.empty() ? "What’s on your mind?" : "Back to " + facts.project + "?";
        default: return "What can we make better?";
    }
}

std::vector<StarterSuggestion> starter_suggestions(const std::string& project, std::string_view role) {
    if (role != "designer" && role != "founder" && role != "researcher") role = "";
    std::vector<StarterSuggestion> all;
    auto prompt = [&](const Idea& idea) { return "In " + project + ": " + std::string(idea.prompt); };
    for (const Idea& idea : kForRoles)
        if (idea.role == role) all.push_back({std::string(idea.title) + " in " + project, prompt(idea)});
    all.push_back(
        {"Try setting up " + project + " from the README",
         "Compare the README setup steps to the build files. Flag stale commands with replacements."});
    for (const Idea& idea : kForAll) all.push_back({std::string(idea.title) + " · " + project, prompt(idea)});
    return all;
}

Element home_page(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const auto screen = cx.window();
    const bool low = screen && screen->height() < 620;
    const std::string& folder = current_folder(window.app);
    const bool greets = window.store && window.store->flag("show_task_title", true);

    Element page = ui::column().width(ui::percent(100)).max_width(720).gap(22).rigid();
    if (greets)
        page.add(
            ui::row().justify(ui::Justify::center).child(title(greeting(facts_of(window, folder)), low)));
    page.add(ui::column().gap(8).child(composer_view(window, cx)).when(window.store != nullptr, [&] {
        return placement_bar(window, cx);
    }));
    if (window.app.projects.empty()) {
        page.add(ui::row()
                     .gap(10)
                     .child(project_card(cx, "np-open", "folder-open", "Open project",
                                         "Work on code you have", false))
                     .child(project_card(cx, "np-new", "folder-add", "New project",
                                         "Start from an empty folder", true)));
    } else if (window.store && !folder.empty()) {
        auto ideas = starter_suggestions(project_display_name(*window.store, folder),
                                         window.store->text("profile_role"));
        Element cards = ui::row().gap(10);
        for (size_t i = 0; i < kIdeas; ++i)
            cards.add(suggestion_card(cx, ideas[(window.ideas_offset + i) % ideas.size()], i));
        page.add(std::move(cards));
        page.add(ui::row()
                     .justify(ui::Justify::center)
                     .child(ui::row()
                                .id("more-ideas")
                                .gap(6)
                                .padding(10, 5)
                                .radius(ui::kRound)
                                .align(ui::Align::center)
                                .text_size(12.5f)
                                .colour(theme.text_faint)
                                .cursor(ui::Cursor::hand)
                                .hover({.fill = theme.tint_faint, .text = theme.text_soft})
                                .on_click(cx.listen([](MainWindow& in, Cx& now) {
                                    in.ideas_offset += kIdeas;
                                    now.notify();
                                }))
                                .child(ui::icon("refresh", 12))
                                .child(ui::text(translate("More ideas")))));
    }
    Element all = ui::column()
                      .id("welcome-scroll")
                      .fill_rest()
                      .align(ui::Align::center)
                      .justify(ui::Justify::center)
                      .padding(28, 16)
                      .scroll_y(window.home_scroll)
                      .child(std::move(page));
    return ui::fade_in(std::move(all), "welcome-in-" + std::to_string(window.home_turn), 8);
}

}  // namespace zelk::app
