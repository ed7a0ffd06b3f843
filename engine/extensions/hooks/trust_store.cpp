/*
 * Keeps the person's decisions about hooks as JSON on disk and as lists in memory.
 * read_trust_store() opens the file warily and hands its text to HookTrustStore::parse(), where
 * StoreReader either fills the lists or refuses the file as a whole; json() is the way back. A
 * change goes through TrustEdit: open() takes the lock and only then reads the store, the caller
 * edits `store`, and save() writes it while the lock is still held.
 */
#include "engine/extensions/hooks/trust_store.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "base/contains.h"
#include "base/crypto/hash.h"
#include "base/files/home.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"

namespace zelk::extensions {
namespace {

constexpr size_t kMostBytes = 1 << 20;
// Holds for each list on its own, not for their sum.
constexpr size_t kMostEntries = 4096;

// A path that is no UTF-8 is a list of its bytes.
json::Writer& write_bytes(json::Writer& out, std::string_view text) {
    if (is_utf8(text)) return out.value(text);
    // A JSON string has to be valid Unicode, but a file name may hold other bytes: 'a' followed by
    // 0xFF is written as [97,255].
    out.begin_array();
    for (unsigned char byte : text) out.value(unsigned{byte});
    return out.end_array();
}

// The reverse of write_bytes(). Nothing comes back for other kinds of value, or when one item
// isn't a whole number from 0 to 255. An empty array gives an empty string, which only full()
// refuses.
std::optional<std::string> read_bytes(json::Value value) {
    if (value.string()) return std::string(value.text());
    if (!value.is(json::Kind::array)) return std::nullopt;
    std::string bytes;
    for (json::Value item : value.items()) {
        const auto byte = item.unsigned_();
        if (!byte || *byte > 255) return std::nullopt;
        bytes += static_cast<char>(*byte);
    }
    return bytes;
}

class StoreReader {
public:
    explicit StoreReader(json::Value root) : root_(root) {}

    Result<HookTrustStore> read() {
        if (root_["version"].integer() != 1) return fail("TrustFileInvalid");
        each("trusted", [&](json::Value item) {
            HookTrustStore::Trusted entry{digest(item["digest"]), text(item["label"]),
                                          optional(item["identity"])};
            // May be missing, but if it's there it must be "agent": json() can write no other
            // word, so another one would be lost with the next save.
            if (json::Value by = item["by"]) {
                entry.by_agent = by.text() == "agent";
                fine_ &= entry.by_agent;
            }
            store_.trusted.push_back(std::move(entry));
        });
        each("folders", [&](json::Value item) { store_.folders.push_back(full(item)); });
        each("approved", [&](json::Value item) {
            store_.approved.push_back(
                {full(item["path"]), optional(item["workspace"]), digest(item["hooks_sha256"])});
        });
        each("disabled", [&](json::Value item) {
            store_.disabled.push_back({text(item["workspace"]), text(item["id"])});
        });
        if (!fine_) return fail("TrustFileInvalid");
        return std::move(store_);
    }

private:
    template <typename Take>
    void each(std::string_view key, Take take) {
        // A missing list counts as an empty one. A list of the wrong kind, or with more than 4096
        // items, spoils the whole store.
        const json::Value list = root_[key];
        if (!list) return;
        fine_ &= list.is(json::Kind::array) && list.size() <= kMostEntries;
        // Also true after a failure in an earlier list: the later ones are then no longer walked.
        if (!fine_) return;
        for (json::Value item : list.items()) take(item);
    }
    std::string text(json::Value value) {
        auto read = read_bytes(value);
        fine_ &= read.has_value();
        return read.value_or("");
    }
    // For paths that mean nothing when empty.
    std::string full(json::Value value) {
        std::string read = text(value);
        fine_ &= !read.empty();
        return read;
    }
    // Only a missing value is nothing; one of the wrong kind still fails in text().
    std::optional<std::string> optional(json::Value value) {
        return value ? std::optional(text(value)) : std::nullopt;
    }
    std::string digest(json::Value value) {
        // Digests are compared as text, so "AB…" in the file has to become "ab…" to equal what
        // hex() makes.
        std::string digits = lower_ascii(value.text());
        fine_ &= digest_from_hex(digits).has_value();
        return digits;
    }

    const json::Value root_;
    HookTrustStore store_;
    bool fine_ = true;
};

template <typename List, typename Item>
bool add_new(List& list, const Item& item) {
    if (contains(list, item)) return false;
    list.push_back(item);
    return true;
}

}  // namespace

Result<HookTrustStore> HookTrustStore::parse(const std::string& text) {
    // Empty text is a new store here, while read_trust_store() refuses an empty file before it
    // gets this far.
    if (text.empty()) return HookTrustStore();
    auto document = json::Document::parse(text);
    if (!document) return fail("TrustFileInvalid");
    return StoreReader(document->root()).read();
}

// Has to keep the keys and shapes that StoreReader::read() expects. Optional members are left out
// when they aren't set, and paths and ids go through write_bytes() so that they come back byte for
// byte.
std::string HookTrustStore::json() const {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("version", 1).key("trusted").begin_array();
    for (const Trusted& entry : trusted) {
        out.begin_object().member("digest", entry.digest).member("label", entry.label);
        if (entry.identity) out.member("identity", *entry.identity);
        if (entry.by_agent) out.member("by", "agent");
        out.end_object();
    }
    out.end_array().key("folders").begin_array();
    for (const std::string& folder : folders) write_bytes(out, folder);
    out.end_array().key("approved").begin_array();
    for (const Approval& approval : approved) {
        out.begin_object();
        write_bytes(out.key("path"), approval.path);
        if (approval.workspace) write_bytes(out.key("workspace"), *approval.workspace);
        out.member("hooks_sha256", approval.hooks_sha256).end_object();
    }
    out.end_array().key("disabled").begin_array();
    for (const Disabled& hook : disabled) {
        out.begin_object();
        write_bytes(out.key("workspace"), hook.workspace);
        write_bytes(out.key("id"), hook.id);
        out.end_object();
    }
    out.end_array().end_object();
    return text;
}

// Both parts have to match: an approval without a workspace isn't found for a hook file asked
// about with one, nor the other way round. The pointer leads into `approved` and is good only
// until that list changes.
const HookTrustStore::Approval* HookTrustStore::find(std::string_view path,
                                                     const std::optional<std::string>& workspace) const {
    auto found = std::ranges::find_if(
        approved, [&](const Approval& one) { return one.path == path && one.workspace == workspace; });
    return found == approved.end() ? nullptr : &*found;
}

bool HookTrustStore::approve(const Approval& approval) {
    // find() is const for its other callers; this object isn't, so its entry may be changed. A
    // known pair of path and workspace gets the new hash in place instead of a second entry.
    auto* known = const_cast<Approval*>(find(approval.path, approval.workspace));
    if (!known) {
        approved.push_back(approval);
        return true;
    }
    const bool changes = known->hooks_sha256 != approval.hooks_sha256;
    known->hooks_sha256 = approval.hooks_sha256;
    return changes;
}

bool HookTrustStore::trust_folder(const std::string& folder) { return add_new(folders, folder); }

bool HookTrustStore::disable(const Disabled& hook, bool off) {
    // Switching off twice answers false the second time, and so does switching on what was never
    // off.
    return off ? add_new(disabled, hook) : std::erase(disabled, hook) > 0;
}

Result<HookTrustStore> read_trust_store() {
    const std::string path = state_path(kTrustFile);
    if (path.empty()) return HookTrustStore();
    // By its own name: what a link leads to may be anybody's. Never waits for a pipe.
    Fd file(::open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    if (!file && errno == ENOENT) return HookTrustStore();
    // ELOOP is the answer of O_NOFOLLOW to a link, ENXIO that of open() to a socket. A pipe or a
    // folder does open and is caught by S_ISREG below.
    if (!file) return fail(errno == ELOOP || errno == ENXIO ? "TrustFileNotRegular" : "TrustFileUnreadable");
    struct stat status{};
    // Asks the open file and not its name, so what is checked is also what is read.
    if (::fstat(file.get(), &status) != 0) return fail("TrustFileUnreadable");
    if (!S_ISREG(status.st_mode)) return fail("TrustFileNotRegular");
    // The write bits of group and others: 0644 passes, 0664 has 020 set and is refused.
    if (status.st_mode & 022) return fail("TrustFileUnsafe");
    auto text = read_all(file.get(), kMostBytes);
    if (!text) return fail(text.error() == "StreamTooLong" ? "TrustFileInvalid" : "TrustFileUnreadable");
    // json() writes at least an object, so a file with nothing in it is damaged and mustn't pass
    // for a store without decisions.
    if (text->empty()) return fail("TrustFileInvalid");
    return HookTrustStore::parse(*text);
}

Result<TrustEdit> TrustEdit::open() {
    constexpr int64_t kWaitMs = 3000;
    auto state = open_state_folder(StateUse::write);
    // When the folder can't be opened, its error goes on as the lock's, and the checks below deal
    // with both.
    auto lock = state ? FileLock::take(*state, std::string(kTrustFile) + ".lock", Deadline::in_ms(kWaitMs))
                      : std::unexpected(state.error());
    if (!lock && lock.error() == "LockBusy") return fail("TrustFileBusy");
    if (!lock) {
        trace("hooks", "lock {}", lock.error().name);
        return fail("TrustFileNotSaved", std::string(lock.error().name));
    }
    // Read only under the lock: otherwise another edit could be saved between the reading and
    // save(), which would then undo it.
    auto store = read_trust_store();
    // Stops here, so that save() can't put a fresh store in place of one that couldn't be read.
    if (!store) return fail("TrustRefused");
    return TrustEdit(*std::move(state), *std::move(lock), *std::move(store));
}

Result<void> TrustEdit::save() {
    auto saved = replace_file(folder_, kTrustFile, store.json());
    if (saved) return {};
    trace("hooks", "save {}", saved.error().name);
    return fail("TrustFileNotSaved", std::string(saved.error().name));
}

}  // namespace zelk::extensions
