#pragma once
#include <string>
#include <string_view>

#include "app/parts/main_window.h"

namespace zelk::app {

// A conversation as a Markdown document that can be handed on. What commands printed stays here.
std::string task_as_markdown(const ThreadState& thread, std::string_view title, std::string_view project);
std::string export_file_name(std::string_view title);  // "Fix-the-parser.md"

void export_task(MainWindow& window, Cx& cx);  // the one that shows, to where the person wants it

}  // namespace zelk::app
