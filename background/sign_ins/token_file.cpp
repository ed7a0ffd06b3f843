/*
 * Reads and replaces the small JSON files that hold an account's tokens. `read_token_file` takes
 * no lock; whoever renews a token calls `TokenFile::lock`, reads again through it, since another
 * process may have renewed meanwhile, and then writes.
 */
#include "background/sign_ins/token_file.h"

#include "base/crypto/secret.h"
#include "base/error_words.h"
#include "base/files/home.h"
#include "base/json/values.h"

namespace zelk::background {
namespace {

constexpr size_t kMostBytes = 64 << 10;
constexpr int64_t kLockMs = 17'000;

std::unexpected<Error> not_saved(const Error& error) {
    return fail(error.name, "The sign-in could not be saved: " + error_notice(error.name));
}

// A missing file, an unreadable one and broken JSON all give an empty document.
json::Document parse(Result<std::string> text) {
    auto document = text ? json::Document::parse(*std::move(text), {.secret = true}) : fail("FileNotFound");
    return document ? *std::move(document) : json::Document();
}

}  // namespace

json::Document read_token_file(std::string_view name) {
    return parse(read_file(state_path(name), kMostBytes));
}

Result<TokenFile> TokenFile::lock(std::string name, const Cancel& cancel) {
    auto state = open_state_folder(StateUse::write);
    if (!state) return not_saved(state.error());
    // The lock is a file beside the tokens: "kimi-oauth.json.lock" for "kimi-oauth.json".
    auto lock = StampedLock::take(*state, name + ".lock", kLockMs, "auth", name, cancel);
    if (!lock) return not_saved(lock.error());
    return TokenFile(std::move(name), *std::move(state), std::move(*lock));
}

json::Document TokenFile::read() const { return parse(read_file(folder_, name_, kMostBytes)); }

Result<void> TokenFile::write(std::string_view json) {
    // Parsed first, so text that isn't JSON never replaces a good file.
    auto document = TRY(json::Document::parse(std::string(json), {.secret = true}));
    std::string text = json::pretty(document.root()) + "\n";
    auto written = replace_file(folder_, name_, text);
    // Before the result is looked at, so the text is wiped after a failure too.
    wipe(text);
    if (!written) return not_saved(written.error());
    return {};
}

}  // namespace zelk::background
