#pragma once
#include <string>
#include <string_view>

namespace zelk::app {

// A page that plays the film at this address (http, https or file) and can do nothing else: what lies there
// may turn out to be a page of its own.
std::string film_page(std::string_view address);

// "file:///a%20b"
std::string file_address(std::string_view path);
// Where a file's address leads, however it is written; empty: it is no file's.
std::string file_of(std::string_view address);

}  // namespace zelk::app
