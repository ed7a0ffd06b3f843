/*
 * Gathers suggestions for a first prompt, from the most particular to the most general: changed
 * files, the ideas that came with the facts, phones, topics of recent tasks, the person's role and
 * the project at large. starter_ideas() runs these steps in order on one list, and the order is
 * the ranking, as nothing sorts the list afterwards. Titles of recent tasks are put in small
 * letters once, and the tests for phones and topics rely on it. The first two steps leave out an
 * idea that has_idea() finds in the list; the later ones add theirs without asking.
 */
#include "app/chat/starter_ideas.h"

#include <algorithm>
#include <span>

#include "background/notes/secret_text.h"
#include "base/contains.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

// Both are fixed English texts. The prompt is written as a full sentence, because a phrase with
// the project or the file is put before it.
struct Words {
    Phrase title;  // {about}: the project, or a file
    std::string_view prompt;
};

// The row is the number that starter_ideas() works out from the role: 0 for any role without its
// own row, then designer, founder and researcher. Moving a row means changing the numbers there.
constexpr Words kRoleIdeas[][2] = {
    {{"Find what delays the first screen in {about}"_t,
      "Trace startup from the entry point. Identify one avoidable file read or slow operation."},
     {"Turn a recent bug fix into a regression test in {about}"_t,
      "Inspect a recently changed function and add one focused regression test for an uncovered edge case."}},
    {{"Polish the first screen in {about}"_t,
      "Review spacing, typography and keyboard focus in the first screen. Propose one specific improvement."},
     {"Check small windows in {about}"_t,
      "Find where controls clip in a narrow window and fix the highest-impact issue."}},
    {{"Improve the first run in {about}"_t,
      "Identify a barrier to completing the first task and suggest a concrete change."},
     {"Prepare a release note in {about}"_t,
      "Summarize the latest user-visible changes from the commit history in plain language."}},
    {{"Check the evidence in {about}"_t,
      "Compare the main claims in the docs to the implementation and cite the relevant files."},
     {"Trace a result in {about}"_t,
      "Explain how an input becomes an output, with links to the relevant code."}}};

// Added for everyone, at the end of the list.
constexpr Words kGeneralIdeas[] = {
    {"Map a typical user journey · {about}"_t,
     "Follow the most common task from entry point to saved result. Note the files involved and one likely "
     "failure point."},
    {"Find expensive background work · {about}"_t,
     "Locate polling, uncached reads or repeated network requests. Quantify the most likely source of idle "
     "overhead."},
    {"Plan a safe release · {about}"_t,
     "List the shortest build and smoke checks for this project based on the existing scripts."},
    {"Improve error recovery · {about}"_t,
     "Trace the most common failing action and suggest a recovery message that tells the user what to do."},
    {"Explain the last three commits · {about}"_t,
     "Summarize the three most recent commits and identify which user flows they affected."},
    {"Find a quick accessibility fix · {about}"_t,
     "Check visible labels, keyboard focus and contrast on the main screen. Fix one issue and verify it."}};

// These titles have no {about}, so the ideas are made without a text to fill it.
constexpr Words kPhoneIdeas[] = {
    {"Try the first launch on a small iPhone"_t,
     "Use a local simulator to check the first screen with large text and the keyboard open. Report clipped "
     "actions and include a screenshot if available."},
    {"See what happens when the app goes offline"_t,
     "Trace the first network request on iOS. Simulate a timeout in a local test and check that retry "
     "restores the screen without duplicate data."},
    {"Check the iOS build before opening Xcode"_t,
     "Identify the shared scheme and run a local simulator build without signing. Explain the first "
     "actionable error with its file and line."}};

// Keywords are parts of words in small letters: "animat" meets both "animate" and "animation".
// Fill all four, since a missing one would be an empty text, which any title contains.
struct Topic {
    std::string_view keywords[4];
    Words words;
};
// Between topics of equal score the one further up wins.
constexpr Topic kTopics[] = {
    {{"token", "cost", "budget", "usage"},
     {"Measure the cost of a small task"_t,
      "Use a mock provider to count calls, input size and retries on a small edit. Show where we send "
      "redundant context."}},
    {{"animat", "motion", "shimmer", "scroll"},
     {"Check animation smoothness"_t,
      "Trace the busiest animation in this project. Look for a redraw that continues after the view closes "
      "and verify a fix."}},
    {{"queue", "crew", "agent", "thread"},
     {"Test a handoff between tasks"_t,
      "Trace what happens when a follow-up arrives during a run. Check for duplicate execution or messages "
      "lost on cancellation."}},
    {{"deploy", "release", "build", "install"},
     {"Rehearse a release locally"_t,
      "Use the existing packaging scripts to check versioning and required files. Stop before publishing or "
      "installing."}},
    {{"sidebar", "composer", "layout", "settings"},
     {"Check layout at small widths"_t,
      "Review the main navigation and input at the smallest supported size. Find a clipped control and "
      "verify a fix."}},
    {{"memory", "lag", "slow", "performance"},
     {"Check idle resource use"_t,
      "Identify recurring work after a task finishes and measure its impact before suggesting changes."}}};

bool has_any(std::string_view text, std::span<const std::string_view> words) {
    return std::ranges::any_of(words, [&](std::string_view word) { return text.contains(word); });
}

// A file that a person wrote: no output of a tool, nothing hidden, no secret.
bool is_source(const ChangedFile& file) {
    if (file.status.contains('D') || background::looks_like_secret(file.path)) return false;
    // It stands in a prompt.
    if (!is_utf8(file.path) || file.path.find_first_of("\n\r`") != file.path.npos) return false;
    static constexpr std::string_view kMadeFolders[] = {
        "node_modules", "dist", "build", "target", "vendor", "out", "Pods", "xcuserdata", "DerivedData"};
    // Goes through all parts of the path, the file's name included: "web/dist/app.js" falls out
    // for its folder, ".eslintrc.js" for its dot. Folder names are compared with their capitals.
    for (std::string_view part : split(file.path, '/'))
        if (part.starts_with('.') || contains(kMadeFolders, part)) return false;
    // Small letters make "App.MIN.JS" fall out like "app.min.js", and they let the endings below
    // match whatever their case.
    const std::string name = lower_letters(std::string_view(file.path).substr(file.path.rfind('/') + 1));
    for (std::string_view made : {".min.", ".generated.", ".gen.", ".pb.", "_pb2."})
        if (name.contains(made)) return false;
    static constexpr std::string_view kEndings[] = {
        "c",    "cc", "cpp", "cs",     "css", "dart", "ex",    "go",  "h",   "hpp", "html",
        "java", "js", "kt",  "m",      "jsx", "lua",  "php",   "py",  "rb",  "rs",  "scala",
        "scss", "sh", "sql", "svelte", "ts",  "mm",   "swift", "tsx", "vue", "zig"};
    const size_t dot = name.rfind('.');
    // The dot is checked first, as npos + 1 is 0: a file without an ending that is simply called
    // "go" would otherwise pass for source.
    return dot != std::string::npos && contains(kEndings, std::string_view(name).substr(dot + 1));
}

// `stem` must be in small letters, `file` is the name as it is written. The first match wins, so
// the order counts: "login_test" gets the idea for signing in, not the one for tests, and
// "search_view" the one for searches.
StarterIdea idea_for(const std::string& file, std::string_view stem) {
    Words words{
        "Find a regression in {about}"_t,
        "Read the diff and its closest caller. Check a boundary case affected by the change and report "
        "only reproducible problems."};
    if (stem.contains("login") || stem.contains("auth"))
        words = {"Try signing in with an expired session"_t,
                 "Check what happens after a session expires mid-request. Verify that retrying does not loop "
                 "or lose the current screen."};
    else if (stem.contains("cart") || stem.contains("checkout"))
        words = {"Try a double tap at checkout"_t,
                 "Test rapid repeated taps and a slow response locally. Check for duplicate submissions "
                 "without placing real orders."};
    else if (stem.contains("search"))
        words = {"Check what happens when you clear a search"_t,
                 "Simulate a slow query followed by clearing the field. Check that stale results cannot "
                 "reappear."};
    else if (stem.contains("test"))
        words = {"Run the changed tests in {about}"_t,
                 "Run only the affected tests. Explain any failure and give me the smallest reproducible "
                 "case."};
    else if (file.ends_with(".css") || file.ends_with(".tsx") || stem.contains("view") ||
             stem.contains("screen"))
        words = {"Try a narrow screen with {about}"_t,
                 "Check the updated UI with long labels and larger text. Show the first clipped or "
                 "overlapping control and a minimal fix."};
    // The name stands between backticks, which is why is_source() turns away paths with a backtick
    // or a line break. As the third value it is there for the {about} of the title.
    return {words.title, "Review the local changes in `" + file + "`. " + std::string(words.prompt), file};
}

// Collects pointers into `changed`, which have to last only as long as this call.
void add_for_changes(std::vector<StarterIdea>& ideas, const std::vector<ChangedFile>& changed) {
    std::vector<const ChangedFile*> files;
    for (const ChangedFile& file : changed)
        if (is_source(file)) files.push_back(&file);
    // Most changed lines first, added and removed together: 5 and 40 go before 30 and 10. Equal
    // ones keep the order they came in.
    std::ranges::stable_sort(files, std::greater(),
                             [](const ChangedFile* file) { return file->added + file->removed; });
    // Looks at the first two files only. One that is passed over for its long name uses up its
    // place; the third doesn't move up.
    for (size_t i = 0; i < std::min<size_t>(files.size(), 2); ++i) {
        const std::string name = files[i]->path.substr(files[i]->path.rfind('/') + 1);
        // The stem ends at the first dot, not the last: "Login.test.tsx" gives "login".
        const std::string stem = lower_letters(name.substr(0, name.find('.')));
        if (count_characters(stem) > 36) continue;
        StarterIdea idea = idea_for(name, stem);
        // Two files can lead to the same idea, as "login.ts" and "auth.ts" do.
        if (!has_idea(ideas, idea)) ideas.push_back(std::move(idea));
    }
}

// Finds whole words, unlike has_any(): "ios" is in "fix ios build" but not in "kiosk". The title
// must be in small letters, as capitals don't count as part of a word here.
bool has_word(std::string_view title, std::initializer_list<std::string_view> words) {
    auto is_part = [](char c) { return c < 0 || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9'); };
    for (std::string_view word : words)
        for (size_t at = title.find(word); at != std::string_view::npos; at = title.find(word, at + 1)) {
            // A hit inside another word doesn't end the search. In "kiosk ios" the one at 1 has
            // letters on both sides, and the next, at 6, counts.
            const size_t end = at + word.size();
            if ((at == 0 || !is_part(title[at - 1])) && (end == title.size() || !is_part(title[end])))
                return true;
        }
    return false;
}

// Looks at all changed files, also at those that is_source() would drop, since any file below
// "ios/" tells what the project is.
bool is_for_phones(const IdeaFacts& facts, const std::vector<std::string>& titles) {
    return std::ranges::any_of(facts.changed,
                               [](const ChangedFile& file) {
                                   return file.path.starts_with("ios/") || file.path.ends_with(".swift");
                               }) ||
           std::ranges::any_of(
               titles, [](const std::string& title) { return has_word(title, {"iphone", "xcode", "ios"}); });
}

// What the last tasks were about.
void add_for_topics(std::vector<StarterIdea>& ideas, const std::vector<std::string>& titles,
                    const std::string& project) {
    std::vector<std::pair<size_t, const Topic*>> found;
    for (const Topic& topic : kTopics) {
        size_t score = 0;
        // The first title weighs 10, the tenth 1: a topic in titles 0 and 3 has 10 + 7 = 17. A
        // title counts once per topic, however many keywords it has. There must be no more than
        // ten titles, or the unsigned difference would wrap to a huge score; starter_ideas() sees
        // to that.
        for (size_t i = 0; i < titles.size(); ++i)
            if (has_any(titles[i], topic.keywords)) score += 10 - i;
        if (score > 0) found.emplace_back(score, &topic);
    }
    // Stable, so that equal scores keep the order of kTopics and the same titles give the same
    // ideas.
    std::ranges::stable_sort(found, std::greater(), [](const auto& entry) { return entry.first; });
    for (size_t i = 0; i < std::min<size_t>(found.size(), 2); ++i) {
        const Words& words = found[i].second->words;
        ideas.push_back({words.title, "In " + project + ": " + std::string(words.prompt)});
    }
}

}  // namespace

// Never comes back empty: two ideas for the role, the one for the README and the six general ones
// are there whatever the facts say.
std::vector<StarterIdea> starter_ideas(const IdeaFacts& facts) {
    const std::string& project = facts.project;
    std::vector<StarterIdea> ideas;
    add_for_changes(ideas, facts.changed);
    for (const StarterIdea& idea : facts.for_kind)
        if (!has_idea(ideas, idea)) ideas.push_back(idea);

    std::vector<std::string> titles;
    // The limit of ten belongs to the weights in add_for_topics(); raising it here means changing
    // them there.
    for (size_t i = 0; i < std::min<size_t>(facts.recent_titles.size(), 10); ++i)
        titles.push_back(lower_letters(facts.recent_titles[i]));
    if (facts.known && is_for_phones(facts, titles))
        for (const Words& words : kPhoneIdeas)
            ideas.push_back({words.title, "In " + project + ", " + std::string(words.prompt)});
    add_for_topics(ideas, titles, project);

    // For the ideas whose title names the project: the third value is what {about} stands for.
    auto add = [&](const Words& words) {
        ideas.push_back({words.title, "In " + project + ": " + std::string(words.prompt), project});
    };
    const int role = facts.role == "designer"     ? 1
                     : facts.role == "founder"    ? 2
                     : facts.role == "researcher" ? 3
                                                  : 0;
    for (const Words& words : kRoleIdeas[role]) add(words);
    // Not through add(), as this prompt goes without the project's name before it.
    ideas.push_back({"Try setting up {about} from the README"_t,
                     "Compare the README setup steps to the build files. Flag stale commands with "
                     "replacements.",
                     project});
    for (const Words& words : kGeneralIdeas) add(words);
    return ideas;
}

}  // namespace zelk::app
