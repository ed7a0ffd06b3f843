#pragma once
#include <string>

#include "app/engine_link/connection.h"
#include "app/store/app_store.h"

namespace zelk::app {

// The first request to every engine: who we are, which tools the model finds here, and
// what it is always told.
Result<void> initialize_engine(EngineConnection& engine, const AppStore& store, const Cancel& cancel);

std::string initialize_params(const AppStore& store);

}  // namespace zelk::app
