#pragma once
#include <functional>
#include <map>
#include <string>

#include "base/sync/thread.h"
#include "engine/extensions/mcp/auth/credentials.h"
#include "engine/extensions/mcp/runtime/registry.h"

namespace zelk::extensions::mcp {

// Brings a registry's servers the logins that are saved, and renews those that are too old. The hooks are
// called on the registry's thread, which never waits for it.
class Renewals {
public:
    using WithRegistry = std::function<void(std::function<void(Registry&)>)>;
    explicit Renewals(WithRegistry with_registry) : with_registry_(std::move(with_registry)) {}
    ~Renewals() { cancel_.request(); }

    Registry::SignIns hooks();

private:
    void renew(const Launch& launch, const Secret& old);

    const WithRegistry with_registry_;
    const Cancel cancel_;
    std::map<std::string, std::optional<UnsavedSignIn>> unsaved_;  // each for the thread that renews it
    std::map<std::string, Thread> running_, notes_;                // one for each server
};

}  // namespace zelk::extensions::mcp
