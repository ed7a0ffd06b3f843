/*
 * Looks at a project folder's top level and its newest commits, and turns what it finds into at
 * most six suggested tasks. ideas_for_project() scans the folder once into a Look, then passes it
 * with one Ideas collector through the checks for each kind of project. The order of these checks
 * is the priority, because the collector drops whatever comes after the sixth idea. Prompts are
 * finished here in English, while titles keep their placeholder until they are shown.
 */
#include "app/state/project_ideas.h"

#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <optional>
#include <set>

#include "background/notes/secret_text.h"
#include "base/files/file.h"
#include "base/git/run.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/line_diff.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

constexpr size_t kMostIdeas = 6, kLongestTitle = 42, kMostManifestBytes = 1 << 20;

// The two placeholders are filled at different times: {} in the prompt by add(), {about} in the
// title by shown_title(), after which language is in use is known.
struct Idea {
    Phrase title;  // {about} and {} are where the subject stands
    std::string_view prompt;
};

class Ideas {
public:
    // Ideas beyond the limit and repeated ones are dropped silently, so callers needn't check
    // either.
    void add(const Idea& idea, std::string_view subject = {}) {
        StarterIdea made{idea.title, filled(idea.prompt, subject), std::string(subject)};
        if (all.size() < kMostIdeas && !has_idea(all, made)) all.push_back(std::move(made));
    }
    std::vector<StarterIdea> all;

private:
    static std::string filled(std::string_view text, std::string_view subject) {
        // Just the first {} is replaced: "in {}, list" with "app/" becomes "in app/, list". A text
        // without one is returned as it stands.
        const size_t at = text.find("{}");
        if (at == text.npos) return std::string(text);
        return std::string(text.substr(0, at)).append(subject).append(text.substr(at + 2));
    }
};

// What the folder holds directly, without descending into it. Folder names are gathered once,
// whereas has() asks the disk on each call. The folder's string is kept by reference and must
// outlive the object.
class Look {
public:
    explicit Look(const std::string& folder) : folder_(folder) {
        std::error_code error;
        // The overloads with an error code keep an unreadable folder from throwing; the loop ends
        // and what was found until then counts.
        for (std::filesystem::directory_iterator at(folder, error), end; !error && at != end;
             at.increment(error)) {
            std::string name = at->path().filename().string();
            // Compared by ending, as the part before it differs from project to project.
            apple |= name.ends_with(".xcodeproj") || name.ends_with(".xcworkspace");
            // A separate code, so that one entry whose type can't be read doesn't end the loop.
            // The link itself is examined, so a link to a folder isn't counted as a folder.
            std::error_code unknown;
            if (at->symlink_status(unknown).type() == std::filesystem::file_type::directory)
                folders.insert(std::move(name));
        }
        apple |= has({"Package.swift"});
    }

    // One of these files.
    bool has(std::initializer_list<std::string_view> names) const {
        return std::ranges::any_of(names, [&](std::string_view name) {
            // stat() follows links: a link to a regular file counts, a folder with a matching name
            // doesn't.
            struct stat status{};
            return ::stat(path(name).c_str(), &status) == 0 && S_ISREG(status.st_mode);
        });
    }
    std::string path(std::string_view name) const { return folder_ + "/" + std::string(name); }

    bool apple = false;
    // The transparent comparison lets contains() take a literal without building a string.
    std::set<std::string, std::less<>> folders;

private:
    const std::string& folder_;
};

struct Commit {
    std::string hash, title;
};

// The newest one that says something.
std::optional<Commit> last_commit(const std::string& folder, const Cancel& cancel) {
    // Four commits are asked for, so that some can be passed over below. Each line is the short
    // hash, a space and the subject.
    auto command = git::closed_git(folder, {"log", "-n", "4", "--pretty=format:%h %s"}, cancel);
    if (!command) return std::nullopt;
    auto result = run(*std::move(command), {.deadline = Deadline::in_ms(10'000)}, cancel);
    if (!result || !result->end.ok()) return std::nullopt;
    // Needs a name of its own: the lines below are views into it.
    const std::string said = to_valid_utf8(result->out);
    for (std::string_view line : split_lines(said)) {
        // For "a1b2c3d Fix crash" the end is 7 and the title "Fix crash". Without a space, find()
        // gives npos, which is capped to the line's length; the title is then empty and the line
        // is skipped.
        const size_t end = std::min(line.find(' '), line.size());
        const std::string_view title = trim(line.substr(end));
        // The title will stand on a card, so merges and titles that resemble a secret give way to
        // the next older commit.
        if (!title.empty() && !title.starts_with("Merge ") && !background::looks_like_secret(title))
            return Commit{std::string(line.substr(0, end)), std::string(title)};
    }
    return std::nullopt;
}

// Adds straight to the list, past the limit and the check for duplicates. That works because it
// runs first, while the list is empty.
void add_for_commit(Ideas& ideas, const std::string& folder, const Cancel& cancel) {
    const auto commit = last_commit(folder, cancel);
    if (!commit) return;
    std::string shown = commit->title;
    // A title of 50 characters is cut to 39, and the three dots bring it to 42 at most. Characters
    // are counted, not bytes, so none is split.
    if (count_characters(shown) > kLongestTitle)
        shown = std::string(trim(first_characters(shown, kLongestTitle - 3))) + "...";
    // By its hash: whoever wrote the title doesn't speak for the person.
    ideas.all.push_back({"Review recent commit: {about}"_t,
                         "Inspect the latest commit (`" + commit->hash +
                             "`) and check for regressions, missing edge cases, or follow-up cleanup.",
                         std::move(shown)});
}

void add_for_builds(Ideas& ideas, const Look& look) {
    const bool root = look.has({"Cargo.toml"}), app = look.has({"app/Cargo.toml"}),
               zig = look.has({"build.zig"});
    // With both build systems present, each gets a card of its own, and a Cargo.toml in the root
    // plays no part.
    if (app && zig) {
        ideas.add(
            {"Audit failing tests in app/"_t,
             "Run the test suite in `app/` and diagnose any failing or flaky tests with minimal fixes."});
        ideas.add({"Check build.zig and build scripts"_t,
                   "Inspect `build.zig` and workspace build scripts for stale flags, unused steps, or "
                   "cross-platform build issues."});
    } else if (root || app) {
        // The root manifest wins if app/ has one too. The subject fills the prompt; these titles
        // have no {about}.
        ideas.add({root ? "Run cargo test in the Rust workspace"_t : "Run cargo test in app/"_t,
                   "Run `cargo test` in {}, list compiler warnings, and fix the highest-impact issues."},
                  root ? "the Rust workspace" : "app/");
        ideas.add(
            {"Audit Cargo.toml dependencies"_t,
             "Inspect `Cargo.toml` dependencies and module boundaries for unused crates, feature bloat, or "
             "compile bottlenecks."});
    } else if (zig) {
        ideas.add({"Run zig build test"_t,
                   "Run `zig build test` and inspect `build.zig` for failing assertions or platform target "
                   "issues."});
    }
}

void add_for_scripts(Ideas& ideas, const Look& look) {
    // The manifest is searched as lower-case text and not parsed. The quotes in the searched words
    // matter: "next" is found as a whole JSON string, but not within "next-auth". If reading
    // fails, the text is empty and no idea comes of it.
    const std::string manifest =
        lower_ascii(read_file(look.path("package.json"), kMostManifestBytes).value_or(""));
    // The order matters, since a Next.js project usually lists "react" as well. The first hit ends
    // the loop, so one framework is named.
    constexpr std::pair<std::string_view, std::string_view> kFrameworks[] = {
        {R"("next")", "Next.js"}, {R"("astro")", "Astro"}, {R"("vite")", "Vite"}, {R"("react")", "React"}};
    for (const auto& [word, name] : kFrameworks) {
        if (!manifest.contains(word)) continue;
        ideas.add({"Inspect {about} mobile layout & performance"_t,
                   "Audit the {} views for mobile overflow, layout shifts, and heavy client bundles."},
                  name);
        ideas.add({"Audit {about} routes and handlers"_t,
                   "Trace the main {} routes and API handlers for error handling, loading states, and edge "
                   "cases."},
                  name);
        break;
    }
    // Either script is enough for the card. A bun lock file puts "bun" into the prompt; without
    // one the wording leaves the runner open.
    if (manifest.contains(R"("test")") || manifest.contains(R"("lint")"))
        ideas.add({"Run project test and lint scripts"_t,
                   "Run the test and lint scripts from `package.json` using {} and fix any failing checks."},
                  look.has({"bun.lock", "bun.lockb"}) ? "bun" : "the configured package runner");
}

void add_for_folders(Ideas& ideas, const Look& look) {
    if (look.folders.contains("tests"))
        ideas.add({"Check test coverage in tests/"_t,
                   "Review `tests/` against recent source changes and add a focused regression test for an "
                   "uncovered edge case."});
    if (look.folders.contains("scripts"))
        ideas.add({"Audit automation in scripts/"_t,
                   "Inspect `scripts/` for brittle paths, missing error handling, or outdated commands."});
    if (look.folders.contains("docs"))
        ideas.add({"Verify docs/ against current code"_t,
                   "Compare key guides in `docs/` against the current implementation and flag outdated "
                   "instructions."});
    // Fits nearly any project, so it is added just where three ideas or fewer were found before
    // it.
    if (look.folders.contains("src") && ideas.all.size() <= 3)
        ideas.add({"Audit error handling in src/"_t,
                   "Scan `src/` for silent error swallowing, panics, or missing user-facing recovery "
                   "messages."});
}

}  // namespace

std::string StarterIdea::shown_title() const { return translate(title, {{"about", about}}); }

bool has_idea(const std::vector<StarterIdea>& ideas, const StarterIdea& idea) {
    return std::ranges::any_of(ideas, [&](const StarterIdea& known) {
        // The English text identifies a title whatever the interface language. A differing subject
        // makes a different idea only if the title shows it: "Audit {about} routes and handlers"
        // for Vite and for Astro are two, but a cargo test card with the same title is one.
        return known.title.english == idea.title.english &&
               (known.about == idea.about || !idea.title.english.contains("{about}"));
    });
}

std::vector<StarterIdea> ideas_for_project(const std::string& folder, const Cancel& cancel) {
    struct stat status{};
    // Checked before any scan or git call; a blank path, a missing folder or a plain file gives no
    // ideas.
    if (trim(folder).empty() || ::stat(folder.c_str(), &status) != 0 || !S_ISDIR(status.st_mode)) return {};
    Ideas ideas;
    const Look look(folder);
    add_for_commit(ideas, folder, cancel);
    add_for_builds(ideas, look);
    if (look.has({"package.json"})) add_for_scripts(ideas, look);
    if (look.has({"pyproject.toml", "requirements.txt"}))
        ideas.add({"Run Python tests and check types"_t,
                   "Run the Python test suite and audit key modules for unhandled exceptions or missing type "
                   "annotations."});
    if (look.has({"go.mod"}))
        ideas.add({"Run go test with race detector"_t,
                   "Run `go test -race ./...` and investigate any failing tests or concurrency hazards."});
    if (look.apple)
        ideas.add({"Check Swift build and UI states"_t,
                   "Verify the Swift target builds cleanly and audit main views for layout clipping or state "
                   "bugs."});
    // One card for deployment: where a Wrangler configuration exists, a Dockerfile isn't
    // considered.
    if (look.has({"wrangler.toml", "wrangler.json", "wrangler.jsonc"}))
        ideas.add(
            {"Audit Cloudflare Worker config"_t,
             "Inspect the Wrangler configuration, bindings, and request handlers for misconfigurations or "
             "cold-start overhead."});
    else if (look.has({"Dockerfile"}))
        ideas.add(
            {"Review Dockerfile layers and size"_t,
             "Inspect the `Dockerfile` for layer caching efficiency, security best practices, and image "
             "size reductions."});
    add_for_folders(ideas, look);
    // A member of a local object isn't moved implicitly on return; without the move the list would
    // be copied.
    return std::move(ideas.all);
}

}  // namespace zelk::app
