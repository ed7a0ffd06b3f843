/*
 * Chooses the words for a failed request or turn. For a turn, a provider's refusal comes first,
 * then the turn's error, then a bare "Failed". For an error, a fixed sentence found by its name
 * comes first, then the error's own text, then texts looked up by its name.
 */
#include "engine/agent/failure_words.h"

#include "base/error_words.h"
#include "engine/agent/calls/failure.h"
#include "engine/agent/events.h"
#include "engine/agent/retry/provider_failure.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/errors.h"

namespace zelk::agent {
namespace {

struct Sentence {
    std::string_view name, text;
};
constexpr Sentence kSentences[] = {
    {"TlsInitializationFailed", "Couldn't make a secure connection."},
    {"ConnectionSetupTimedOut", "Connection setup timed out after 30 seconds."},
    {"ModelImageCapabilityUnavailable",
     "Unable to verify image support for this model, so the image was not sent. Try again later, choose "
     "another model, or remove the image."},
    {"NonInteractivePermissionRequired", "A call needed your approval, and nobody was there to give it."},
    {"ResponseLanguageMismatch",
     "The model answered in a different language.\n└ Retry, or name the language in your message."},
    {"RecordNotSaved",
     "The turn stopped because zelk could not save its next request after the update restart was cancelled. "
     "Send a prompt to go on."}};

}  // namespace

std::string failure_notice(const Error& error) {
    for (const Sentence& sentence : kSentences)
        if (error == sentence.name) return std::string(sentence.text);
    // These texts stand without the "Request failed: " prefix. With an empty text, even such an
    // error goes on to the lookups below and gets the prefix.
    const bool names_itself =
        error.name.starts_with("Credential") || error.name.ends_with("ConfiguredProviderCredential");
    if (names_itself && !error.text.empty()) return error.text;
    std::string text = error.text;
    // The first lookup that has words wins, so the order matters: each is asked only while `text`
    // is still empty.
    if (text.empty()) text = providers::credential_error_text(error.name);
    if (text.empty()) text = error_detail(error.name);
    if (text.empty()) text = error_notice(error.name);
    return "Request failed: " + text;
}

std::string failure_notice(const TurnEnd& end) {
    if (std::string refusal = refusal_of(end); !refusal.empty()) return refusal;
    return end.error ? failure_notice(*end.error) : "Failed";
}

std::string refusal_of(const TurnEnd& end) {
    const auto& model = end.model_failure;
    if (!model || !model->message.empty()) return model ? model->message : std::string();
    // Without an HTTP status it takes both an error class and details to count as a refusal; a
    // status alone is enough.
    if (!model->http_status && (!model->error_class || model->details.empty())) return {};
    return providers::refusal_line(failure_status(*model), model->details);
}

}  // namespace zelk::agent
