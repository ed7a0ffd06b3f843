#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/sync/cancel.h"
#include "ui/paint/image.h"

// Pictures from the web. An address can carry what a conversation holds to anyone: nothing is fetched before
// a person asks for it, but for what a search of ours has found.
namespace zelk::app {

// At most 12 MB and 4096 pixels wide or high, made small enough for a conversation. The error's text is a few
// words for people.
Result<ui::Image> load_web_picture(const std::string& address, const Cancel& stop);

// Addresses that a search gave: what asks for one of them tells nobody anything new.
void note_found_pictures(const std::vector<std::string>& addresses);
bool is_found_picture(std::string_view address);

}  // namespace zelk::app
