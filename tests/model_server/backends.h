#pragma once
#include <string>

#include "base/net/http_server.h"

namespace zelk::test {

// What the backend of a subscription, or Gemini, finds wrong with a request for an answer: a header that is
// missing, a member that it doesn't know. Empty: nothing, or the path is somebody else's.
std::string backend_complaint(const http::ServerRequest& request);

}  // namespace zelk::test
