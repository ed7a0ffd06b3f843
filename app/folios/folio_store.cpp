/*
 * Keeps the folios of each scope as JSON files in a folder of their own, and makes preview pages
 * and exported files from them. Both ways of saving take the folder's lock, compare with what is
 * on disk and end in write_folio, which sets time and version. A small file beside a folio names
 * the version that a person saved; when an agent writes over that version with other content,
 * keep_beside first stores the person's text as a separate folio. Exports follow the same idea
 * with a hash kept on the exported file.
 */
#include "app/folios/folio_store.h"

#include <sys/xattr.h>

#include <algorithm>
#include <limits>

#include "app/folios/document_text.h"
#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/json/json.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "base/text/number.h"

namespace zelk::app {
namespace {

constexpr size_t kLongestSlug = 48, kMostBytes = 64 << 20;
constexpr int64_t kLockMs = 5000;
constexpr std::string_view kLock = "lock";
constexpr std::string_view kPolicy =
    R"(<meta http-equiv="Content-Security-Policy" content="default-src 'self' data: blob: 'unsafe-inline'; )"
    R"(connect-src 'none';">)";

std::string name_of(std::string_view scope) {
    std::string name;
    // The scope becomes one part of a path, so slashes and dots turn into underscores as well. A
    // letter of several bytes gives a single underscore, because only its first byte is counted:
    // "é/a" becomes "__a".
    for (char c : scope) {
        if ((c & 0xc0) == 0x80) continue;  // the rest of a letter
        const bool stays =
            (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-';
        name += stays ? c : '_';
    }
    return name.empty() ? "default" : name;
}
std::string folder_of(std::string_view scope) { return state_path("folios/" + name_of(scope)); }
std::string previews_of(std::string_view scope) {
    return state_path("cache/folio-preview/" + name_of(scope));
}

// A file that can't be read, isn't JSON or has no string as its id counts as no folio; other
// missing fields get defaults. Callers can't tell a missing file from a damaged one by this
// answer.
std::optional<Folio> read_folio(const Folder& folder, const std::string& name) {
    auto text = read_file(folder, name, kMostBytes);
    const auto file = text ? json::Document::parse(*std::move(text)) : fail("FileNotFound");
    if (!file || !(*file)["id"].string()) return std::nullopt;
    const json::Document& root = *file;
    return Folio{.id = std::string(root["id"].text()),
                 .title = std::string(root["title"].string().value_or("Untitled")),
                 .kind = std::string(root["kind"].string().value_or("markdown")),
                 .content = std::string(root["content"].text()),
                 .updated_ms = root["updated_ms"].unsigned_().value_or(0),
                 .version = static_cast<uint32_t>(root["version"].unsigned_().value_or(1))};
}

std::string file_text(const Folio& folio) {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("id", folio.id).member("title", folio.title).member("kind", folio.kind);
    out.member("content", folio.content).member("updated_ms", folio.updated_ms);
    out.member("version", folio.version).end_object();
    const auto written = json::Document::parse(std::move(text));
    return written ? json::pretty(written->root()) : std::string();
}

// A slug that nobody has; where it may be replaced, that of the folio of this title.
std::string free_slug(const Folder& folder, std::string_view title, bool replaces = false) {
    const std::string slug = folio_slug(title);
    std::string name = slug;
    for (int n = 2;; ++n) {
        const auto taken = read_folio(folder, name + ".json");
        // A file that is there but can't be read as a folio still counts as taken, so it isn't
        // written over.
        if (taken ? replaces && taken->title == title : !folder.exists(name + ".json").value_or(false))
            return name;
        // The slug gives way to the number, so the name stays within the limit: 48 characters and
        // "-2" become the first 46 and "-2".
        const std::string number = "-" + std::to_string(n);
        name = slug.substr(0, kLongestSlug - number.size()) + number;
    }
}

Result<std::string> write_file(const std::string& path, std::string_view text) {
    make_folders_above(path, 0777);
    TRY(replace_user_file(path, text));
    return path;
}

// A person may go on writing in a file that a folio became: only what is still as it was exported is
// replaced. The mark on the file says what that was, and is gone once another program has written the file
// anew.
constexpr const char* kExportMark = "user.zelk.exported";
constexpr int kMostExports = 999;

bool is_as_exported(const std::string& path) {
    const auto text = read_file(path, kMostBytes);
    // Nothing is lost where no file is, so a missing one may be written; any other read error
    // means hands off. A file without the mark, or with one of another length, fails the size test
    // below, and text changed since then fails the comparison of hashes.
    if (!text) return text.error() == "FileNotFound";
    std::string mark(2 * sizeof(Digest), '\0');
    return ::getxattr(path.c_str(), kExportMark, mark.data(), mark.size()) ==
               static_cast<ssize_t>(mark.size()) &&
           mark == sha256_hex(*text);
}

struct Kind {
    std::string_view names, label, ending;
};
// Files whose ending promises another format than text get that of their text.
constexpr Kind kKinds[] = {{"3d", "3D", "obj"},
                           {"mdx", "MDX", "mdx"},
                           {"pdf", "PDF", "md"},
                           {"html", "HTML", "html"},
                           {"xlsx spreadsheet", "Sheet", "csv"},
                           {"docx document", "Word", "md"},
                           {"pptx presentation", "Slides", "html"},
                           {"diff", "Diff", "diff"},
                           {"code", "Code", "txt"},
                           {"chart", "Chart", "json"},
                           {"table", "Table", "csv"},
                           {"media", "Media", "md"},
                           {"diagram", "Diagram", "mmd"},
                           {"terminal", "Terminal", "log"}};

// Matches whole words in any case. Kinds that aren't in the table, "markdown" among them, give
// null, for which the callers have their own defaults.
const Kind* find_kind(std::string_view word) {
    const std::string lower = lower_ascii(word);
    for (const Kind& kind : kKinds)
        for (std::string_view name : split(kind.names, ' '))
            if (name == lower) return &kind;
    return nullptr;
}

}  // namespace

std::string folio_slug(std::string_view text) {
    std::string slug;
    // A run of other characters becomes one dash, with none at the front: "Q3: Plan (draft)" gives
    // "q3-plan-draft-", and the trim below takes the last dash. Letters outside ASCII count as
    // other characters.
    for (char c : lower_ascii(text)) {
        if ((c >= 'a' && c <= 'z') || (c >= '0' && c <= '9'))
            slug += c;
        else if (!slug.empty() && slug.back() != '-')
            slug += '-';
    }
    slug = trim(slug, "-");
    return slug.empty() ? "folio" : slug.substr(0, kLongestSlug);
}

namespace {

// The version of a folio that a person saved. This file lies beside the folio's own, which other programs
// read as it is.
std::string edit_mark(std::string_view id) { return std::string(id) + ".edited"; }

// The mark counts only while it names the current version. An agent's write raises the version and
// so makes an old mark void without removing it.
bool is_persons(const Folder& folder, const Folio& folio) {
    const auto version = read_file(folder, edit_mark(folio.id), 100);
    return version && *version == std::to_string(folio.version);
}

// The folder is locked. The folio is there under its id, or new.
Result<Folio> write_folio(const Folder& folder, Folio folio, bool by_person) {
    folio.updated_ms = static_cast<uint64_t>(std::max<int64_t>(wall_ms(), 0));
    folio.version = 1;
    // The version follows the file on disk, whatever the caller's folio says, and stays at the
    // maximum instead of wrapping to 0.
    if (const auto before = read_folio(folder, folio.id + ".json"))
        folio.version = before->version + (before->version < std::numeric_limits<uint32_t>::max());
    // The mark goes first. Were the folio written and the mark then failed, a person's text would
    // pass for the agent's and be replaced later without a copy.
    if (by_person) TRY(replace_file(folder, edit_mark(folio.id), std::to_string(folio.version)));
    TRY(replace_file(folder, folio.id + ".json", file_text(folio)));
    return folio;
}

std::vector<Folio> read_folios(const Folder& folder) {
    std::vector<Folio> folios;
    if (const auto names = folder.names())
        for (const std::string& name : *names)
            if (file_ending(name) == "json")
                if (auto folio = read_folio(folder, name)) folios.push_back(*std::move(folio));
    return folios;
}

// What a person made of a folio, as one of its own: "Plan (v2)", and "Plan (v3)" what they made of that.
Result<Folio> keep_beside(const Folder& folder, Folio folio, uint32_t version) {
    std::string title = std::move(folio.title);
    // In "Plan (v2)" the suffix starts at 4, so one character is read from 7, the 2. The title
    // shrinks to "Plan" and the count goes on from the higher of both numbers, up to the first
    // title that no other folio has.
    if (const size_t at = title.rfind(" (v"); at != title.npos && title.ends_with(')'))
        if (auto number =
                read_number<uint32_t>(std::string_view(title).substr(at + 3, title.size() - at - 4))) {
            title.resize(at);
            version = std::max(version, *number);
        }
    const std::vector<Folio> others = read_folios(folder);
    do folio.title = title + " (v" + std::to_string(version++) + ")";
    while (std::ranges::find(others, folio.title, &Folio::title) != others.end());
    folio.id = free_slug(folder, folio.title);
    // Marked as a person's, so an agent that later writes to this new id causes another copy
    // instead of a loss.
    return write_folio(folder, std::move(folio), true);
}

}  // namespace

Result<SavedFolio> save_folio(std::string_view scope, std::string_view id, std::string_view title,
                              std::string_view kind, std::string_view content) {
    const Folder folder = TRY(Folder::open(folder_of(scope), Folder::Mode::any, true));
    // Held to the end of the function: choosing a free id, checking the mark and writing must not
    // mix with another save in this folder.
    const FileLock lock = TRY(FileLock::take(folder, kLock, Deadline::in_ms(kLockMs)));
    Folio folio{.id = folio_slug(id),
                .title = std::string(trim(title)),
                .kind = lower_ascii(trim(kind)),
                .content = std::string(content)};
    if (folio.kind.empty()) folio.kind = "markdown";
    // An id of which nothing is left names none.
    const bool is_named = folio.id != "folio" || trim(id) == "folio";
    if (!is_named) folio.id = free_slug(folder, folio.title, true);
    if (folio.title.empty()) folio.title = folio.id;
    std::optional<Folio> before = read_folio(folder, folio.id + ".json");
    // A copy is made only if the text on disk is a person's and differs from the new one.
    if (before && (before->content == content || !is_persons(folder, *before))) before.reset();
    // This must come before the write below: if the copy fails, the function returns and the
    // person's text is still in its place.
    if (before) before = TRY(keep_beside(folder, *std::move(before), before->version));
    folio = TRY(write_folio(folder, std::move(folio), false));
    return SavedFolio{std::move(folio), std::move(before)};
}

Result<Folio> save_edited_folio(std::string_view scope, Folio edited) {
    const Folder folder = TRY(Folder::open(folder_of(scope), Folder::Mode::any, true));
    const FileLock lock = TRY(FileLock::take(folder, kLock, Deadline::in_ms(kLockMs)));
    const auto now = read_folio(folder, edited.id + ".json");
    // The edited folio carries the version at which the editing began. If that was 2 and the disk
    // now has 3, the edit is stored beside it, numbered from 4. If the folio was deleted
    // meanwhile, it is written again under its old id.
    if (now && now->version != edited.version)
        return keep_beside(folder, std::move(edited), now->version + 1);
    return write_folio(folder, std::move(edited), true);
}

std::vector<Folio> list_folios(std::string_view scope) {
    const auto folder = Folder::open(folder_of(scope));
    if (!folder) return {};
    std::vector<Folio> folios = read_folios(*folder);
    std::ranges::sort(folios, [](const Folio& a, const Folio& b) {
        // Equal times are ordered by id, so the list doesn't depend on the order in which the
        // folder names its files.
        return a.updated_ms != b.updated_ms ? a.updated_ms > b.updated_ms : a.id < b.id;
    });
    return folios;
}

void delete_folio(std::string_view scope, std::string_view id) {
    const auto folder = Folder::open(folder_of(scope));
    if (!folder) return;
    // Folio and mark go together. A mark of "1" left behind would make the first version of a new
    // folio with this id look like a person's.
    const std::string slug = folio_slug(id);
    (void)folder->remove_file(slug + ".json");
    (void)folder->remove_file(edit_mark(slug));
}

void delete_folios(std::string_view scope) {
    remove_path_tree(folder_of(scope));
    remove_path_tree(previews_of(scope));
}

void copy_folios(std::string_view from, std::string_view to) {
    const auto old = Folder::open(folder_of(from));
    // Each step depends on the one before, so the target folder isn't opened unless the old one
    // could be locked and listed. The marks are copied with the folios, which keeps a person's
    // versions known in the copy; the lock file stays behind.
    const auto lock = old ? FileLock::take(*old, kLock, Deadline::in_ms(kLockMs)) : fail("FileNotFound");
    const auto names = lock ? old->names() : fail("FileNotFound");
    const auto copy = names ? Folder::open(folder_of(to), Folder::Mode::any, true) : fail("FileNotFound");
    if (!copy) return;
    for (const std::string& name : *names)
        if (name != kLock)
            if (const auto text = read_file(*old, name, kMostBytes)) (void)replace_file(*copy, name, *text);
}

std::string folio_kind_label(std::string_view kind) {
    const Kind* known = find_kind(kind);
    return std::string(known ? known->label : "Doc");
}

std::string_view folio_ending(std::string_view kind) {
    const Kind* known = find_kind(kind);
    return known ? known->ending : "md";
}

namespace {

// As a file of its kind holds it: decks become pages.
std::string exported_text(const Folio& folio) {
    // Kinds with the ending html other than "html" itself are the decks, whose text has yet to be
    // made into a page.
    const bool is_deck = folio_ending(folio.kind) == "html" && folio.kind != "html";
    return is_deck ? document_text("presentation", folio.title, folio.content, {}) : folio.content;
}

}  // namespace

std::string folio_preview_page(const Folio& folio) {
    const std::string content = exported_text(folio);
    const std::string lower = lower_ascii(content);
    if (!lower.contains("<html"))
        return std::string("<!doctype html><html><head><meta charset=\"utf-8\">")
            .append(kPolicy)
            .append("<title>")
            .append(escape_markup(folio.title))
            .append(
                "</title><style>body{margin:24px;font-family:system-ui,-apple-system,sans-serif;"
                "background:#111216;color:#f4f4f5")
            .append(content.contains('<') ? "" : ";white-space:pre-wrap")  // a text keeps its lines
            .append("}</style></head><body>")
            .append(content)
            .append("</body></html>");
    // Before anything that could run: a script may stand in front of the head.
    size_t at = lower.find_first_not_of(" \t\r\n\f");
    // The policy goes right behind a doctype, which has to stay first or browsers fall back to
    // quirks mode. In "<!DOCTYPE html><html>" the bracket is at 14, so it is inserted at 15;
    // without a doctype it goes to the very front. Positions found in the lowered text are used in
    // the original, so both must have the same length.
    at = lower.compare(at, 9, "<!doctype") == 0 ? std::min(lower.find('>', at), lower.size() - 1) + 1 : 0;
    return content.substr(0, at).append(kPolicy).append(content, at);
}

Result<std::string> write_folio_preview(std::string_view scope, const Folio& folio) {
    return write_file(previews_of(scope) + "/" + folio_slug(folio.id) + ".html", folio_preview_page(folio));
}

Result<std::string> export_folio(const Folio& folio, const std::string& folder) {
    const std::string place =
        trim(folder).empty() ? state_path("exports") : join_path(folder, ".zelk-folios");
    const std::string_view ending = folio_ending(folio.kind);
    const std::string text = exported_text(folio);
    for (int n = 1; n <= kMostExports; ++n) {
        const std::string number = n == 1 ? "" : "-" + std::to_string(n);
        const std::string path = join_path(place, folio_slug(folio.id) + number + "." + std::string(ending));
        // Passes over files that somebody changed: plan.md, then plan-2.md, plan-3.md and so on,
        // until one is missing or still as exported.
        if (!is_as_exported(path)) continue;
        TRY(write_file(path, text));
        // Where the file system can't hold the mark the export still succeeds, but the next one
        // finds no mark and takes the next number.
        const std::string mark = sha256_hex(text);
        (void)::setxattr(path.c_str(), kExportMark, mark.data(), mark.size(), 0);
        return path;
    }
    return fail("PathAlreadyExists");
}

}  // namespace zelk::app
