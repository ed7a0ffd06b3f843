/*
 * Works out a change of one file in memory and writes nothing: it finds the file, reads what it
 * holds, makes the new content and keeps both with a preview, for a later step to judge and carry
 * out. Errors of the process end the call as errors, while whatever is wrong with the file or the
 * request becomes a refusal in words. The folder closed to tools is shared state, to be set before
 * a change is prepared. A prepared change is then described for the policy, with the file and the
 * folders it touches or makes.
 */
#include "engine/tools/files/prepare_change.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/text/cut.h"
#include "engine/tools/files/change_preview.h"
#include "engine/tools/files/file_mark.h"

namespace zelk::tools {
namespace {

constexpr size_t kMaxPlaces = 256;
// In bytes, 32 MiB, for the old and the new content taken together.
constexpr size_t kMaxBothFiles = 32 << 20;

using Outcome = std::variant<PreparedChange, ChangeRefusal>;

// Errors of the process say nothing about the file: they end the call.
bool is_process_error(const Error& error) {
    for (std::string_view name :
         {"OutOfMemory", "ProcessFdQuotaExceeded", "SystemFdQuotaExceeded", "Unexpected"})
        if (error == name) return true;
    return false;
}

std::string target_refusal(const Error& error) {
    struct Word {
        std::string_view error, word;
    };
    // Kept for an error that the table lacks, so each one gets some word. Several names may share
    // a word, but no name stands there twice, so the loop needs no early end.
    std::string_view found = "filesystem_unavailable";
    for (const Word& word :
         {Word{"PathOutsideWorkspace", "path_outside_workspace"}, Word{"FileNotFound", "file_not_found"},
          Word{"HomeNotSet", "home_not_set"}, Word{"InvalidPath", "invalid_path"},
          Word{"WorkspaceUnavailable", "workspace_unavailable"},
          Word{"TooManyPathComponents", "too_many_path_components"}, Word{"AccessDenied", "access_denied"},
          Word{"PermissionDenied", "access_denied"}, Word{"NotDir", "not_directory"},
          Word{"SymLinkLoop", "symlink_loop"}, Word{"NameTooLong", "name_too_long"},
          Word{"BadPathName", "bad_path_name"}, Word{"PathAlreadyExists", "path_state_changed"},
          Word{"IsDir", "path_state_changed"}})
        if (error == word.error) found = word.word;
    return "file mutation target resolution failed: " + std::string(found);
}

ChangeRefusal preparation_refusal(std::string_view why) {
    return {.message = "file mutation preparation failed: " + std::string(why)};
}

// Hooks run what this file trusts: a model that could write it could run anything.
bool is_hook_trust_file(std::string_view path) {
    std::string trust = state_path("hooks-trust.json");
    // The file may be missing still, and a link in its own place isn't followed. If it can't be
    // resolved, its plain path is compared; without a state path that is empty and equals no
    // absolute path.
    auto real = trust.empty() ? fail("FileNotFound") : resolve_path("", trust, {Reach::by_name, true, false});
    // Case is ignored because some file systems take another spelling for the same file.
    return equal_ignoring_case(path, real.value_or(trust));
}

std::string kept_folder;  // empty: none

// Only commands that its owner signs may lie there.
bool is_kept(std::string_view path) {
    if (kept_folder.empty()) return false;
    const auto real = resolve_path("", kept_folder, {Reach::by_name, true, false});
    // The folder is resolved at each call, as it may be made or moved after it was set. The view
    // looks into real or kept_folder, which both outlive it here.
    const std::string_view folder = trim(real ? std::string_view(*real) : std::string_view(kept_folder), "/");
    path.remove_prefix(std::min<size_t>(path.starts_with('/'), path.size()));
    // Neither side has its leading slash any more, and the match must end at a whole name: tmp/ctl
    // covers tmp/ctl itself and tmp/ctl/a, but not tmp/ctlx. An empty folder is the root, which
    // covers everything.
    return starts_ignoring_case(path, folder) &&
           (folder.empty() || path.size() == folder.size() || path[folder.size()] == '/');
}

// The path serves for messages and rules; the file is opened through the folder that the walk
// holds.
struct Target {
    std::string path;
    Walk walk;
};
Result<Target> find_target(const std::string& workspace_root, const ChangeRequest& request) {
    // An edit needs a file that is there, while a write may name a new one. A link in the last
    // place is not followed.
    Target target;
    target.path =
        TRY(resolve_path(workspace_root, trim(request.path),
                         {.reach = Reach::by_name, .may_be_missing = !request.edit, .follow_last = false}));
    if (target.path.size() > kMaxPath) return fail("InvalidPath");
    target.walk = TRY(walk_to(target.path));
    if (target.walk.places.size() > kMaxPlaces) return fail("TooManyPathComponents");
    // The file can vanish between resolving and walking, so an edit asks again.
    if (request.edit && !target.walk.target()) return fail("FileNotFound");
    return target;
}

Result<std::variant<std::string, ChangeRefusal>> read_target(const Walk& walk, const std::string& path) {
    std::string name(file_name(path));
    struct stat status;
    // Opened by its last name in the folder that the walk holds, so a folder swapped on the way
    // since then makes no difference. O_NOFOLLOW refuses a link in the file's place, and
    // O_NONBLOCK keeps a pipe there from holding up the open.
    Fd file(
        ::openat(walk.folder.get(), name.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
    if (!file || ::fstat(file.get(), &status) != 0) {
        Error error = error_from_errno(errno);
        if (is_process_error(error)) return std::unexpected(error);
        return preparation_refusal("unable to read the approved preimage");
    }
    // Another file may have taken the name since the walk. Only the one that was found there may
    // be read.
    if (identity_of(status) != walk.target())
        return preparation_refusal("approved filesystem identity changed");
    // Written anew, the file would part from its other names without a word.
    if (status.st_nlink > 1)
        return preparation_refusal(
            "the file has other names (hard links); make the change with a shell command "
            "instead");
    auto text = read_all(file.get(), kMaxFileSize);
    if (text) return *std::move(text);
    if (text.error() == "StreamTooLong")
        return preparation_refusal(
            "the file is larger than the 16 MiB limit for edit_file and write_file; make the "
            "change with a shell command instead");
    if (is_process_error(text.error())) return std::unexpected(text.error());
    return preparation_refusal("unable to read the approved preimage");
}

// A file whose every line ends in CR LF keeps its line ends when a model writes it with bare line feeds.
bool only_crlf(std::string_view text) {
    // A line feed at the very start has no byte before it, so it is ruled out here and text[at -
    // 1] below stays in range. "a\r\nb" passes, as a last line without an end doesn't count;
    // "a\r\nb\n" doesn't.
    if (text.size() < 2 || text[0] == '\n' || text.find('\n') == text.npos) return false;
    for (size_t at = text.find('\n'); at != text.npos; at = text.find('\n', at + 1))
        if (text[at - 1] != '\r') return false;
    return true;
}

void name_edit(EditMiss& miss, size_t number, size_t count) {
    constexpr std::string_view kFailed = "edit_file failed";
    const std::string which = fmt::format(" at edit {} of {}, so none was made", number, count);
    // Both texts get the same words right after their opening: "edit_file failed" becomes
    // "edit_file failed at edit 2 of 3, so none was made", and the rest follows.
    for (std::string* text : {&miss.message, &miss.quoting})
        if (text->starts_with(kFailed)) text->insert(kFailed.size(), which);
}

std::expected<std::string, EditMiss> new_content(const ChangeRequest& request,
                                                 const std::optional<std::string>& before) {
    if (!request.edit) {
        // Content that has even one carriage return is taken to choose its own line ends and stays
        // as it is.
        if (before && only_crlf(*before) && request.content.find('\r') == std::string::npos) {
            std::string converted = with_crlf(request.content);
            // Each line grows by a byte, which can carry the text over the limit; then it is
            // written with bare line feeds.
            if (converted.size() <= kMaxFileSize) return converted;
        }
        return request.content;
    }
    std::string text;
    for (const Edit& edit : request.edits) {
        // The first edit works on the file, each later one on the result of the one before. An
        // edit without a file was refused in find_target, so `before` holds a value here.
        auto edited = apply_edit(&edit == request.edits.data() ? *before : text, edit);
        if (!edited && request.edits.size() > 1)
            name_edit(edited.error(), static_cast<size_t>(&edit - request.edits.data()) + 1,
                      request.edits.size());
        // One edit that doesn't fit drops the results of those before it.
        if (!edited) return edited;
        text = *std::move(edited);
    }
    return text;
}

}  // namespace

void keep_from_tools(const std::string& folder) { kept_folder = folder; }

Result<Outcome> prepare_change(const std::string& workspace_root, const ChangeRequest& request) {
    auto target = find_target(workspace_root, request);
    if (!target) {
        if (is_process_error(target.error())) return std::unexpected(target.error());
        return ChangeRefusal{.message = target_refusal(target.error())};
    }
    const auto& [path, walk] = *target;
    // The closed places are checked before the file is read, so that a refusal, or an edit that
    // doesn't fit, can't quote what they hold.
    if (is_hook_trust_file(path))
        return ChangeRefusal{.message = "the hooks trust file changes only through zelk hook trust"};
    if (is_kept(path))
        return ChangeRefusal{
            .message = "the control dir takes only commands its controller signs; no file tool writes it"};
    if (walk.target() && !S_ISREG(walk.target()->kind))
        return preparation_refusal("target is not a regular file");

    std::optional<std::string> before;
    if (walk.target()) {
        auto read = TRY(read_target(walk, path));
        if (auto* refusal = std::get_if<ChangeRefusal>(&read)) return std::move(*refusal);
        before = std::get<std::string>(std::move(read));
    }
    auto content = new_content(request, before);
    // The path goes along so that the quoting text can be held back from those who may not read
    // this file.
    if (!content) return ChangeRefusal{content.error().message, content.error().quoting, path};
    // A new file counts 0 for its old side. This comes before the preview, which works on both
    // texts.
    if ((before ? before->size() : 0) + content->size() > kMaxBothFiles)
        return preparation_refusal(
            "the old and new file together are larger than the 32 MiB limit for edit_file and "
            "write_file; make the change with a shell command instead");

    PreparedChange change{.path = path, .places = walk.places};
    // The preview and the comparison below need the content, so it is moved into the change only
    // after them.
    change.preview = present_change(std::string(relative_to(workspace_root, path)), before, *content);
    // A new file is never unchanged, not even an empty one.
    change.unchanged = before && *before == *content;
    if (before) {
        change.before = sha256(*before);
        change.before_hash = quick_hash(*before);
    }
    change.content = *std::move(content);
    return change;
}

policy::FileMutation describe_mutation(const PreparedChange& change, const std::string& workspace_root,
                                       bool edit) {
    using Relation = policy::ScopeEntry::Relation;
    policy::FileMutation mutation{.path = change.path,
                                  .workspace_root = workspace_root,
                                  .edit = edit,
                                  .unchanged = change.unchanged,
                                  .preimage = change.before,
                                  .content = sha256(change.content),
                                  .preview = change.preview};
    // The file, then the folder that holds it, or all those that are still to be made.
    auto place = change.places.rbegin();
    // The places run from the outermost folder down to the file, so the walk backwards starts at
    // the target. For a new file its identity is empty.
    mutation.entries.push_back({place->prefix_length, Relation::target_entry, place->identity});
    if ((++place)->identity) {
        mutation.entries.push_back({place->prefix_length, Relation::existing_parent, place->identity});
    } else {
        // Climbs to the first folder that exists, which itself is not listed: for /a/b/c/f with
        // only /a there, the entries are f, c and b. Nothing else ends the loop, so the places
        // must include such a folder.
        for (; !place->identity; ++place)
            mutation.entries.push_back({place->prefix_length, Relation::create_parent, {}});
    }
    return mutation;
}

}  // namespace zelk::tools
