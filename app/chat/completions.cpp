/*
 * Builds the list of completions for the word being typed in the composer and carries out the one
 * chosen. The composer's list kind decides between commands, files with servers, and skills with
 * servers. Names for the last two are read in the background, once for a folder, and kept in
 * ComposerMemory, so the first call after a change of folder finds none and a redraw follows when
 * the reading ends. A choice becomes a chip, a mention, a settings page, a new task or a sent
 * command.
 */
#include "app/chat/completions.h"

#include <algorithm>

#include "app/chat/composer_view.h"
#include "app/chat/mention_files.h"
#include "app/state/composer.h"
#include "app/state/page.h"
#include "app/state/submit.h"
#include "app/state/threads.h"
#include "background/engine/engine_files.h"
#include "base/contains.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "engine/extensions/skills/skill_scan.h"

namespace zelk::app {
namespace {

// Caps the servers after "@", where they stand before the files; the list after "$" has no such
// cap.
constexpr size_t kMostServers = 4;

struct BuiltIn {
    std::string_view name;
    Phrase description;
    std::string_view page = {};  // of the settings, which it opens; else it goes with the prompt
    bool beta = false;
};
// The list keeps this order. Names must be unique, since a choice is looked up again by name.
constexpr BuiltIn kBuiltIn[] = {{"sites", "Describe the site; Zelk builds, previews, and publishes it"_t},
                                {"plan", "Plan the work, then work the plan"_t},
                                {"goal", "Keep working until the goal is met"_t},
                                {"forge", "Full SDLC, delivered on verified results"_t, {}, true},
                                {"tide", "Create or run a scheduled Tide automation"_t},
                                {"attention", "Plan tasks or notes in My Attention"_t},
                                {"new", "Start a new task"_t},
                                {"settings", "Open settings"_t, "general"},
                                {"skills", "Manage skills"_t, "skills"},
                                {"providers", "Connect a provider"_t, kProvidersPage},
                                {"shortcuts", "Keyboard shortcuts"_t, "shortcuts"}};

// Only the two texts are put in lower case, so the query must come that way already. An empty
// query is contained in any text and lets the whole list through.
bool fits(std::string_view query, std::string_view name, std::string_view description = {}) {
    return lower_letters(name).contains(query) || lower_letters(description).contains(query);
}

// Built-in commands come first and hide engine commands of the same name. They are matched by
// their English description even where a translated one is shown.
std::vector<Completion> commands(const App& app) {
    const std::string& query = app.composer.list_query;
    std::vector<Completion> found;
    for (const BuiltIn& command : kBuiltIn)
        if (fits(query, command.name, command.description.english))
            found.push_back({.name = std::string(command.name),
                             .description = translate(command.description),
                             .beta = command.beta});
    if (const ThreadState* thread = current_thread(app))
        for (const AvailableCommand& command : thread->available_commands)
            if (fits(query, command.name, command.description) &&
                !contains(kBuiltIn, command.name, &BuiltIn::name))
                found.push_back({command.name, command.description, Completion::of_engine});
    return found;
}

// Runs as a background task and touches no window state. If the skill scan gives no result, files
// and servers are still returned.
FolderNames read_names(const std::string& folder, const Cancel& stop) {
    FolderNames names{.folder = folder,
                      .files = list_mention_files(folder, stop),
                      .servers = background::mcp_server_names()};
    extensions::SkillScan scan(folder);
    auto skills = scan.look(extensions::SkillReach({}), stop);
    if (!skills) return names;
    for (uint32_t place : skills->told)
        names.skills.push_back({skills->all[place].name, skills->all[place].description, Completion::skill});
    return names;
}

const FolderNames& known_names(MainWindow& window, Cx& cx) {
    FolderNames& known = window.memory.of<ComposerMemory>().names;
    const std::string& folder = current_folder(window.app);
    if (known.folder == folder) return known;
    // The folder is noted before the reading starts, so later frames find it known and don't start
    // another. Until the result comes they get empty lists.
    known = {.folder = folder};
    known.reading = cx.run([folder](const Cancel& stop) { return read_names(folder, stop); },
                           [](MainWindow& in, Cx& now, FolderNames found) {
                               FolderNames& names = in.memory.of<ComposerMemory>().names;
                               // The window may have gone on to another folder meanwhile; a late
                               // result for the old one is dropped.
                               if (names.folder != found.folder) return;
                               // The running task is held in names.reading. It is moved over
                               // first, or the assignment below would put an empty task in its
                               // place.
                               found.reading = std::move(names.reading);
                               names = std::move(found);
                               now.notify();
                           });
    return known;
}

std::vector<Completion> mentions(const FolderNames& names, const std::string& query) {
    std::vector<Completion> found;
    for (const std::string& server : names.servers)
        if (found.size() < kMostServers && fits(query, server))
            found.push_back({.name = server, .kind = Completion::server});
    for (std::string& path : best_mentions(names.files, query))
        found.push_back({.name = std::move(path), .kind = Completion::file});
    return found;
}

// A name is listed once: with both parts shown, a server named like a listed skill is left out, as
// both would become the same "$" chip.
std::vector<Completion> skills(const FolderNames& names, const std::string& query, SkillPart part) {
    std::vector<Completion> found;
    if (part != SkillPart::servers)
        for (const Completion& skill : names.skills)
            if (fits(query, skill.name, skill.description) && !contains(found, skill.name, &Completion::name))
                found.push_back(skill);
    if (part != SkillPart::skills)
        for (const std::string& server : names.servers)
            if (fits(query, server) && !contains(found, server, &Completion::name))
                found.push_back({server, translate("Connected MCP server"), Completion::server});
    return found;
}

void run_built_in(App& app, const BuiltIn& command) {
    set_composer_text(app, "");
    if (command.name == "new")
        open_new_task(app);
    else if (!command.page.empty())
        show_page(app, {Page::Kind::settings, std::string(command.page)});
    else
        add_chip(app, "/" + std::string(command.name));
}

}  // namespace

std::vector<Completion> completions(MainWindow& window, Cx& cx) {
    const Composer& composer = window.app.composer;
    switch (composer.list) {
        case Composer::List::none: break;
        case Composer::List::commands: return commands(window.app);
        case Composer::List::files: return mentions(known_names(window, cx), composer.list_query);
        case Composer::List::skills:
            return skills(known_names(window, cx), composer.list_query,
                          window.memory.of<ComposerMemory>().skill_part);
    }
    return {};
}

void complete(MainWindow& window, Cx& cx, const Completion& chosen) {
    App& app = window.app;
    window.memory.of<ComposerMemory>().chosen = 0;
    app.focus_composer = true;
    // The list decides before the kind of entry does: a server picked after "$" becomes a chip,
    // one picked after "@" goes in the way a file does.
    if (app.composer.list == Composer::List::skills) {
        // Cuts at the last "$" and trims: "fix it  $rev" becomes "fix it ", and the chosen
        // "review" the chip "$review". If only white space stood before the "$", npos + 1 gives 0
        // and the text ends up empty.
        std::string text = app.composer.text.substr(0, app.composer.text.rfind('$'));
        text.resize(text.find_last_not_of(" \t\r\n") + 1);
        set_composer_text(app, text.empty() ? text : text + " ");
        add_chip(app, "$" + chosen.name);
    } else if (app.composer.list == Composer::List::files) {
        insert_file_mention(app, chosen.name);
    } else if (chosen.kind == Completion::built_in) {
        // The result is used without a check, so a built_in entry has to carry a name from
        // kBuiltIn, as those from commands() do.
        run_built_in(app, *std::ranges::find(kBuiltIn, chosen.name, &BuiltIn::name));
    } else if (chosen.name == "rename") {
        // Stays in the input so that more can be typed after it; other engine commands are
        // submitted at once.
        set_composer_text(app, "/rename ");
    } else {
        submit_composer_message(app, "/" + chosen.name);
    }
    cx.notify();
}

}  // namespace zelk::app
