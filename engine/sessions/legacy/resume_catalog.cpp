/*
 * Saves and loads a catalog of old sessions' summaries as one binary file: a magic line, the
 * SHA-256 of the body, then a row count and the rows. Nothing in it names the fields, so the
 * writer and parse_catalog must agree on their order and widths. Reading is all or nothing: one
 * bad row discards the catalog, and the caller gets an empty one. The fingerprint stored in each
 * row is hashed from file status alone, without reading the session's files.
 */
#include "engine/sessions/legacy/resume_catalog.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/files/file_stamp.h"
#include "base/test_switches.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/sessions/legacy/leftovers.h"
#include "engine/sessions/legacy/packed.h"

namespace zelk::sessions {
namespace {

constexpr std::string_view kName = ".resume-catalog", kMagic = "zelk-resume-catalog-v6\n";
// The first two bound the reader and the writer alike; kDigest is the size of a SHA-256, which the
// fingerprints share.
constexpr size_t kMaxCatalog = 64 << 20, kMaxRows = 100'000, kDigest = 32;
// A length that stands for no text, so that an absent title differs from an empty one, whose
// length is 0.
constexpr uint32_t kAbsent = UINT32_MAX;

// The argument's type decides how many bytes are written, hence the casts at the callers. A
// uint32_t of 3 becomes 03 00 00 00, as PackedReader expects it.
template <typename Number>
void put(std::string& out, Number number) {
    out.append(reinterpret_cast<const char*>(&number), sizeof number);
}
void put_text(std::string& out, const std::optional<std::string>& text) {
    put(out, text ? static_cast<uint32_t>(text->size()) : kAbsent);
    if (text) out += *text;
}

// Nothing comes back for an absent text and also when the length itself is cut off; `in.bad` tells
// the two apart. The length is checked against what is left before a string is made, so a huge one
// allocates nothing.
std::optional<std::string> read_text(PackedReader& in) {
    const auto size = in.number<uint32_t>();
    if (in.bad || size == kAbsent) return {};
    return std::string(in.bytes(size));
}

// Absent paths, titles and previews pass. The language must not be blank, and its limit of 24
// bytes counts without the surrounding space.
bool fits(const OldSummary& summary) {
    auto is_path = [](const std::optional<std::string>& path) {
        return !path || (path->starts_with('/') && path->size() <= 4096 && is_utf8(*path));
    };
    const std::string_view language = trim(summary.language);
    return summary.created_ms >= 0 && summary.created_ms <= summary.updated_ms &&
           is_path(summary.workspace) && is_path(summary.origin) &&
           (!summary.title || summary.title->size() <= 240) && is_utf8(summary.title.value_or("")) &&
           is_utf8(summary.preview.value_or("")) && is_utf8(summary.language) && !language.empty() &&
           language.size() <= 24;
}

Result<ResumeCatalog> parse_catalog(std::string_view file) {
    constexpr size_t kHead = kMagic.size() + kDigest;
    const auto invalid = [] { return fail("InvalidCatalogCache"); };
    // The 4 bytes are the row count, so a catalog without rows is still longer than its head.
    if (file.size() < kHead + 4 || !file.starts_with(kMagic)) return invalid();
    // The digest comes before any field is read and finds damaged bytes. The checks below are for
    // a body that matches its digest and still breaks the rules.
    const Digest digest = sha256(file.substr(kHead));
    if (std::memcmp(digest.data(), file.data() + kMagic.size(), kDigest) != 0) return invalid();
    PackedReader in{file.substr(kHead)};
    const auto count = in.number<uint32_t>();
    if (count > kMaxRows) return invalid();
    ResumeCatalog catalog;
    for (uint32_t i = 0; i < count && !in.bad; ++i) {
        const std::string id = read_text(in).value_or("");
        CatalogRow row{.fingerprint = std::string(in.bytes(kDigest)), .summary = {}};
        // 0 ends the row here, as a session without a summary; 1 says that the summary's fields
        // follow. Other values are refused below.
        const auto tag = in.number<uint8_t>();
        if (tag == 1) {
            OldSummary& summary = row.summary.emplace();
            summary.marks = in.number<uint8_t>();
            summary.created_ms = in.number<int64_t>();
            summary.updated_ms = in.number<int64_t>();
            summary.turns = in.number<uint64_t>();
            for (auto* text : {&summary.workspace, &summary.origin, &summary.title, &summary.preview})
                *text = read_text(in);
            summary.language = read_text(in).value_or("");
            // At most 7 means that only the three lowest bits may be set.
            in.bad |= summary.marks > 7 || !fits(summary);
        }
        // `in.bad` has to be asked too: past the end a tag reads as 0 and would look like a row
        // without a summary. A second row with the same id makes emplace fail and the catalog
        // invalid.
        if (in.bad || tag > 1 || !is_old_id(id) || !catalog.emplace(id, std::move(row)).second)
            return invalid();
    }
    // Bytes left after the last row also make it invalid.
    return in.bad || !in.rest.empty() ? invalid() : Result<ResumeCatalog>(std::move(catalog));
}

// One array of equal integers has no padding, whose stray bytes would change the hash. The ctime
// is included because a program can set a file's mtime back, but not its ctime.
void add_status(Sha256& hash, const struct stat& status) {
    const int64_t values[] = {static_cast<int64_t>(status.st_ino),
                              static_cast<int64_t>(status.st_nlink),
                              static_cast<int64_t>(status.st_size),
                              static_cast<int64_t>(status.st_mode),
                              ns_of(status.st_mtim),
                              ns_of(status.st_ctim)};
    hash.add({reinterpret_cast<const char*>(values), sizeof values});
}

}  // namespace

ResumeCatalog read_resume_catalog(const Folder& sessions) {
    auto read = [&]() -> Result<ResumeCatalog> {
        const Fd file = TRY(sessions.file(kName, O_RDONLY));
        struct stat status{};
        if (::fstat(file.get(), &status) != 0) return fail_errno(errno);
        // A catalog that group or others have any right to, or that has a second hard link, isn't
        // used.
        if (status.st_mode & 0077 || status.st_nlink > 1) return fail("InvalidCatalogCache");
        const std::string bytes = TRY(read_file(sessions, kName, kMaxCatalog));
        return parse_catalog(bytes);
    }();
    if (read) return *std::move(read);
    // A missing catalog is ordinary and leaves no trace.
    if (read.error() != "FileNotFound") trace("core", "{} is not used: {}", kName, read.error().name);
    return {};
}

void write_resume_catalog(const Folder& sessions, const ResumeCatalog& catalog) {
    if (test_switch(TestSwitch::end_at_durable_change) == "1") return;
    std::string body;
    // A count too large for 32 bits would wrap here, but the check against kMaxRows below keeps
    // such a catalog from being written.
    put(body, static_cast<uint32_t>(catalog.size()));
    for (const auto& [id, row] : catalog) {
        put_text(body, id);
        // Written without a length, so it must be exactly 32 bytes: the empty fingerprint of a
        // folder that couldn't be told would shift everything after it.
        body += row.fingerprint;
        put(body, static_cast<uint8_t>(row.summary.has_value()));
        if (!row.summary) continue;
        const OldSummary& summary = *row.summary;
        // These take their widths from OldSummary: a field of another type there changes the
        // file's format.
        put(body, summary.marks);
        put(body, summary.created_ms);
        put(body, summary.updated_ms);
        put(body, summary.turns);
        for (const auto* text : {&summary.workspace, &summary.origin, &summary.title, &summary.preview})
            put_text(body, *text);
        put_text(body, summary.language);
    }
    std::string file(kMagic);
    file.append(bytes_of(sha256(body))).append(body);
    auto written = catalog.size() > kMaxRows || file.size() > kMaxCatalog
                       ? fail("InvalidCatalogCache")
                       : replace_file(sessions, kName, file);
    if (!written) trace("core", "{} not written: {}", kName, written.error().name);
}

std::string fingerprint_of_folder(const Folder& sessions, const std::string& id) {
    constexpr std::string_view kFiles[] = {"/session.json",           "/events.jsonl", "/authority.json",
                                           "/authority.pending.json", "/display.json", "/subagent/owner.json",
                                           "/subagent/control.json"};
    Sha256 hash;
    struct stat status{};
    // Each call overwrites `status`, so what it found must be used before the next one. Links
    // aren't followed, so one in place of a file fails the test for a regular file.
    auto look = [&](const std::string& path) {
        return ::fstatat(sessions.fd(), path.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0;
    };
    if (!look(id) || !S_ISDIR(status.st_mode)) return {};
    add_status(hash, status);
    for (std::string_view file : kFiles) {
        const bool there = look(id + std::string(file));
        // ENOTDIR means that a parent such as "subagent" isn't a folder, so the file below it is
        // absent. Other errors leave it open whether the file is there, and no fingerprint is
        // given.
        if (!there && errno != ENOENT && errno != ENOTDIR) return {};
        if (there && (!S_ISREG(status.st_mode) || status.st_nlink != 1)) return {};
        // Absence is hashed too, so a file that appears or goes changes the result. The explicit
        // length is needed because a view made from "\0" alone would be empty.
        hash.add(there ? "\1" : std::string_view("\0", 1));
        if (there) add_status(hash, status);
    }
    return std::string(bytes_of(hash.finish()));
}

}  // namespace zelk::sessions
