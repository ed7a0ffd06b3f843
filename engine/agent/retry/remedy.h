#pragma once
#include <string_view>

#include "engine/agent/retry/status_line.h"
#include "engine/providers/provider.h"

namespace zelk::agent {

// What leads on after a request that brought no answer to use.
struct Remedy {
    enum class Kind {
        compact,         // the conversation outgrew the model's window
        smaller_body,    // the provider takes fewer bytes: images go out of it
        fewer_images,    // it goes without those that the provider sees for the first time
        fewer_calls,     // the model hears why nobody could take its calls
        no_cache_marks,  // the server doesn't know them
        usual_length,    // the model can't write as much as a cut answer made us allow it
        new_credential,
        after_result,  // a message follows the result that it ended with
        wait,          // for time to pass, or for a person
        give_up
    } kind{};
    TurnFailureKind trouble{};  // of wait

    bool operator==(const Remedy&) const = default;
};

// What the step has used up, and what else counts.
struct Tried {
    CredentialSource credential{};  // whose it is
    bool new_credential{};          // looked for since the last wait
    bool after_result{};
    unsigned fewer_calls{};
    // Of the request: what could be otherwise.
    bool ends_with_result{}, new_images{}, cache_marks{}, raised_length{}, smaller_body{};
};

Remedy remedy_for(const providers::ModelFailure& failure, const Tried& tried);
Remedy remedy_for(const providers::ModelReply& reply, const Tried& tried);  // of one that ended badly

std::string_view remedy_word(Remedy::Kind kind);  // "new_credential"
// Why there was another try: "Gateway error". Empty: the failure's own name says it.
std::string_view resent_cause(const Remedy& remedy);

}  // namespace zelk::agent
