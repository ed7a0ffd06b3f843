#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "background/store/app_store.h"

// The models that a task goes on with, in this order, when its own can't answer. Each by its value, as the
// engine offers it.
namespace zelk::app {

std::vector<std::string> model_route(const background::AppStore& store);
Result<void> toggle_route_model(background::AppStore& store, std::string_view model);  // at the end, or gone
Result<void> raise_route_model(background::AppStore& store, std::string_view model);   // by one place

// The first that is offered and wasn't tried; empty: none.
std::string next_route_model(const std::vector<std::string>& route, const std::vector<std::string>& offered,
                             const std::vector<std::string>& tried);

// An error in one short line.
std::string error_summary(std::string_view text);

}  // namespace zelk::app
