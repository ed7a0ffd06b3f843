/*
 * Looks through the skill roots of a workspace and builds the list of skills, with the problems
 * met on the way. `SkillScan::look` has a `Look` read each root into a `Seen`, then merges these
 * in the order of the roots, so an earlier root wins where two lead to the same folder. What was
 * seen is kept in `before_`, and the next scan takes over candidates whose folder and file haven't
 * changed without opening them. A cancelled scan returns no list and leaves nothing to reuse.
 */
#include "engine/extensions/skills/skill_scan.h"

#include <fcntl.h>
#include <fmt/format.h>

#include <algorithm>
#include <cerrno>
#include <set>
#include <utility>

#include "base/crypto/hash.h"
#include "base/files/owner.h"
#include "base/files/path.h"
#include "base/json/writer.h"
#include "base/net/url.h"
#include "base/sync/deadline.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/extensions/skills/skill_folder.h"

namespace zelk::extensions {
namespace {

// Any failure gives nothing, whatever its cause. Without `follow` a link is described itself, not
// its target.
std::optional<struct stat> status_at(int folder, const std::string& name, bool follow) {
    struct stat status;
    if (::fstatat(folder, name.c_str(), &status, follow ? 0 : AT_SYMLINK_NOFOLLOW) != 0) return std::nullopt;
    return status;
}

// A root without `around` takes everything, and the others ask `counts_for`.
bool counts(const SkillRoot& root, const struct stat& status) {
    return !root.around || counts_for(status, *root.around);
}

// Whoever knows the roots can tell an old location from one of now.
std::string key_of(const std::vector<SkillRoot>& roots) {
    // The zero byte ends each path, as no path can contain one. Otherwise "a" and "bc" would give
    // the same key as "ab" and "c".
    std::string paths;
    for (const SkillRoot& root : roots)
        paths.append(root.known_as.empty() ? root.path : root.known_as).append(1, '\0');
    return fmt::format("{:016x}", stable_hash(paths));
}

}  // namespace

class SkillScan::Look {
public:
    Look(const SkillReach& reach, const Cancel& cancel) : reach_(reach), cancel_(cancel) {}

    Result<Seen> look_into(const SkillRoot& root, Seen* before) {
        Seen seen{.path = root.path, .candidates = {}, .problem = {}};
        // Moves `seen` away, so its result has to be returned at once.
        auto unreadable = [&] {
            seen.problem = SkillProblem{.path = root.path, .source = root.source, .whole_root = true};
            return std::move(seen);
        };
        // Most roots aren't there. A file in the way is another matter.
        struct stat status;
        if (::stat(root.path.c_str(), &status) != 0) return errno == ENOENT ? std::move(seen) : unreadable();
        if (!counts(root, status)) return seen;
        const auto folder = open_skill_folder(root.path, root.reach, reach_);
        auto names = folder ? folder->names() : std::unexpected(folder.error());
        if (!names) return unreadable();
        // The old candidates were stored in this order too, so one pass through both lists is
        // enough to pair them.
        std::ranges::sort(*names);
        auto known = before ? before->candidates.begin() : std::vector<Candidate>::iterator();
        for (std::string& name : *names) {
            if (cancel_.requested()) return fail("Cancelled");
            Candidate* same = nullptr;
            if (before) {
                while (known != before->candidates.end() && known->name < name) ++known;
                // With a and c known and a, b and c there now, b moves the pointer on to c and
                // finds no match, and c then finds its own.
                if (known != before->candidates.end() && known->name == name) same = &*known;
            }
            if (auto found = look_at(root, *folder, std::move(name), same))
                seen.candidates.push_back(std::move(*found));
        }
        return seen;
    }

private:
    std::optional<Candidate> look_at(const SkillRoot& root, const Folder& folder, std::string name,
                                     Candidate* before) const {
        // Doesn't follow links, so that a link can be told from a folder. Plain files are dropped,
        // and so are links where the root has no `reach`.
        auto status = status_at(folder.fd(), name, false);
        const bool link = status && S_ISLNK(status->st_mode);
        if (!status || (!S_ISDIR(status->st_mode) && (!link || root.reach.empty()))) return std::nullopt;
        Candidate found{.name = std::move(name), .folder = {}, .file = {}, .header = {}, .problem = {}};
        auto refuse = [&](SkillProblem::Kind kind, HeaderFault fault = {}) {
            found.problem = SkillProblem{.path = join_path(root.path, found.name),
                                         .source = root.source,
                                         .kind = kind,
                                         .fault = fault};
            return std::move(found);
        };
        using Kind = SkillProblem::Kind;
        // From here on the status is the target's. A link that leads nowhere is reported rather
        // than passed over.
        if (link) status = status_at(folder.fd(), found.name, true);
        if (!status) return refuse(Kind::linked_candidate_unavailable);
        if (!counts(root, *status)) return std::nullopt;
        found.folder = identity_of(*status);
        if (const auto file = status_at(folder.fd(), found.name + "/" + std::string(kSkillFile), true)) {
            found.file = stamp_of(*file);
            // Measured against the start of the scan. A file whose stamp isn't settled is read
            // again next time, even if the stamp looks the same.
            found.sure = found.file->is_settled(started_ms_);
        }
        // The old result is taken whole, with its header or its problem. The test for a file
        // matters because two missing stamps would compare equal.
        if (before && before->sure && before->file && before->file == found.file &&
            before->folder == found.folder)
            return std::move(*before);

        const std::string path = join_path(root.path, found.name);
        // A plain folder is opened from the root already held open, a link by its path and within
        // the root's `reach`.
        auto opened = link ? open_skill_folder(path, root.reach, reach_) : folder.folder(found.name);
        if (!opened && link) return refuse(Kind::linked_candidate_unavailable);
        // A folder that vanished since the names were read is simply left out. Other failures are
        // reported.
        if (!opened)
            return opened.error() == "FileNotFound" ? std::nullopt : std::optional(refuse(Kind::unreadable));
        const auto file = open_skill_file(*opened, root.reach, reach_);
        if (!file) return refuse(Kind::unreadable);
        // A folder without a skill file isn't a skill, and that is no problem to report.
        if (!*file) return std::nullopt;
        // Asks the open file itself, since the path may lead elsewhere by now. The size for
        // reading the header comes from here too.
        struct stat now;
        if (::fstat((*file)->get(), &now) != 0) return refuse(Kind::unreadable);
        if (!counts(root, now)) return std::nullopt;
        const auto text = read_header_text((*file)->get(), static_cast<uint64_t>(now.st_size));
        if (!text) return refuse(text.error() == "StreamTooLong" ? Kind::oversized : Kind::unreadable);
        auto header = read_skill_header(*text, found.name);
        if (!header) return refuse(Kind::invalid_metadata, header.error());
        found.header = std::move(*header);
        return found;
    }

    const SkillReach& reach_;
    const Cancel& cancel_;
    // Set once per `Look`, so all roots of a scan are measured against the same moment.
    const int64_t started_ms_ = wall_ms();
};

Result<Skills> SkillScan::look(const SkillReach& reach, const Cancel& cancel) {
    // What was seen under another reach may not be open to this one, or may have been refused
    // then, so none of it is reused.
    if (reach != reach_) before_.clear();
    reach_ = reach;
    Skills skills;
    skills.roots = skill_roots(workspace_);
    skills.key = key_of(skills.roots);

    Look look(reach_, cancel);
    // Empties `before_` for the time of the scan. If a root fails below, it stays empty and the
    // next scan reads everything.
    std::vector<Seen> seen, before = std::exchange(before_, {});
    for (const SkillRoot& root : skills.roots) {
        const auto known = std::ranges::find(before, root.path, &Seen::path);
        seen.push_back(TRY(look.look_into(root, known == before.end() ? nullptr : &*known)));
    }
    // Comes before the merge because `told` keeps views into the headers stored here, and `place`
    // finds the `Seen` of each root by its number.
    before_ = std::move(seen);

    std::set<std::pair<uint64_t, uint64_t>> folders;  // one may be reached through several roots
    std::set<std::pair<std::string_view, std::string_view>> told;
    for (uint32_t place = 0; place < skills.roots.size(); ++place) {
        const SkillRoot& root = skills.roots[place];
        if (before_[place].problem) skills.problems.push_back(*before_[place].problem);
        for (const Candidate& one : before_[place].candidates) {
            // A candidate without a header has a problem. Only one whose header was read, even if
            // invalid, claims its folder, so an unreadable one doesn't keep another root from
            // offering the same folder.
            const bool opened = one.header || one.problem->kind == SkillProblem::Kind::invalid_metadata;
            // Passes over the second way to a folder altogether, so that neither the skill nor its
            // problem appears twice.
            if (opened && !folders.emplace(one.folder.device, one.folder.inode).second) continue;
            if (one.problem) skills.problems.push_back(*one.problem);
            if (!one.header) continue;
            const std::string folder = join_path(root.path, one.name);
            // A path that isn't UTF-8 is only counted, not told. Like an identical copy, the skill
            // still joins `skills.all` below, where a location can find it.
            if (!is_utf8(folder))
                ++skills.untold;
            else if (told.emplace(one.header->name, one.header->description).second)
                skills.told.push_back(static_cast<uint32_t>(skills.all.size()));
            else if (trace_on("skills"))
                trace(
                    "skills",
                    "catalog omitted identical copy name={} path={}: an earlier copy with the same name and "
                    "description is listed",
                    json::quoted(one.header->name), json::quoted(folder));
            // The number put into `told` above is the place this skill takes now, so nothing may
            // be added in between. The location uses the folder's name, not the header's: "my
            // skill" under root 1 ends in ":1/my%20skill".
            skills.all.push_back(
                {.name = one.header->name,
                 .description = one.header->description,
                 .location = fmt::format("skill:{}:{}/{}", skills.key, place, percent_encode(one.name)),
                 .folder = folder,
                 .root = place,
                 .source = root.source,
                 .label = root.label});
        }
    }
    return skills;
}

}  // namespace zelk::extensions
