#pragma once
#include <string>

#include "background/engine/connection.h"
#include "background/store/app_store.h"

namespace zelk::app {

// The first request to every engine: who we are, which tools the model finds here, and
// what it is always told.
Result<void> initialize_engine(background::EngineConnection& engine, const background::AppStore& store,
                               const Cancel& cancel);

std::string initialize_params(const background::AppStore& store);

}  // namespace zelk::app
