#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "engine/conversation/choices.h"

namespace zelk::config::mods {
struct Mod;
}

namespace zelk::config {

// A body field that the user adds to the requests of a model.
struct RequestField {
    std::string name, json;  // the value as compact JSON
};
struct EffortLevel {
    Effort name;
    std::vector<RequestField> request;  // what selects it
};
struct ModelMetadata {  // absent: not described
    std::string model;
    std::optional<uint32_t> context_window, max_output_tokens;
    std::optional<bool> tools, vision;
    enum class OutputLimitField { max_tokens, max_completion_tokens };
    std::optional<OutputLimitField> output_limit_field;
    std::optional<std::vector<RequestField>> request;
    std::vector<EffortLevel> efforts;
};

enum class Protocol { chat_completions, responses, messages };
std::string_view protocol_word(Protocol protocol);  // "openai-responses"

// A model provider that the user declared under `providers`. Tokens and header values are never in the file:
// it names the environment variable, or the helper program, that gives them.
struct Connection {
    std::string id;
    std::shared_ptr<const mods::Mod> mod;  // that brings it; none: the settings do
    Protocol protocol{};
    std::string base_url;  // without a slash at its end
    enum class Auth { none, bearer, command } auth{};
    std::string token_variable;        // of bearer
    std::vector<std::string> command;  // of command: program and arguments
    bool send_tool_choice{}, fetch_models{};
    std::string reviewer_model, title_model, vision_model;  // empty: none named
    struct Header {
        std::string name, variable;
    };
    std::vector<Header> headers;
    std::optional<uint32_t> connect_ms, first_response_ms, stall_ms;
    std::optional<ModelMetadata> model_defaults;
    std::vector<ModelMetadata> models;  // in the order of the file, the defaults already merged in
};

const Connection* find_connection(const std::vector<Connection>& connections, std::string_view id);

// What is known about a model of this connection: its own entry, else the connection's defaults.
std::optional<ModelMetadata> model_metadata(const Connection& connection, std::string_view model);

// Changes when requests would go elsewhere or authenticate in another way, and only then.
Digest connection_fingerprint(const Connection& connection);

// The provider, bound to its connection as it is now. UnknownConfiguredProvider; for one that was bound
// before also ConfiguredProviderRemoved and ConfiguredProviderChanged.
Result<ProviderRef> bind_provider(ProviderRef provider, const std::vector<Connection>& connections);

}  // namespace zelk::config
