#pragma once
#include <functional>
#include <optional>
#include <string_view>

#include "tests/model_server/model_server.h"

namespace zelk::test {

std::optional<ModelRequest::Protocol> protocol_of(std::string_view path);
ModelRequest read_model_request(ModelRequest::Protocol protocol, const http::ServerRequest& request);

// Speaks the answer as the events of its protocol; `event` gets the data of each and says false to stop.
void speak(const ModelRequest& request, const ModelAnswer& answer,
           const std::function<bool(std::string_view data)>& event);

std::string error_body(const ModelAnswer& answer);
// How the providers of that protocol refuse a request that outgrows the model's window.
ModelAnswer too_long(ModelRequest::Protocol protocol, uint64_t tokens, uint64_t window);
// The person's allowance, or his credits, are used up; Google says for how long.
ModelAnswer used_up(ModelRequest::Protocol protocol, uint64_t seconds);
std::string model_list(std::string_view path);  // empty when the path asks for none

}  // namespace zelk::test
