#pragma once
#include <string>
#include <utility>
#include <vector>

#include "background/store/app_store.h"
#include "base/process/child.h"

namespace zelk::background {

// The engine's command line, our own program, with these words. Its environment carries what people chose in
// the window, but no key: commands of a model could read it. It ends when this process does, however that
// comes. `set`: variables of this run alone.
Command engine_command(const AppStore& store, const std::vector<std::string>& words,
                       const std::vector<std::pair<std::string, std::string>>& set = {});

}  // namespace zelk::background
