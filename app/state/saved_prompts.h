#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "app/state/app_state.h"
#include "background/store/app_store.h"

// Prompts that a person keeps to use them again.
namespace zelk::app {

std::vector<std::string> saved_prompts(const background::AppStore& store);  // the newest first

std::string prompt_preview(std::string_view prompt);  // its first words, on one line

void save_written_prompt(App& app);  // what stands in the composer; never one that holds a key
void remove_prompt(App& app, std::string_view prompt);

}  // namespace zelk::app
