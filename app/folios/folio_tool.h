#pragma once

namespace zelk::app {

struct ClientTool;
ClientTool folio_tool();  // by which agents keep their folios

}  // namespace zelk::app
