/*
 * Turns the engine's errors into the error bodies that a client gets, choosing by the error's name
 * and sometimes by its text. Each kind of failure (a request, a load, a model list, a prompt, a
 * turn) has its own function, which tries its own cases first. Loads and turns then fall back on
 * describe, which itself ends in internal; prompts go to internal directly. A message that still
 * equals the error's name means that no sentence was found, and callers test for just that, so the
 * fallback must go on returning the bare name.
 */
#include "engine/server/failures.h"

#include <fmt/format.h>

#include <algorithm>
#include <span>

#include "base/trace/trace.h"
#include "engine/agent/failure_words.h"
#include "engine/config/model_choice.h"
#include "engine/config/words.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/errors.h"

namespace zelk::server {
namespace {

using rpc::ErrorBody;

struct Sentence {
    std::string_view name, text;
};
// Whole sentences without a full stop, because internal puts the error's name in brackets after
// them.
constexpr Sentence kFileErrors[] = {
    {"PermissionDenied", "Zelk was denied permission to a file or folder"},
    {"NoSpaceLeft", "The disk is full"},
    {"AccessDenied", "Zelk was denied access to a file or folder"},
    {"FileBusy", "A file Zelk needed is in use by another program"},
    {"PathAlreadyExists", "A file or folder Zelk tried to create already exists"},
    {"FileNotFound", "A file or folder Zelk needed was not found"},
    {"NotDir", "A path Zelk expected to be a folder is a file"},
    {"ReadOnlyFileSystem", "The disk is read-only"},
    {"NameTooLong", "A path Zelk used is too long for this system"},
    {"BadPathName", "A path Zelk used is not valid on this system"},
    {"IsDir", "A path Zelk expected to be a file is a folder"}};

// Fragments that callers put after a colon. Some names are also in kFileErrors, so a caller that
// wants this wording has to look here before it calls describe.
constexpr Sentence kStoreErrors[] = {{"FileTooBig", "a file-size limit was reached"},
                                     {"NoSpaceLeft", "the disk is full"},
                                     {"AccessDenied", "permission denied"},
                                     {"ReadOnlyFileSystem", "the disk is read-only"}};

// The name has to match exactly. An empty view means that there is no entry; a found one points at
// a literal, so it outlives the error.
std::string_view text_for(std::span<const Sentence> sentences, const Error& error) {
    auto found = std::ranges::find(sentences, error.name, &Sentence::name);
    return found == sentences.end() ? std::string_view() : found->text;
}

// Nobody can do anything about these at the client but read the sentence.
ErrorBody internal(const Error& error) {
    // FileNotFound becomes "A file or folder Zelk needed was not found (FileNotFound)".
    if (auto text = text_for(kFileErrors, error); !text.empty())
        return {rpc::kInternalError, std::string(text) + " (" + std::string(error.name) + ")"};
    return {rpc::kInternalError, std::string(error.name)};
}

}  // namespace

std::string_view words_for_store_error(const Error& error) { return text_for(kStoreErrors, error); }

// The checks run from the particular to the general, and the first that fits wins. What the error
// says in its own text goes to the trace in any case, since many of the answers leave it out.
ErrorBody describe(const Error& error) {
    trace("acp", "a request failed: {} {}", error.name, error.text);
    if (error == "Cancelled") return errors::request_cancelled;
    if (error == "MissingCredentials") return {rpc::kInvalidRequest, error.text};
    if (error == "ProviderNotConfigured") return errors::provider_unavailable;
    if (error == "ClientPromptUnreadable") return errors::system_prompt_not_restored;
    if (auto text = config::missing_model_text(error.name); !text.empty())
        return {rpc::kInvalidRequest, text};
    if (auto text = providers::credential_error_text(error.name); !text.empty())
        return {rpc::kInvalidRequest, text};
    // For NoSpaceLeft the sentence about the disk stays and error.text is dropped; a name without
    // a sentence gives way to error.text, or stays as it is if that is empty.
    ErrorBody body = internal(error);
    // Its own words, as a provider's, say more than our name for it.
    if (body.message == error.name && !error.text.empty()) body.message = error.text;
    return body;
}

// Errors that mean something special for a stored session are picked out before describe sees
// them. Whatever falls through is traced a second time there.
ErrorBody describe_load(const Error& error) {
    trace("acp", "a session was not loaded: {} {}", error.name, error.text);
    constexpr std::string_view kLoading = "Session could not be loaded";
    // Asked before describe, which would word the same names as general file errors: here a full
    // disk reads "Session could not be loaded: the disk is full".
    if (auto text = text_for(kStoreErrors, error); !text.empty())
        return {rpc::kInternalError, std::string(kLoading) + ": " + std::string(text)};
    // Only a format error that explains itself is quoted; one without text goes on to the fixed
    // answer below.
    if (error == "InvalidSessionFormat" && !error.text.empty())
        return {rpc::kInternalError, std::string(kLoading) + " (InvalidSessionFormat): " + error.text};
    // This goes by how the text begins, whatever the error's name, so it also comes before the
    // checks by name that follow.
    if (error.text.starts_with("session "))  // that can't be opened, and why
        return {rpc::kInternalError, std::string(kLoading) + ": " + error.text};
    if (error == "InvalidSessionFormat" || error == "UnsupportedSessionFormat" ||
        error == "DurablePathUnsafe")
        return errors::session_not_restored;
    if (error == "InvalidSessionId" || error == "InvalidArgument") return errors::invalid_session_id;
    if (error == "SessionBusy") return {rpc::kInternalError, "Session is busy"};
    if (error == "OneOffSessionNotResumable") return errors::subagent_session;
    if (error == "SessionNotFound" || error == "NoSavedSessions") return errors::session_not_found;
    ErrorBody body = describe(error);
    if (body.message == error.name)
        return errors::session_not_found;  // our name for it tells nobody anything
    return body;
}

// Apart from cancelling, every answer here is an invalid request rather than an internal error.
ErrorBody describe_model_list(const ProviderRef& provider, const Error& error) {
    trace("acp", "no models of {}: {} {}", config::provider_word(provider), error.name, error.text);
    if (error == "Cancelled") return errors::request_cancelled;
    const std::string_view who = provider.kind == ProviderKind::gateway ? "Sorvane" : "the model provider";
    if (auto text = providers::credential_error_text(error.name); !text.empty())
        return {rpc::kInvalidRequest, std::move(text)};
    // The status arrives as text, so it is compared as text. Other statuses get one of the general
    // sentences below.
    if (error == "HttpStatus" && (error.text == "401" || error.text == "403"))
        return {rpc::kInvalidRequest,
                fmt::format("{} did not accept the sign-in. Sign in again, then switch "
                            "again.",
                            provider.kind == ProviderKind::gateway ? "Sorvane" : "The provider")};
    if (providers::transport_failure(error.name) == providers::ModelFailure::Transport::unreachable)
        return {
            rpc::kInvalidRequest,
            fmt::format("zelk couldn't connect to {} to load its models. Check your network connection or "
                        "firewall, then switch again.",
                        who)};
    // Neither name nor text of the error is told here; they are only in the trace.
    return {rpc::kInvalidRequest, fmt::format("The models of {} could not be loaded. Try again.", who)};
}

// What isn't about images goes to internal and not to describe, so error.text is never shown, only
// a file sentence or the name.
ErrorBody describe_prompt_error(const Error& error) {
    if (error == "ImageTooLarge") return {rpc::kInvalidParams, "Image prompt exceeds size limit"};
    if (error == "UnsupportedPromptImage")
        return {rpc::kInvalidParams, "Image prompt blocks are not supported in this runtime"};
    if (error == "PromptImagesTooLarge")
        return {rpc::kInvalidParams, "Prompt images exceed the libzelk limit"};
    if (error == "InvalidPromptImage" || error == "UnsupportedImageType" ||
        error == "ImageSnapshotMediaTypeMismatch")
        return {rpc::kInvalidParams, "Invalid image prompt block"};
    return internal(error);
}

// The end must carry save_error or error. If it has both, the failed save is the one that is told.
ErrorBody describe_turn_failure(const agent::TurnEnd& end) {
    const Error& error = end.save_error ? *end.save_error : *end.error;
    // Has a code of its own and data with "crash_loop", so a client can tell this case without
    // reading the sentence.
    if (error == "CrashLoop")
        return {-32001, "This turn crashed zelk three times, so zelk stopped it. Send a message to go on.",
                ErrorData{.code = "crash_loop"}.json()};
    if (error == "SessionPersistenceUncertain")
        return {rpc::kInternalError,
                "Compaction could not confirm saved context. Reopen the session before retrying."};
    if (error == "ModelImageCapabilityUnavailable" || error == "SubscriptionNativeImageUnavailable")
        return {rpc::kInvalidParams, "Image prompts are unavailable for the selected model"};
    if (auto text = text_for(kStoreErrors, error); !text.empty())
        return {rpc::kInternalError, "Session could not be saved: " + std::string(text)};
    ErrorBody body = describe(error);
    // The notice is made from the whole end of the turn and replaces a bare name only where the
    // turn itself failed; after a failed save the name stays.
    if (body.message == error.name && !end.save_error) body.message = agent::failure_notice(end);
    return body;
}

}  // namespace zelk::server
