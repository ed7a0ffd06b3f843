#pragma once
#include "engine/agent/events.h"
#include "engine/server/errors.h"

// Errors of the engine as a client is told of them.
namespace zelk::server {

rpc::ErrorBody describe(const Error& error);                                          // that ended a request
rpc::ErrorBody describe_load(const Error& error);                                     // of a stored session
rpc::ErrorBody describe_model_list(const ProviderRef& provider, const Error& error);  // that can't be had
rpc::ErrorBody describe_prompt_error(const Error& error);         // of a prompt that never became a turn
std::string_view words_for_store_error(const Error& error);       // "the disk is full"; empty: none fit
rpc::ErrorBody describe_turn_failure(const agent::TurnEnd& end);  // of a turn that failed, or wasn't saved

}  // namespace zelk::server
