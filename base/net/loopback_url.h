#pragma once
#include <string_view>

#include "base/error.h"

namespace zelk {

// Whether the text is a plain http address of this machine, with a port: the only kind that environment
// variables may put in place of a service. InvalidUrl, NotHttp, HasCredentials, NoPort, HostNotLoopback; the
// error's text says it for people ("it has no port").
Result<void> check_loopback_url(std::string_view text);

// "http://127.0.0.1:PORT" and nothing more, with a port that anybody may open.
bool is_loopback_origin(std::string_view text);

}  // namespace zelk
