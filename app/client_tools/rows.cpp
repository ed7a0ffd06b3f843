/*
 * Builds one static vector of tool descriptions on the first call and hands out the same const
 * reference afterwards, so that each function named in it runs once. Their declarations come from
 * rows.h, but for computer_tool and folio_tool, which have headers of their own.
 */
#include "app/client_tools/rows.h"

#include "app/desktop_control/computer_use.h"
#include "app/folios/folio_tool.h"

namespace zelk::app {

const std::vector<ClientTool>& client_tools() {
    // clang-format off: a line each, so that branches merge
    static const std::vector<ClientTool> tools{
        todo_tool(),
        attention_tool(),
        audit_tool(),
        background_tool(),
        computer_tool(),
        crew_tool(),
        document_tool(),
        folio_tool(),
        font_tool(),
        icon_tool(),
        inspect_tool(),
        mail_tool(),
        media_tool(),
        memory_tool(),
        message_tool(),
        motion_tool(),
        reference_tool(),
        screenshot_tool(),
        simulator_tool(),
        team_tool(),
        tides_tool(),
        voice_tool(),
    };
    // clang-format on
    return tools;
}

}  // namespace zelk::app
