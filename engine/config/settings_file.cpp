/*
 * Reads settings.json from the state folder and keeps copies of its text in the backups folder
 * beside it. Reading first takes write access from group and others, on the folder and then on the
 * file. Saving a copy numbers it after the highest sequence found, writes it, and then removes
 * surplus older ones of the same kind. Looking for a backup walks the same list, newest first,
 * until one parses as a JSON object. Both depend on the names, so the format that is written and
 * the one that is parsed must change together.
 */
#include "engine/config/settings_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <vector>

#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/files/file.h"
#include "base/json/json.h"
#include "base/sync/deadline.h"
#include "base/text/enum_words.h"
#include "base/text/number.h"
#include "base/text/take_start.h"
#include "base/trace/trace.h"

namespace zelk::config {

namespace {

struct CopyRule {
    std::string_view prefix;
    // Counts the copy just written: 5 means the new one and four older ones.
    size_t kept;
};
constexpr auto kCopies = enum_table<CopyKind, CopyRule>(
    {{CopyKind::backup, {"settings.json.backup.", 5}}, {CopyKind::corrupt, {"settings.json.corrupt.", 3}}});

// A copy is named settings.json.KIND.TIME-SEQUENCE-RANDOM, so that names alone give the order.
struct Copy {
    std::string name;
    CopyKind kind{};
    // Empty when that part of the name is no number. Without a time a copy is neither removed as
    // surplus nor offered as a backup.
    std::optional<uint64_t> time, sequence;
};

std::optional<Copy> read_name(std::string name) {
    for (CopyKind kind : {CopyKind::backup, CopyKind::corrupt}) {
        std::string_view rest = name;
        if (!take_start(rest, kCopies[kind].prefix)) continue;
        // Without a dash the whole rest is read as the time.
        size_t dash = std::min(rest.find('-'), rest.size());
        Copy copy{{}, kind, read_number<uint64_t>(rest.substr(0, dash), 10), {}};
        // The sequence takes 16 hex digits between two dashes. In 1700-000000000000000a-ff the
        // first dash is at 4 and the second at 21, which gives 10. The size is tested first to
        // keep the index in range.
        if (rest.size() > dash + 17 && rest[dash + 17] == '-')
            copy.sequence = read_number<uint64_t>(rest.substr(dash + 1, 16), 16);
        // Moved last, because rest is a view into name.
        copy.name = std::move(name);
        return copy;
    }
    return std::nullopt;
}

// The sequence counts before the time, so a clock that was set back doesn't make a new copy look
// old.
bool is_newer(const Copy& a, const Copy& b) {
    if (a.sequence != b.sequence) return a.sequence > b.sequence;  // one with a sequence before one without
    if (a.time && b.time && a.time != b.time) return a.time > b.time;
    return a.name > b.name;
}

Result<std::vector<Copy>> copies_in(const Folder& backups) {
    std::vector<std::string> names = TRY(backups.names());
    std::vector<Copy> copies;
    for (std::string& name : names)
        if (auto copy = read_name(std::move(name))) copies.push_back(*std::move(copy));
    std::ranges::sort(copies, is_newer);
    return copies;
}

// A file with a second hard link is neither read nor removed as a copy.
bool is_own_file(const Folder& folder, const std::string& name) {
    auto status = folder.status(name);
    return status && S_ISREG(status->st_mode) && status->st_nlink == 1;
}

std::optional<std::string> read_copy(const Folder& backups, const Copy& copy) {
    if (!is_own_file(backups, copy.name)) return std::nullopt;
    auto text = read_file(backups, copy.name, kMostSettingsBytes);
    return text ? std::optional(*std::move(text)) : std::nullopt;
}

// Takes write access from group and others; true when they had it.
Result<bool> narrow_access(int fd) {
    struct stat status;
    if (::fstat(fd, &status) != 0) return fail("PrivateStatePermissionsUnsupported");
    if (!(status.st_mode & 022)) return false;
    // 0664 becomes 0644, and 0777 becomes 0755. The mode is read again in case fchmod reports
    // success without taking the bits away.
    if (::fchmod(fd, status.st_mode & 0755) != 0 || ::fstat(fd, &status) != 0 || (status.st_mode & 022))
        return fail("PrivateStatePermissionsUnsupported");
    return true;
}

}  // namespace

// Gives nullopt when the folder or the file is missing. The flag is only ever raised, so the
// caller must set it beforehand, and it may be true even when there is no file.
Result<std::optional<std::string>> read_settings_file(const std::string& state_folder, bool* narrowed) {
    auto folder = Folder::open(state_folder);
    if (!folder && folder.error() == "FileNotFound") return std::nullopt;
    if (!folder) return std::unexpected(std::move(folder).error());
    bool folder_narrowed = TRY(narrow_access(folder->fd()));
    *narrowed |= folder_narrowed;

    auto file = folder->file("settings.json", O_RDONLY);
    if (!file && file.error() == "FileNotFound") return std::nullopt;
    if (!file) return std::unexpected(std::move(file).error());
    struct stat status;
    // Tested before the mode is changed, so a file that has another name elsewhere is left as it
    // was.
    if (::fstat(file->get(), &status) != 0 || status.st_nlink > 1) return fail("DurablePathUnsafe");
    bool file_narrowed = TRY(narrow_access(file->get()));
    *narrowed |= file_narrowed;
    return read_all(file->get(), kMostSettingsBytes);
}

Result<void> keep_settings_copy(const Folder& state_folder, CopyKind kind, std::string_view text) {
    Folder backups = TRY(state_folder.folder("backups", Folder::Mode::repair_private, true));
    std::vector<Copy> copies = TRY(copies_in(backups));
    uint64_t sequence = 1;
    for (const Copy& copy : copies) {
        // A corrupt text that is already kept isn't stored again; backups are written even when
        // equal. An unreadable copy compares as different.
        if (kind == CopyKind::corrupt && copy.kind == kind && read_copy(backups, copy) == text) return {};
        // One more would wrap to 0 and sort the new copy last among the numbered ones.
        if (copy.sequence == UINT64_MAX) return fail("BackupSequenceExhausted");
        // Both kinds share one numbering, and copies without a sequence count as 0.
        sequence = std::max(sequence, copy.sequence.value_or(0) + 1);
    }

    char digits[17];
    // Highest digit first, padded with zeros to the fixed width that read_name expects.
    for (int i = 0; i < 16; ++i) digits[i] = "0123456789abcdef"[sequence >> (60 - 4 * i) & 15];
    digits[16] = '-';
    std::string name = std::string(kCopies[kind].prefix) + std::to_string(wall_ms()) + "-" +
                       std::string(digits, sizeof digits) + random_hex(16);
    // Written before anything is removed, so a failure here leaves the older copies in place.
    TRY(replace_file(backups, name, text));

    size_t kept = 1;
    bool removed = false;
    for (const Copy& copy : copies) {
        // With 5 to keep, the four newest old copies bring the count to 5, and the next makes it 6
        // and goes.
        if (copy.kind != kind || !copy.time || ++kept <= kCopies[kind].kept) continue;
        if (!is_own_file(backups, copy.name)) continue;
        auto gone = backups.remove_file(copy.name);
        removed |= gone.has_value();
        // The new copy is already saved, so a failed removal is traced and doesn't fail the call.
        if (!gone) trace("config", "an old copy of the settings stays: {}", gone.error().name);
    }
    return removed ? backups.sync() : Result<void>();
}

Result<std::string> find_settings_backup(const std::string& state_folder) {
    Folder folder = TRY(Folder::open(state_folder));
    auto backups = folder.folder("backups");
    if (!backups && backups.error() == "FileNotFound") return std::string();
    if (!backups) return std::unexpected(std::move(backups).error());
    std::vector<Copy> copies = TRY(copies_in(*backups));
    for (const Copy& copy : copies) {
        // An empty result means that no usable backup was found; unreadable or malformed ones are
        // passed over for the next older.
        if (copy.kind != CopyKind::backup || !copy.time) continue;
        auto text = read_copy(*backups, copy);
        if (!text) continue;
        auto document = json::Document::parse(*std::move(text));
        if (document && document->root().is(json::Kind::object))
            return state_folder + "/backups/" + copy.name;
    }
    return std::string();
}

}  // namespace zelk::config
