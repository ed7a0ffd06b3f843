#pragma once
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "background/store/app_store.h"
#include "base/process/child.h"

namespace zelk::background {

// The engine's command line, our own program, with these words. Its environment carries what people chose in
// the window, but no key: commands of a model could read it. It ends when this process does, however that
// comes. `set`: variables of this run alone.
using Variables = std::vector<std::pair<std::string, std::string>>;
Command engine_command(const AppStore& store, const std::vector<std::string>& words,
                       const Variables& set = {});
// The same for what starts engines itself: how much a turn may take is told to those.
Command helper_command(const AppStore& store, const std::vector<std::string>& words,
                       const Variables& set = {});

Result<void> find_work_folder(const std::string& folder);  // FolderGone, in a sentence for people

std::string engine_program();  // ourselves, or the one that ZELK_BIN names

// The words that choose a model of `zelk ask`: "provider/model", or one of the usual provider. Empty: none.
std::vector<std::string> model_words(std::string_view model);

}  // namespace zelk::background
