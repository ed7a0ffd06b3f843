/*
 * Holds the fixed errors of the protocol server, each a code with a sentence, and the optional
 * data that programs read beside them. A FixedError turns into an rpc::ErrorBody by itself, so
 * code that has to give an ErrorBody can name a constant directly. ErrorData is filled in
 * separately, and its json() goes into the body's data. Several errors share a code, so the
 * message is often all that tells them apart.
 */
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/net/json_rpc.h"

// What clients of the protocol server are told when a request fails.
namespace zelk::server {

// Holds a view so that the constants can be constexpr; the text must outlive it, as literals do.
// The conversion copies the message and sets nothing beyond code and message.
struct FixedError {
    int code;
    std::string_view message;
    operator rpc::ErrorBody() const { return {code, std::string(message)}; }
};

// What programs read of an error: why a model can't do what was asked, or who holds the session.
struct ErrorData {
    std::string code, model, capability;  // model and capability only beside a code
    // Its presence counts, not its value: a 0 would be written too.
    std::optional<int64_t> holder_pid;
    bool unrecorded = false;   // a prompt that never became a turn: who wrote it has it alone
    // Model or capability without a code don't count as something to say, and then the text is
    // empty, not "{}".
    std::string json() const;  // empty when there is nothing to say
};

// The same, of such a prompt.
rpc::ErrorBody unrecorded(rpc::ErrorBody error);

namespace errors {

using namespace rpc;  // the codes

// Frames and the order of requests
constexpr FixedError frame_too_large{kInvalidRequest, "Request frame too large"};
constexpr FixedError invalid_answer{kInvalidRequest, "Invalid answer"};
// This and the next one guard the order of requests: initialize comes first, and once.
constexpr FixedError already_initialized{kInvalidRequest, "Already initialized"};
constexpr FixedError not_initialized{kInvalidRequest, "Not initialized. Call initialize first."};
constexpr FixedError method_not_found{kMethodNotFound, "Method not found"};
// Has a code of its own, so a client can tell a cancelled request from a failed one without
// reading the message.
constexpr FixedError request_cancelled{kRequestCancelled, "Request cancelled"};
constexpr FixedError missing_params{kInvalidParams, "Missing params"};
constexpr FixedError invalid_params{kInvalidParams, "Invalid params"};
constexpr FixedError params_no_object{kInvalidParams, "Params must be object"};
constexpr FixedError invalid_initialize{kInvalidParams, "Invalid initialize params"};

// Providers and their credentials
constexpr FixedError provider_unavailable{kInvalidRequest, "Selected provider is unavailable in this host"};
// Has the code of a bad request, not of bad parameters, like its neighbours that speak of the
// selected provider's state.
constexpr FixedError provider_without_models{kInvalidRequest, "Provider returned no supported models"};
constexpr FixedError provider_needs_model{kInvalidRequest, "Configure a model for the selected provider"};
constexpr FixedError provider_changed{kInvalidParams, "Unknown or changed configured provider"};
constexpr FixedError invalid_provider{kInvalidParams, "Invalid provider"};

// Models and their options
constexpr FixedError invalid_session_model{kInvalidParams, "Invalid session model"};
// Differs from the next one only in "selected" and "active". Both have the same code, so a client
// sees the difference in the text alone.
constexpr FixedError model_not_of_selected{kInvalidParams,
                                           "Model is not available for the selected provider"};
constexpr FixedError model_not_of_active{kInvalidParams, "Model is not available for the active provider"};
constexpr FixedError invalid_effort{kInvalidParams, "Invalid reasoning effort"};
// Nearly the same sentence as the next one, but a different text to whoever compares messages;
// merging the two would change what clients receive.
constexpr FixedError effort_unavailable{kInvalidParams,
                                        "Reasoning effort is unavailable for the active model"};
constexpr FixedError effort_not_available{kInvalidParams,
                                          "Reasoning effort is not available for the active model"};
constexpr FixedError fast_no_bool{kInvalidParams, "Fast mode must be true or false"};
constexpr FixedError ultrafast_no_bool{kInvalidParams, "Ultrafast mode must be true or false"};
// A missing field and an unknown value are told apart by message only, here and for modes below.
constexpr FixedError missing_config_id{kInvalidParams, "Missing configId"};
constexpr FixedError missing_value{kInvalidParams, "Missing value"};
constexpr FixedError unknown_config_option{kInvalidParams, "Unknown config option"};
constexpr FixedError missing_mode_id{kInvalidParams, "Missing modeId"};
constexpr FixedError unknown_mode{kInvalidParams, "Unknown mode"};
// What couldn't be saved is an internal error, unlike a bad value above: the request itself was in
// order.
constexpr FixedError ultrafast_not_saved{kInternalError, "Failed to persist session ultrafast preference"};
constexpr FixedError fast_not_saved{kInternalError, "Failed to persist session fast preference"};
constexpr FixedError provider_not_saved{kInternalError, "Failed to persist session provider"};
constexpr FixedError effort_not_saved{kInternalError, "Failed to persist session effort"};

// Sessions
constexpr FixedError no_session_to_cancel{kInvalidParams, "No active session"};
constexpr FixedError missing_session_id{kInvalidParams, "Missing sessionId"};
constexpr FixedError invalid_session_id{kInvalidParams, "Invalid session ID"};
// Not active, not loaded and not found share one code, so the sentence has to name the right
// state.
constexpr FixedError session_not_active{kInvalidParams, "Session is not active"};
constexpr FixedError session_not_loaded{kInvalidParams, "Session is not loaded"};
constexpr FixedError session_not_found{kInvalidParams, "Session not found"};
constexpr FixedError subagent_session{kInvalidParams, "Subagent child sessions cannot be resumed directly"};
constexpr FixedError invalid_hooks{kInvalidParams, "Invalid hooks"};
constexpr FixedError invalid_history{kInvalidParams, "Invalid history request"};
constexpr FixedError invalid_rename{kInvalidParams, "Invalid rename request"};
constexpr FixedError not_renamable{kInvalidParams, "The session cannot be renamed"};
constexpr FixedError invalid_tides{kInvalidParams, "Invalid Tides request"};
constexpr FixedError no_home{kInvalidParams, "No home folder"};
// An internal error, while settings that can't be loaded for the given cwd count as bad
// parameters.
constexpr FixedError session_not_restored{kInternalError, "Session could not be loaded"};
constexpr FixedError settings_not_loaded{kInvalidParams, "Workspace settings for cwd could not be loaded"};
constexpr FixedError system_prompt_not_saved{kInternalError, "Failed to save the client system prompt"};
constexpr FixedError system_prompt_not_restored{kInternalError,
                                                "Session client system prompt could not be restored"};

// Prompts
constexpr FixedError prompt_in_progress{kInvalidRequest, "Prompt already in progress"};
// Tells the client what to do next, as the text reached nobody and has to be sent again.
constexpr FixedError steering_too_late{
    kInvalidRequest,
    "Steering prompt was not delivered because the turn ended first; send it as a new prompt"};
constexpr FixedError steering_compaction{kInvalidRequest, "Compaction cannot steer a running turn"};
constexpr FixedError steering_queue_full{kInvalidRequest, "Steering queue is full"};
constexpr FixedError steering_text_only{kInvalidParams, "Steering prompts accept text content blocks only"};
constexpr FixedError steering_empty{kInvalidParams, "Steering prompt text cannot be empty"};
// The limit is spelled out in the text, so the sentence has to change along with the number.
constexpr FixedError steering_too_long{kInvalidParams, "Steering prompt text exceeds the 64 KiB limit"};

}  // namespace errors
}  // namespace zelk::server
