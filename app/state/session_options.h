#pragma once
#include <string>
#include <string_view>

#include "app/state/app_state.h"

// The shown thread's choices: model, effort, mode and what else its engine offers.
namespace zelk::app {

void set_session_option(App& app, std::string_view option_id, std::string value);
// Asks the last question again, of another model.
void retry_with_model(App& app, std::string value);
void select_model(App& app, std::string value);

// "/model sonnet", "/effort high", "/mode plan", "/permissions …", "/fast on". False: an ordinary message.
bool run_settings_command(App& app, std::string_view text);

}  // namespace zelk::app
