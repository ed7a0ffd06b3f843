#pragma once
#include <string_view>

#include "engine/conversation/message.h"

namespace zelk::conversation {

// Whether a request to this model would take the road on which the answer came: only then may the provider's
// own record of the answer go back. A declared connection counts as the same only while its binding is.
bool same_route(const ProviderReplay& replay, const ProviderRef& provider, std::string_view model);

}  // namespace zelk::conversation
