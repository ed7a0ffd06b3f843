/*
 * Turns the names of errors into words for people, in two forms: a notice that stands alone and a
 * reason that can follow other words. A table holds the wordings that were written by hand. Where
 * a row is missing or its column is empty, the words come from the name itself, split at its
 * capitals. An error's own text goes before all of this in a notice, and translation comes last,
 * on the finished English.
 */
#include "base/error_words.h"

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/interface_language.h"

namespace zelk {
namespace {

// One row of the table. The two columns fall back to the name separately, so a row may fill just
// one of them.
struct Words {
    std::string_view name;
    std::string_view notice;  // empty: from the name
    std::string_view reason;
};

// These texts serve several rows, or both columns of one, so a change here shows in all of those
// places.
constexpr std::string_view kDropped = "connection dropped";
constexpr std::string_view kClosed = "connection closed";
constexpr std::string_view kUnreadable = "unreadable reply";
constexpr std::string_view kTooLarge = "reply too large to read";
constexpr std::string_view kFolderGone = "the folder you are in is gone; go to another one";

// clang-format off
constexpr Words kWords[] = {
    {"ReadFailed", kDropped, {}},
    {"WriteFailed", kDropped, {}},
    {"EndOfStream", kClosed, {}},
    {"HttpConnectionClosing", kClosed, {}},
    {"ConnectionResetByPeer", "connection reset", "the connection was reset"},
    {"ConnectionRefused", "connection refused", "the connection was refused"},
    {"ConnectionTimedOut", "connection timed out", "the connection timed out"},
    {"ConnectionSetupTimedOut", "connection took too long to open", {}},
    {"TlsInitializationFailed", "couldn't make a secure connection", {}},
    {"CertificateBundleLoadFailure", "couldn't load trusted certificates", {}},
    {"SslCertFileUnusable", "SSL_CERT_FILE is set but could not be read or has no certificate", {}},
    {"ProxyAuthenticationRequired", "the proxy rejected its credentials (407); check the user and password in HTTPS_PROXY", {}},
    {"ProxyConnectFailed", "the proxy refused the connection", {}},
    {"CurrentFolderGone", kFolderGone, kFolderGone},
    {"Timeout", "timed out", "it timed out"},
    {"StreamStalled", "stream stalled", {}},
    {"UnknownHostName", "cannot resolve host", {}},
    {"NameServerFailure", "DNS lookup failed", {}},
    {"NetworkUnreachable", "network unreachable", {}},
    {"NetworkDown", "network is down", {}},
    {"HostUnreachable", "host unreachable", {}},
    {"NetworkInterrupted", "network interrupted", {}},
    {"StreamInterrupted", "stream interrupted", {}},

    {"InvalidGatewaySseEvent", kUnreadable, {}},
    {"InvalidOpenAICodexSseEvent", kUnreadable, {}},
    {"InvalidXaiGrokSseEvent", kUnreadable, {}},
    {"MalformedGatewaySseEvent", kUnreadable, {}},
    {"MalformedOpenAICodexSseEvent", kUnreadable, {}},
    {"MalformedXaiGrokSseEvent", kUnreadable, {}},
    {"MalformedChatCompletionsChunk", kUnreadable, {}},
    {"InvalidResponsesEvent", kUnreadable, {}},
    {"MalformedResponsesEvent", kUnreadable, {}},
    {"MalformedMessagesEvent", kUnreadable, {}},
    {"InvalidProviderFinishReason", kUnreadable, {}},
    {"ResponsesEventTooLarge", kTooLarge, {}},
    {"GatewaySseEventTooLarge", kTooLarge, {}},
    {"OpenAICodexSseEventTooLarge", kTooLarge, {}},
    {"XaiGrokSseEventTooLarge", kTooLarge, {}},

    {"FileNotFound", {}, "the file was not found"},
    {"AccessDenied", "permission denied"_t.english, "access was denied"},
    {"PermissionDenied", {}, "access was denied"},
    {"IsDir", {}, "the path names a folder, not a file"},
    {"NotDir", {}, "a part of the path is not a folder"},
    {"ReadOnlyFileSystem", "the disk is read-only"_t.english, {}},
    {"NoSpaceLeft", "the disk is full"_t.english, {}},
    {"FileTooBig", "a file-size limit was reached", "the file is too large"},
    {"StreamTooLong", {}, "the file is too large"},
    {"NameTooLong", {}, "the path is too long"},
    {"SymLinkLoop", {}, "the path loops through links"},
    {"InputOutput", "a disk read or write failed", {}},
    {"DurablePathUnsafe", {}, "it is a link, or not the kind of file or folder zelk expects"},
    {"ResultHandleNotFound", {}, "there is no saved result by that name"},
    {"HomeNotSet", {}, "HOME is not set"},
    {"OutOfMemory", {}, "zelk ran out of memory"},
    {"McpConfigInvalidJson", {}, "it is not valid JSON"},
    {"SessionPersistenceUncertain", "compaction could not confirm saved context; reopen the session before retrying", {}},
    {"SessionBusy", "another zelk is using that session; close it there and try again", {}},
    {"OutputWriteFailed", "couldn't write the output", {}},
    {"CompactionBlockedByHook", "a PreCompact hook stopped the summary this session needs", {}},

    {"PrivateStatePermissionsUnsupported", {}, "the file system can't keep the files private"},
};
// clang-format on

// A run of capitals stays one word up to the capital that starts the next one: `InvalidDnsAAAARecord`.
std::string words_of(std::string_view name) {
    // "InvalidDnsAAAARecord" becomes "invalid dns aaaa record": the D and the first A follow small
    // letters, and the R follows a capital but has a small letter after it. The A's between them
    // start nothing.
    std::string words;
    for (size_t i = 0; i < name.size(); i++) {
        char c = name[i];
        if (is_upper(c)) {
            // The underscore stands in for what comes before the first character, so the result
            // never begins with a space made here.
            char before = i > 0 ? name[i - 1] : '_';
            bool starts = is_lower(before) || is_digit(before) ||
                          (is_upper(before) && i + 1 < name.size() && is_lower(name[i + 1]));
            // A capital after an underscore adds no space, because the underscore turns into one
            // itself: "Read_Failed" gives "read failed".
            if (starts) words += ' ';
            c = small_letter(c);
        }
        words += c == '_' ? ' ' : c;
    }
    return words;
}

// Compares whole names, capitals included, and takes the first row that matches. Null when there
// is none.
const Words* find(std::string_view name) {
    const Words* found = std::ranges::find(kWords, name, &Words::name);
    return found == std::end(kWords) ? nullptr : found;
}

}  // namespace

std::string error_notice(std::string_view name) {
    // A row without a notice goes on to the steps below: "NotDir" has only a reason, so its notice
    // is "not dir".
    if (const Words* words = find(name); words && !words->notice.empty()) return std::string(words->notice);
    // What isn't written like the name of an error is a text already.
    bool is_name =
        !name.empty() && is_upper(name[0]) && std::ranges::any_of(name, is_lower) &&
        std::ranges::all_of(name, [](char c) { return is_upper(c) || is_lower(c) || is_digit(c); });
    // "BadThing" becomes "bad thing". "HTTP" has no small letter, and "Disk on fire" has spaces,
    // so both come back as they are.
    return is_name ? words_of(name) : std::string(name);
}

std::string error_notice(const Error& error) {
    // The text replaces the table's wording and isn't added to it. For an unknown errno of 95,
    // error_from_errno gives the text "errno 95", and that alone is the notice.
    return error.text.empty() ? error_notice(error.name) : error.text;
}

// The words are put together first, so what gets looked up for translation is the whole English
// notice, not the error's name.
std::string translated_notice(const Error& error) { return translate_if_known(error_notice(error)); }

// Unlike error_notice, this doesn't ask whether the argument looks like a name: a sentence passed
// in would lose its capitals. "ReadFailed" has a notice but no reason, so it gives "read failed"
// here and "connection dropped" there.
std::string error_reason(std::string_view name) {
    if (const Words* words = find(name); words && !words->reason.empty()) return std::string(words->reason);
    return words_of(name);
}

}  // namespace zelk
