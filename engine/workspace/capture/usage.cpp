/*
 * Measures the disk space that captures take and keeps the numbers in a small text file.
 * measure_usage walks the captures' folder and takes over a store's earlier size where its
 * fingerprint is unchanged and the size is less than ten minutes old. write_usage saves the
 * outcome, and read_usage gives it back only if the whole text holds together; otherwise
 * everything is measured anew. count_loose_objects is the separate count by which upkeep decides
 * on packing.
 */
#include "engine/workspace/capture/usage.h"

#include <fcntl.h>

#include <algorithm>
#include <charconv>

#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/files/file_stamp.h"
#include "base/text/cut.h"
#include "base/text/hex.h"
#include "base/trace/trace.h"

namespace zelk::workspace {
namespace {

using std::string, std::string_view;

constexpr string_view kFile = "usage";
constexpr size_t kMostBytes = 1 << 20, kIdDigits = 32, kFingerprintDigits = 16;
constexpr uint64_t kBlock = 4096;
// In milliseconds: a day, ten minutes and two seconds.
constexpr int64_t kDay = 86'400'000, kTrusted = 600'000, kStillChanging = 2'000;

template <typename T>
bool read_number(string_view text, T& number, int base = 10) {
    // The number must take up the whole text: "12x", an empty text and a number too large for T
    // are all refused.
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base);
    return error == std::errc() && end == text.data() + text.size();
}

// Stays at the largest value instead of wrapping round, which would make a huge total look small.
uint64_t sum(uint64_t a, uint64_t b) { return a + b < a ? UINT64_MAX : a + b; }

uint64_t size_on_disk(const struct stat& status) {
    // Rounds up to whole blocks: 1 byte counts as 4096, 4097 bytes as 8192, an empty file as 0.
    return (static_cast<uint64_t>(status.st_size) + kBlock - 1) / kBlock * kBlock;
}

// Of all that lies in it; nothing when the time runs out or a folder can't be read.
std::optional<uint64_t> measure_tree(const Folder& folder, Deadline deadline) {
    if (deadline.passed()) return {};
    const auto names = folder.names();
    if (!names) return {};
    uint64_t bytes = 0;
    for (const string& name : *names) {
        struct stat status;
        // An entry that has gone since the listing is passed over. Links aren't followed, so
        // nothing outside the tree is counted.
        if (::fstatat(folder.fd(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) continue;
        if (S_ISREG(status.st_mode)) bytes = sum(bytes, size_on_disk(status));
        if (!S_ISDIR(status.st_mode)) continue;
        const auto below = folder.folder(name);
        const auto more = below ? measure_tree(*below, deadline) : std::nullopt;
        // A part that can't be measured voids the whole, as a sum that is too small would pass for
        // a real one.
        if (!more) return {};
        bytes = sum(bytes, *more);
    }
    return bytes;
}

// Changes whenever an object comes or goes; 0 while that may go on unseen.
uint64_t fingerprint_of(const Folder& store) {
    const auto git = store.folder("store.git");
    const auto objects = git ? git->folder("objects") : fail("");
    struct stat status;
    if (!objects || ::fstat(objects->fd(), &status) != 0) return 0;
    const auto names = objects->names();
    if (!names) return 0;
    auto stamp = [](const struct stat& of) {
        return string(reinterpret_cast<const char*>(&of.st_mtim), sizeof of.st_mtim);
    };
    int64_t newest_ns = ns_of(status.st_mtim);
    uint64_t fingerprint = stable_hash(stamp(status));
    for (const string& name : *names) {
        if (::fstatat(objects->fd(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) return 0;
        if (!S_ISDIR(status.st_mode)) continue;
        // A new object changes the time of the folder it lies in. The hashes are added up, so the
        // order in which names are listed doesn't matter.
        fingerprint += stable_hash(name + stamp(status));
        newest_ns = std::max(newest_ns, ns_of(status.st_mtim));
    }
    // A second change within the same tick of the file system's clock would leave the times as
    // they are. So nothing counts as settled until two seconds after the newest change.
    if (wall_ms() - newest_ns / 1'000'000 <= kStillChanging) return 0;
    // 0 is kept for "no fingerprint", so a sum that happens to be 0 becomes 1.
    return std::max<uint64_t>(fingerprint, 1);
}

}  // namespace

std::optional<CaptureUsage> read_usage(const Folder& captures) {
    const auto text = read_file(captures, kFile, kMostBytes);
    // The newline at the end shows that the last line is whole; without it the text is refused.
    if (!text || !text->ends_with('\n')) return {};
    auto lines = split(string_view(*text).substr(0, text->size() - 1), '\n');
    // Allows for a clock that is up to a day behind the one that wrote the time.
    auto is_time = [latest = wall_ms() + kDay](int64_t time) { return time >= 0 && time <= latest; };
    CaptureUsage usage;
    const auto head = split(lines[0], ' ');
    if (head.size() != 3 || head[0] != "v2" || !read_number(head[1], usage.bytes) ||
        !read_number(head[2], usage.pruned_at) || !is_time(usage.pruned_at))
        return {};
    uint64_t all = 0;
    for (size_t i = 1; i < lines.size(); ++i) {
        const auto parts = split(lines[i], ' ');
        if (parts.size() != 4 || !is_hex(parts[0], kIdDigits) || !is_hex(parts[3], kFingerprintDigits))
            return {};
        StoreUsage store{.id = string(parts[0])};
        // The ids must rise strictly, which also rules out a store listed twice.
        if (!read_number(parts[1], store.bytes) || !read_number(parts[2], store.measured_at) ||
            !is_time(store.measured_at) || !read_number(parts[3], store.fingerprint, 16) ||
            (!usage.stores.empty() && usage.stores.back().id >= store.id))
            return {};
        all = sum(all, store.bytes);
        usage.stores.push_back(std::move(store));
    }
    // The total covers the stores and whatever else lies beside them, so it can't be less than the
    // stores' sum.
    if (usage.bytes < all) return {};
    return usage;
}

void write_usage(const Folder& captures, const CaptureUsage& usage) {
    // A caller that read the file earlier must not put back the time of a later pruning, so the
    // later of the two is kept.
    const auto before = read_usage(captures);
    const int64_t pruned_at = std::max(usage.pruned_at, before ? before->pruned_at : 0);
    string text = "v2 " + std::to_string(usage.bytes) + " " + std::to_string(pruned_at) + "\n";
    for (const StoreUsage& store : usage.stores) {
        string fingerprint(kFingerprintDigits, '0');
        char digits[kFingerprintDigits];
        const auto end = std::to_chars(digits, digits + sizeof digits, store.fingerprint, 16).ptr;
        // Puts the digits at the right end of the zeros: 0x1f becomes "000000000000001f".
        // read_usage insists on all 16 digits.
        std::copy(digits, end, fingerprint.end() - (end - digits));
        text += store.id + " " + std::to_string(store.bytes) + " " + std::to_string(store.measured_at) + " " +
                fingerprint + "\n";
    }
    // Lost, it is only measured again.
    if (auto done = replace_file(captures, kFile, text, {.sync = false}); !done)
        trace("workspace", "the captures' usage isn't kept: {}", done.error().name);
}

std::optional<MeasuredUsage> measure_usage(const Folder& captures, const std::optional<CaptureUsage>& before,
                                           Deadline deadline) {
    const auto names = captures.names();
    if (!names) return {};
    MeasuredUsage measured;
    CaptureUsage& usage = measured.usage;
    if (before) usage.pruned_at = before->pruned_at;
    const int64_t now = wall_ms();
    for (const string& name : *names) {
        struct stat status;
        if (::fstatat(captures.fd(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) continue;
        // Files directly in the folder count towards the total too, but belong to no store.
        if (S_ISREG(status.st_mode)) usage.bytes = sum(usage.bytes, size_on_disk(status));
        if (!S_ISDIR(status.st_mode)) continue;
        const auto folder = captures.folder(name);
        if (!folder) return {};
        // Other folders have no fingerprint and are measured each time.
        if (!is_hex(name, kIdDigits)) {
            const auto bytes = measure_tree(*folder, deadline);
            if (!bytes) return {};
            usage.bytes = sum(usage.bytes, *bytes);
            continue;
        }
        const uint64_t fingerprint = fingerprint_of(*folder);
        if (before && fingerprint) {
            const auto known = std::ranges::find(before->stores, name, &StoreUsage::id);
            // -1 stands for a store not seen before. A time in the future gives a negative age as
            // well, and both lead to a new measurement.
            const int64_t age = known == before->stores.end() ? -1 : now - known->measured_at;
            if (age >= 0 && age < kTrusted && known->fingerprint == fingerprint) {
                usage.stores.push_back(*known);
                continue;
            }
        }
        const auto bytes = measure_tree(*folder, deadline);
        if (!bytes) return {};
        measured.recounted.push_back(name);
        usage.stores.push_back({name, *bytes, now, fingerprint});
    }
    // read_usage accepts the ids only in this order.
    std::ranges::sort(usage.stores, {}, &StoreUsage::id);
    for (const StoreUsage& store : usage.stores) usage.bytes = sum(usage.bytes, store.bytes);
    // True when the file should be written again. The number of stores is compared as well, since
    // one that has gone isn't among the recounted.
    measured.changed = !before || !measured.recounted.empty() || before->bytes != usage.bytes ||
                       before->stores.size() != usage.stores.size();
    return measured;
}

size_t count_loose_objects(const Folder& store, size_t limit) {
    const auto git = store.folder("store.git");
    const auto objects = git ? git->folder("objects") : fail("");
    const auto names = objects ? objects->names() : fail("");
    size_t count = 0;
    for (const string& name : names.value_or(std::vector<string>())) {
        // Git spreads loose objects over folders named by the first two hex digits of their ids;
        // "pack" and "info" are passed over here.
        if (!is_hex(name, 2)) continue;
        const auto below = objects->folder(name);
        const auto files = below ? below->names() : fail("");
        if (files) count += files->size();
        // Stops as soon as the answer is clear and never returns more than the limit: with a limit
        // of 1024, 1000 and then 30 more give 1024.
        if (count >= limit) return limit;
    }
    return count;
}

}  // namespace zelk::workspace
