#pragma once
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "ui/application.h"

namespace zelk::ui {

// Offers the menus to the desktop, for each window that gets the focus: some show them in a bar of their own.
// `act` gets the action that was chosen. Ends with what is returned.
std::shared_ptr<void> offer_menus(std::vector<Menu> menus,
                                  std::function<void(const std::string& action)> act);

}  // namespace zelk::ui
