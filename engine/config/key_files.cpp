/*
 * Reads, saves and removes secret keys that lie one to a file in the state folder. Both readers
 * take the same path: open the folder, open the file, judge the status of the open file, and only
 * then load a bounded number of bytes into a Secret. The gateway reader treats an absent or empty
 * file as an error, while the pasted-key reader answers with no key. Detailed causes go to the
 * trace where callers get just a general error name.
 */
#include "engine/config/key_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"

namespace zelk::config {
namespace {

constexpr size_t kMostKeyBytes = 8192;

// Asks about the open descriptor, not the path, so the file that is judged is the one whose bytes
// are read next, even if the name is replaced meanwhile.
Result<struct stat> status_of(const Fd& file) {
    struct stat status;
    if (::fstat(file.get(), &status) != 0) return fail_errno(errno);
    return status;
}

// The secret is cut from the plain bytes, so it has to be made before they are wiped.
Result<Secret> read_secret(const Fd& file, size_t max_bytes, std::string_view around) {
    std::string bytes = TRY(read_all(file.get(), max_bytes));
    Secret secret(trim(bytes, around));
    wipe(bytes);
    return secret;
}

std::string_view file_of(PastedKey key) { return key == PastedKey::sorvane ? "api-key" : "gemini-api-key"; }

}  // namespace

Result<Secret> read_gateway_key(const std::string& file_name) {
    auto state = open_state_folder(StateUse::read);
    if (!state || !*state) return fail("GatewayEndpointKeyFileUnreadable");
    auto file = state->file(file_name, O_RDONLY);
    if (!file) {
        if (file.error() == "FileNotFound") return fail("GatewayEndpointKeyFileMissing");
        const bool other_kind = is_one_of(file.error().name, {"SymLinkLoop", "DurablePathUnsafe", "IsDir"});
        return fail(other_kind ? "GatewayEndpointKeyFileNotRegular" : "GatewayEndpointKeyFileUnreadable");
    }
    auto status = status_of(*file);
    if (!status) return fail("GatewayEndpointKeyFileUnreadable");
    // A second hard link would let the same bytes be reached under another name.
    if (status->st_nlink != 1) return fail("GatewayEndpointKeyFileLinked");
    if (status->st_uid != ::geteuid()) return fail("GatewayEndpointKeyFileNotOwned");
    // Any right for group or others refuses the file: 0640 & 077 leaves 040, while 0600 leaves 0.
    if (status->st_mode & 077) return fail("GatewayEndpointKeyFileInsecure");
    auto key = read_secret(*file, kMostKeyBytes, " \t\r\n");
    if (!key)
        return fail(key.error() == "StreamTooLong" ? "GatewayEndpointKeyFileTooLarge"
                                                   : "GatewayEndpointKeyFileUnreadable");
    if (key->empty()) return fail("GatewayEndpointKeyFileEmpty");
    if (!is_key(key->reveal())) return fail("GatewayEndpointKeyFileMalformed");
    return key;
}

// For a file holding "abc" with a space and a newline, sorvane keeps the space and gemini drops
// it.
Result<std::optional<Secret>> read_pasted_key(PastedKey key) {
    const std::string_view name = file_of(key);
    auto unreadable = [&](const Error& error) {
        trace("auth", "{}: {}", name, error.name);
        return fail("StoredKeyUnreadable");
    };
    if (state_folder().empty()) return fail("HomeNotSet");
    auto state = open_state_folder(StateUse::read);
    if (!state) return unreadable(state.error());
    if (!*state) return std::nullopt;
    auto file = state->file(name, O_RDONLY);
    if (!file && file.error() == "FileNotFound") return std::nullopt;
    if (!file && (file.error() == "SymLinkLoop" || file.error() == "DurablePathUnsafe"))
        return fail("StoredKeyInsecure");
    if (!file) return unreadable(file.error());
    auto status = status_of(*file);
    if (!status) return unreadable(status.error());
    if (status->st_mode & 077) return fail("StoredKeyInsecure");
    // A key of the greatest length, and its line end.
    auto secret = read_secret(*file, kMostKeyBytes + 1, key == PastedKey::sorvane ? "\r\n" : " \t\r\n");
    if (!secret) return unreadable(secret.error());
    if (secret->empty()) return std::nullopt;
    return *std::move(secret);
}

Result<void> save_pasted_key(PastedKey key, const Secret& secret) {
    if (secret.empty() || secret.reveal().size() > kMostKeyBytes) return fail("StoredKeyWriteFailed");
    auto state = open_state_folder(StateUse::write);
    // A folder that failed to open is turned into the same result type as a failed write, so both
    // are traced and reported below.
    auto saved = state ? replace_file(*state, file_of(key), secret.reveal())
                       : std::unexpected(std::move(state).error());
    if (saved) return {};
    trace("auth", "{} not saved: {}", file_of(key), saved.error().name);
    return fail("StoredKeyWriteFailed");
}

Result<void> remove_pasted_key(PastedKey key) {
    Folder state = TRY(open_state_folder(StateUse::read));
    if (!state) return {};
    auto removed = state.remove_file(file_of(key));
    if (!removed && removed.error() != "FileNotFound") return removed;
    // Reached also when the file was already absent.
    return state.sync();
}

// The range from '!' to '~' leaves out spaces, line breaks, control characters and bytes beyond
// ASCII.
bool is_key(std::string_view text) {
    return !text.empty() && text.size() <= 16384 &&
           std::ranges::all_of(text, [](char c) { return c >= '!' && c <= '~'; });
}

}  // namespace zelk::config
