#pragma once
#include <memory>

#include "engine/tools/tool.h"
#include "engine/tools/web/page_fetch.h"

namespace zelk::tools {

class WebPages;

// Gets a page of the public web as text. Files of other kinds stay with the session.
Tool web_fetch_tool(std::shared_ptr<WebPages> pages, WebAccess access = {});

}  // namespace zelk::tools
