/*
 * Decides which credential is used, and stores keys that the person pastes. Checks and writes to
 * the settings run in jobs started through change(), so one must end before the next begins; the
 * functions they return give the notices, wake waiting turns and switch the provider. A pasted key
 * goes from enter_key to save_key and, once stored, to take_credential, while use_credential
 * serves an explicit switch to a source or back to the automatic order. Numbers from
 * AccountDesk::choose let a slow job notice that the person has since chosen something else.
 */
#include <fmt/format.h>

#include <memory>

#include "background/providers/connect.h"
#include "base/trace/trace.h"
#include "engine/config/active_settings.h"
#include "engine/config/words.h"
#include "engine/config/write_settings.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/auth/pasted_key.h"
#include "engine/providers/auth/probe.h"
#include "engine/providers/auth/session_login.h"
#include "engine/tui/accounts/account_desk.h"
#include "engine/tui/accounts/accounts.h"
#include "engine/tui/accounts/key_screen.h"
#include "engine/tui/app/face.h"

namespace zelk::tui {

using Source = CredentialSource;
using config::KeyCheck;

namespace {

ProviderRef provider_of(Source source) { return {.kind = providers::provider_of(source)}; }

// Where another credential was chosen, or would come first, this one is chosen now.
void prefer(Source source, const std::shared_ptr<config::ActiveSettings>& settings, const Cancel& cancel) {
    const auto now = settings->now();
    const auto& chosen = now->settings.credential_source;
    // If the source would be used anyway nothing is written, so an automatic order stays automatic
    // and isn't turned into a fixed choice.
    if (providers::credential_state(provider_of(source), now->settings, chosen, cancel).source == source)
        return;
    config::UserChange change;
    change.set("credential_source", config::credential_source_word(source));
    // The settings are read again only after a successful write. A failure is merely traced here;
    // take_credential finds out by itself which source is in use.
    if (!config::write_settings(change) || !settings->reload({"credential_source"}))
        trace("auth", "{} isn't the choice", config::credential_source_word(source));
}

}  // namespace

// It is there: the session goes on with it, unless the person has chosen something else meanwhile. `told`
// says what came of it, where more than that is to be said.
void Accounts::take_credential(Source source, std::function<void(bool in_use)> told) const {
    const unsigned choice = face_.kept<AccountDesk>().choose();
    change("credential",
           [*this, source, choice, told, settings = face_.settings](const Cancel& cancel) -> Jobs::Done {
               prefer(source, settings, cancel);
               providers::note_login_choice();
               // Fetched after prefer, which may have reloaded the settings. The state is worked
               // out from these, so in_use tells what really applies and not what was asked for.
               const auto now = settings->now();
               const auto state = providers::credential_state(provider_of(source), now->settings,
                                                              now->settings.credential_source, cancel);
               return [*this, source, choice, told, in_use = state.source == source] {
                   if (told) told(in_use);
                   const ProviderRef provider = provider_of(source);
                   // Must be read before continue_turns, since a turn that was woken may no longer
                   // count as waiting.
                   const bool for_turn = turn_waits_for(provider.kind);
                   continue_turns(provider.kind);
                   // The provider is switched only if no turn here was waiting, the credential is
                   // in use, and no later choice was made. Waiting turns are resumed regardless of
                   // these.
                   if (!for_turn && in_use && face_.kept<AccountDesk>().is_last(choice))
                       activate(provider, source);
               };
           });
}

void Accounts::use_gemini_key_for_turn() const {
    later("credential", [*this](const Cancel&) -> Jobs::Done {
        const auto found = providers::probe_credential(Source::gemini_api_key);
        return [*this, found] {
            // A key that is present but unusable is treated like none: the person is asked for
            // another.
            if (found == providers::Presence::stored) return take_credential(Source::gemini_api_key);
            enter_key(config::PastedKey::gemini);
        };
    });
}

void Accounts::enter_key(config::PastedKey kind) const {
    face_.layers.open(std::make_unique<KeyScreen>(
        kind == config::PastedKey::gemini ? "Gemini" : "Sorvane",
        [*this, kind](const Secret& key) { save_key(kind, key); }, [*this] { go_back(); }));
}

void Accounts::save_key(config::PastedKey kind, const Secret& key) const {
    const bool gemini = kind == config::PastedKey::gemini;
    const unsigned choice = face_.kept<AccountDesk>().choose();
    change(
        "save key",
        [*this, kind, gemini, key, choice, settings = face_.settings](const Cancel& cancel) -> Jobs::Done {
            // An accepted key is kept and a refused one never is. If the check gives no answer, a
            // Gemini key is stored all the same, whereas a Sorvane key is dropped.
            const KeyCheck check = providers::check_pasted_key(kind, key, settings->now()->settings, cancel);
            // A Gemini key may wait for the network.
            const bool keeps = check == KeyCheck::accepted || (gemini && check == KeyCheck::unknown);
            const bool saved = keeps && config::save_pasted_key(kind, key);
            return [*this, check, saved, gemini, choice] {
                if (check == KeyCheck::refused)
                    return say(Tone::error, "auth",
                               fmt::format("{} refused that API key. Nothing was stored.",
                                           gemini ? "Google" : "The Sorvane"));
                if (check == KeyCheck::unknown && !gemini)
                    return say(Tone::error, "auth",
                               "Could not verify that API key with Sorvane. Nothing was stored.");
                const std::string_view name = gemini ? "Gemini API key" : "API key";
                // Refused and unverified keys have returned by now, so a key that isn't saved at
                // this point means that writing it failed.
                if (!saved)
                    return say(
                        Tone::error, "auth",
                        fmt::format("Could not save the {} to profile file. Nothing was stored.", name));
                const std::string done = fmt::format("Saved the {} to profile file", name);
                // If this key was choice 4 and the person has made choice 5 during the check, the
                // key stays stored but isn't made active.
                if (!face_.kept<AccountDesk>().is_last(choice))
                    return say(Tone::info, "auth", done + ". Your later choice stays in use.");
                // While a gateway endpoint is set, a Sorvane key is stored without being taken
                // into use. A Gemini key isn't affected and goes on below.
                if (!gemini && face_.settings->now()->settings.gateway_endpoint) {
                    say(Tone::info, "auth", done + ".");
                    return say(Tone::info, "auth", gateway_endpoint_text());
                }
                // Takes a new choice number and starts a second change, which is possible because
                // change() gives up its hold before it runs this function.
                take_credential(gemini ? Source::gemini_api_key : Source::stored_key, [*this, gemini, done,
                                                                                       check](bool in_use) {
                    if (!in_use) return say(Tone::warning, "auth", done + ", but could not make it active.");
                    // Only a Gemini key can get here unchecked, so the warning is never given for
                    // a Sorvane key.
                    if (check == KeyCheck::unknown)
                        say(Tone::warning, "auth", background::kUntriedKey.english);
                    say(Tone::success, "auth",
                        gemini ? "Gemini API key saved." : done + " and made it active.");
                });
            };
        });
}

void Accounts::use_credential(std::optional<Source> source) const {
    const ProviderRef provider = source ? provider_of(*source) : ProviderRef();
    // Both are asked: other agents may be working with the provider whose credential changes, and
    // this agent may be at work with another one. Without a source the first test uses a default
    // ProviderRef.
    if (busy_with(provider.kind) || busy())
        return say(Tone::info, "auth",
                   "Credential switching is unavailable until active and queued work finishes.");
    if (tab().choosing().running()) return tell_preparing();
    const unsigned choice = face_.kept<AccountDesk>().choose();
    change("credential",
           [*this, source, choice, provider, settings = face_.settings](const Cancel&) -> Jobs::Done {
               // Looked for again, as the credential may have gone since the list was shown. The
               // automatic order names no source and needs no such test.
               const bool there =
                   !source || providers::probe_credential(*source) == providers::Presence::stored;
               config::UserChange change;
               if (source)
                   change.set("credential_source", config::credential_source_word(*source));
               else
                   change.reset.emplace_back("credential_source");
               // The steps stop at the first that fails: with the credential gone nothing is
               // written, and saved is true only once the settings in memory have been reloaded
               // too.
               const bool saved =
                   there && config::write_settings(change) && settings->reload({"credential_source"});
               if (saved) providers::note_login_choice();
               return [*this, source, choice, provider, there, saved] {
                   if (!there)
                       return say(Tone::warning, "auth",
                                  "That credential is no longer available. The current source is unchanged.");
                   if (!saved)
                       return say(Tone::error, "auth",
                                  "The choice could not be saved. The current source is unchanged.");
                   const auto now = face_.settings->now();
                   // The choice is saved by now, but the endpoint takes precedence, so no switch
                   // is announced, and neither turns nor models are touched.
                   if (now->settings.gateway_endpoint && provider.kind == ProviderKind::gateway)
                       return say(Tone::info, "auth", gateway_endpoint_text());
                   say(Tone::info, "auth",
                       source ? fmt::format("Switched credential to {}.",
                                            providers::credential_label(*source, now->settings))
                              : "Using automatic credential precedence again.");
                   continue_turns(provider.kind);
                   // An agent on another provider is switched to the one this credential belongs
                   // to, unless a later choice was made. In the remaining cases the models of that
                   // provider are renewed, because a different login may offer different ones.
                   if (source && tab().model().provider.kind != provider.kind &&
                       face_.kept<AccountDesk>().is_last(choice))
                       return activate(provider, source);
                   renew_models(provider.kind);
               };
           });
}

}  // namespace zelk::tui
