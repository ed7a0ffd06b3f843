/*
 * Decides whether a stored provider replay fits the provider and model of a new request.
 */
#include "engine/conversation/route.h"

namespace zelk::conversation {

bool same_route(const ProviderReplay& replay, const ProviderRef& provider, std::string_view model) {
    const ProviderRef& from = replay.provider;
    if (from.kind != provider.kind || replay.model != model) return false;
    if (from.kind != ProviderKind::connection) return true;
    // Two absent bindings would compare equal, so one has to be there.
    return from.connection == provider.connection && from.binding && from.binding == provider.binding;
}

}  // namespace zelk::conversation
