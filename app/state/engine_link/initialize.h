#pragma once
#include <string>

#include "background/engine/connection.h"
#include "background/store/app_store.h"

namespace zelk::app {

// The first request to every engine: who we are, which tools the model finds here, and what it is always
// told, with what is remembered for work in the folder.
Result<void> initialize_engine(background::EngineConnection& engine, const background::AppStore& store,
                               const std::string& folder, const Cancel& cancel);

}  // namespace zelk::app
