/*
 * Tries a pasted key by listing models with it, from Google for a Gemini key and otherwise from
 * the gateway. A list means the key is accepted; an error goes through is_key_refusal, which
 * separates a refused key from a failure that says nothing about it.
 */
#include "engine/providers/auth/pasted_key.h"

#include "base/contains.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/providers/direct/google_models.h"
#include "engine/providers/gateway/catalogue.h"

namespace zelk::providers {

// Google calls a wrong key an invalid argument; that request has no other.
bool is_key_refusal(const Error& list_error) {
    return is_one_of(list_error.text,
                     {"401", "403", "HTTP 400 INVALID_ARGUMENT", "HTTP 401 UNAUTHENTICATED"});
}

config::KeyCheck check_pasted_key(config::PastedKey kind, const Secret& key, const config::Settings& settings,
                                  const Cancel& cancel) {
    using enum config::KeyCheck;
    const bool gemini = kind == config::PastedKey::gemini;
    // Accepted without a request, so here the answer doesn't prove that the key works.
    if (!gemini && settings.gateway_endpoint) return accepted;
    const auto models =
        gemini ? fetch_google_models(key, cancel)
               : ask_gateway_models({.source = CredentialSource::stored_key, .token = key}, settings, cancel);
    if (models) return accepted;
    trace("auth", "the key: {} {}", models.error().name, models.error().text);
    return is_key_refusal(models.error()) ? refused : unknown;
}

}  // namespace zelk::providers
