#pragma once

namespace zelk::tui {

struct Face;

// The MCP servers, those that need somebody first; then one of them, with what can be done and its tools.
void open_server_panel(Face& face);

}  // namespace zelk::tui
