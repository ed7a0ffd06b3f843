#pragma once
#include <string>
#include <string_view>

// What a conversation is called, from what was asked for: no model is needed for that.
namespace zelk::background {

std::string title_from_message(std::string_view message);  // never empty
// Where the message says nothing ("hi"), the first sentence of the answer may.
std::string title_from_exchange(std::string_view message, std::string_view reply);

bool is_generic_title(std::string_view title);      // says nothing: "New task", "help", ""
bool is_placeholder_title(std::string_view title);  // was never given: "Untitled chat", "<context …"

}  // namespace zelk::background
