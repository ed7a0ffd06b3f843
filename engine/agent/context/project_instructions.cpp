/*
 * Searches for rule files and has them framed as text, once for a session's start and again when
 * tools reach further folders. Search gathers global and project files directly, but files around
 * or below the root as candidates, which select reads, sorts and limits; finish then frames the
 * whole. Each path looked at is noted with its stamp in `examined`, which still_current compares
 * later. The caller passes back the visited folders and loaded files of earlier searches, so that
 * the same rules are not added twice.
 */
#include "engine/agent/context/project_instructions.h"

#include <sys/stat.h>

#include <algorithm>
#include <limits>
#include <tuple>

#include "base/contains.h"
#include "base/files/home.h"
#include "base/files/owner.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/agent/context/instruction_text.h"
#include "engine/conversation/instruction_files.h"

namespace zelk::agent {
namespace {

// Applies to one run of select, not to the whole session.
constexpr size_t kMostScopedFiles = 32;

void add_once(Texts& texts, std::string_view text) {
    if (!contains(texts, text)) texts.emplace_back(text);
}

// Counts the parts that aren't empty: "/a/b" has depth 2 and "/" has 0.
size_t depth(std::string_view path) {
    auto parts = split(path, '/');
    return parts.size() - static_cast<size_t>(std::ranges::count(parts, std::string_view()));
}

// Strictly.
bool is_below(std::string_view path, std::string_view folder) {
    return path != folder && is_inside(path, folder);
}

// Climbs from `folder`, itself included, to the first one whose `.git` passes counts_for, and
// returns an empty string when there is none up to the top. `.git` may be a file as well as a
// folder.
std::string repository_root(std::string_view folder) {
    struct stat status;
    // The owner is copied out because the loop overwrites `status`.
    const uid_t owner = ::stat(std::string(folder).c_str(), &status) == 0 ? status.st_uid : 0;
    for (std::string path(folder);; path = parent_path(path)) {
        if (::lstat(join_path(path, ".git").c_str(), &status) == 0 && counts_for(status, owner)) return path;
        if (path == "/" || path.empty()) return {};
    }
}

// Serves one search: either at_start or below, then finish once, since finish moves found_ away.
class Search {
public:
    Search(const InstructionSearch& wanted, Instructions& out) : wanted_(wanted), out_(out) {
        found_.workspace_root = wanted.workspace_root;
    }

    void at_start() {
        const std::string& root = wanted_.workspace_root;
        found_.at_start = true;
        out_.visited_folders.push_back(root);
        reached_.push_back(root);
        std::string home = home_folder();
        auto real = home.empty() ? fail("HomeNotSet") : resolve_path("/", home);
        if (real) {
            // Links among the user's own files may lead to other places in the home folder, hence
            // the last argument.
            read_all_of(state_folder(), found_.global, *real);
            if (is_inside(root, *real)) {
                // Takes the folders strictly between root and home: for home "/home/u" and root
                // "/home/u/a/b" that is just "/home/u/a". A root outside home gets no rules from
                // above, and a record says so.
                std::string folder(parent_path(root));
                for (; is_below(folder, *real); folder = parent_path(folder))
                    add_candidates(folder, false, {});
            } else {
                omit(root, Omission::not_below_home);
            }
        } else {
            omit("HOME", Omission::home_unavailable);
        }
        if (root.starts_with('/'))
            read_all_of(root, found_.project);
        else
            omit(root, Omission::unsafe_target);
        select();
    }

    // Collects candidates from each newly reached folder upwards. Inside the workspace the climb
    // stops short of the root; outside, it takes in the repository's root too, and needs both
    // may_read_outside and a repository.
    void below(const ReachedFolders& reached, Texts& reminded) {
        reminded_ = &reminded;
        for (const ReachedFolders::Path& path : reached.paths) {
            std::string folder(path.is_folder ? std::string_view(path.path) : parent_path(path.path));
            if (contains(reached.visited_folders, folder) || contains(out_.visited_folders, folder)) continue;
            // Noted before the checks below, so that a folder that turns out unusable isn't tried
            // again.
            out_.visited_folders.push_back(folder);
            if (!folder.starts_with('/')) {
                omit(folder.empty() ? "(empty target)" : folder, Omission::unsafe_target);
                continue;
            }
            // The workspace's own files are there since the session's start.
            std::string last = wanted_.workspace_root;
            bool inside = is_inside(folder, last);
            if (!inside) {
                last = reached.may_read_outside ? repository_around(folder) : "";
                if (last.empty()) continue;
            }
            // Must come before the loop, which changes `folder` as it climbs.
            add_once(reached_, folder);
            for (; is_below(folder, last); folder = parent_path(folder))
                add_candidates(folder, true, reached);
            if (!inside) add_candidates(last, true, reached);
        }
        // Asks about each file outside the workspace before select opens it; without a
        // may_read_outside they all go.
        std::erase_if(candidates_, [&](const Candidate& one) {
            return !is_inside(one.file.path, wanted_.workspace_root) &&
                   !(reached.may_read_outside && reached.may_read_outside(one.file.path));
        });
        select();
    }

    void finish() {
        out_.text = frame_instructions(std::move(found_), wanted_.limits, out_.notices);
        std::ranges::sort(out_.loaded_files);
        std::ranges::sort(out_.visited_folders);
    }

private:
    struct Candidate {
        InstructionFile file;
        bool nested{};
        size_t distance = std::numeric_limits<size_t>::max();  // to the nearest folder that counts
    };

    void omit(std::string_view path, Omission why) { found_.omitted.add(path, why, out_.notices); }

    // Gives nothing for a folder in home whose repository is home itself or lies above it.
    // Otherwise a `.git` in "/home/u" would make the whole home folder one project.
    static std::string repository_around(const std::string& folder) {
        std::string repository = repository_root(folder), home = home_folder();
        bool all_of_home = !home.empty() && is_inside(folder, home) && !is_below(repository, home);
        return all_of_home ? "" : repository;
    }

    std::optional<InstructionFile> read(const std::string& path, bool nested, std::string_view also_in = {}) {
        uint64_t stamp = instruction_stamp(path);  // before the text: a later change shows
        // Missing files are noted too, with stamp 0, so that still_current sees when one appears.
        out_.examined.push_back({path, stamp});
        auto limit = context_limit(wanted_.limits, config::ContextLimitName::project_instruction_file_bytes);
        InstructionRead read = read_instruction_file(path, limit, also_in);
        // The hook is asked only about files that could be read and aren't blank. Its refusal is
        // recorded like other omissions.
        if (read.file && wanted_.keep && !wanted_.keep(path, nested, stamp)) read = {{}, Omission::by_hook};
        if (read.left_out) omit(path, *read.left_out);
        return read.left_out ? std::nullopt : std::move(read.file);
    }

    // Relies on kInstructionFiles naming ZELK.md before zelk.md. Where the first gave text, the
    // second isn't read, whether or not the file system tells them apart.
    void read_all_of(const std::string& folder, std::vector<InstructionFile>& files,
                     std::string_view also_in = {}) {
        for (std::string_view name : conversation::kInstructionFiles) {
            // On a file system that ignores case the two are one.
            if (name == "zelk.md" && !files.empty() && file_name(files.back().path) == "ZELK.md") continue;
            auto file = read(join_path(folder, name), false, also_in);
            if (!file) continue;
            add_once(out_.loaded_files, file->path);
            files.push_back(std::move(*file));
        }
    }

    // Only notes paths; select reads them. Rules loaded earlier are not read again, but where they
    // are scoped, a reminder is due: if "/w/a" was reached before and now "/w/a/b" is, the climb
    // meets the rules of "/w/a" a second time.
    void add_candidates(const std::string& folder, bool nested, const ReachedFolders& before) {
        for (std::string_view name : conversation::kInstructionFiles) {
            std::string path = join_path(folder, name);
            if (contains(before.loaded_files, path)) {
                if (nested && contains(before.scoped_files, path)) add_once(*reminded_, path);
                continue;
            }
            // Several reached folders can share a parent, whose files must become candidates once.
            auto same = [&](const Candidate& one) { return one.file.path == path; };
            if (std::ranges::none_of(candidates_, same))
                candidates_.push_back({.file = {.path = path}, .nested = nested});
        }
    }

    // Reads the candidates and keeps those that are nearest to where the work is.
    void select() {
        std::vector<Candidate> selected;
        for (Candidate& one : candidates_) {
            std::string_view folder = parent_path(one.file.path);
            if (file_name(one.file.path) == "zelk.md" && !selected.empty() &&
                selected.back().file.path == join_path(folder, "ZELK.md"))
                continue;
            auto file = read(one.file.path, one.nested);
            if (!file) continue;
            one.file = std::move(*file);
            for (const std::string& reached : reached_)
                if (is_inside(reached, folder))
                    one.distance = std::min(one.distance, depth(reached) - depth(folder));
            selected.push_back(std::move(one));
        }
        // The inverted level puts deeper folders first among equal distances. The path comes last,
        // so that the order doesn't depend on that of the candidates.
        auto order = [](const Candidate& one, bool by_distance) {
            size_t level = depth(parent_path(one.file.path));
            return std::tuple(by_distance ? one.distance : 0, by_distance ? ~level : level,
                              std::string_view(one.file.path));
        };
        std::ranges::sort(selected, {}, [&](const Candidate& one) { return order(one, true); });
        // Must run before the resize, which would take the paths away.
        for (size_t i = kMostScopedFiles; i < selected.size(); ++i)
            omit(selected[i].file.path, Omission::too_many);
        if (selected.size() > kMostScopedFiles) selected.resize(kMostScopedFiles);
        // The second order is the one for reading, outermost first. Writer favours the last block
        // when room is short, so the deepest folder has to stand there.
        std::ranges::sort(selected, {}, [&](const Candidate& one) { return order(one, false); });
        for (Candidate& one : selected) {
            add_once(out_.loaded_files, one.file.path);
            (one.nested ? found_.below : found_.above).push_back(std::move(one.file));
        }
    }

    const InstructionSearch& wanted_;
    Instructions& out_;
    FoundInstructions found_;
    std::vector<Candidate> candidates_;
    Texts reached_;
    // Set by below alone. at_start passes `nested` as false, so add_candidates doesn't touch it
    // there.
    Texts* reminded_{};
};

}  // namespace

Instructions session_instructions(const InstructionSearch& wanted) {
    Instructions instructions;
    Search search(wanted, instructions);
    search.at_start();
    search.finish();
    return instructions;
}

// Takes fresh stamps without reading the texts. A file that changed, vanished or newly appeared
// makes this false; an empty list counts as current.
bool still_current(const Instructions& instructions) {
    return std::ranges::all_of(instructions.examined, [](const ContextSource& file) {
        return instruction_stamp(file.path) == file.stamp;
    });
}

NestedInstructions nested_instructions(const InstructionSearch& wanted, const ReachedFolders& reached) {
    NestedInstructions instructions;
    Search search(wanted, instructions);
    search.below(reached, instructions.reminded_files);
    search.finish();
    // Sorted so that the reminder reads the same whatever order the folders were reached in.
    std::ranges::sort(instructions.reminded_files);
    for (const std::string& file : instructions.reminded_files) {
        std::string& text = instructions.reminder;
        if (!text.empty()) text += '\n';
        auto shown = [&](std::string_view path) {
            return escape_markup(shown_path(wanted.workspace_root, path));
        };
        text += "<scoped-rules-reminder from=\"" + shown(file) + "\" scope=\"" + shown(parent_path(file)) +
                "\">The rules zelk added earlier for this folder still apply.</scoped-rules-reminder>";
    }
    return instructions;
}

}  // namespace zelk::agent
