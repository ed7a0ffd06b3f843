#pragma once
#include "app/state/client_tools.h"

// The rows of the table in rows.cpp. A tool of another room is declared there.
namespace zelk::app {

ClientTool attention_tool();
ClientTool audit_tool();
ClientTool inspect_tool();
ClientTool screenshot_tool();
ClientTool media_tool();
ClientTool memory_tool();
ClientTool tides_tool();
ClientTool todo_tool();
ClientTool background_tool();
ClientTool crew_tool();
ClientTool font_tool();
ClientTool motion_tool();
ClientTool icon_tool();
ClientTool reference_tool();
ClientTool team_tool();
ClientTool document_tool();
ClientTool mail_tool();
ClientTool message_tool();
ClientTool simulator_tool();
ClientTool voice_tool();

}  // namespace zelk::app
