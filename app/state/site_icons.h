#pragma once
#include <string>
#include <string_view>

#include "base/sync/cancel.h"

// The small pictures of web sites. One is fetched when its site is opened, never because a text names it: a
// page that a model read could send out in an address what the conversation holds.
namespace zelk::app {

std::string site_icon_path(std::string_view address);  // where it is kept; empty: the address can't have one

// Once for each site: what can't be had, or is no picture, isn't asked for again. On a worker.
void fetch_site_icon(std::string_view address, const Cancel& cancel);

}  // namespace zelk::app
