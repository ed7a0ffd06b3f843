#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "app/crew/crew_memory.h"
#include "ui/element.h"

// The crew's page: relays, or the chat.
namespace zelk::app {

void connect_crew(MainWindow& window, Cx& cx);  // once
void open_crew_page(MainWindow& window, Cx& cx);
ui::Element crew_page(MainWindow& window, Cx& cx);
// In the sidebar: the way there, and, while the page shows, its places and the way back.
ui::Element crew_nav_row(MainWindow& window, Cx& cx);
ui::Element crew_list(MainWindow& window, Cx& cx);
ui::Element crew_home_button(Cx& cx);

// For the parts of the page.
struct CrewRoom {
    float width, height;
};
ui::Element relay_view(MainWindow& window, Cx& cx, CrewRoom room);
ui::Element crew_stage(MainWindow& window, Cx& cx, CrewRoom room);
ui::Element crew_chat_view(MainWindow& window, Cx& cx, CrewRoom room);
ui::Element crew_message_row(MainWindow& window, Cx& cx, size_t index, bool begins_run, float width);
ui::Element quoted_message(MainWindow& window, Cx& cx, std::string id,
                           const background::CrewMessage& message);
ui::Element teammate_editor(MainWindow& window, Cx& cx, const background::CrewTeammate& teammate);
ui::Element project_chooser(MainWindow& window, Cx& cx);
ui::Element writes_first_button(MainWindow& window, Cx& cx);
// `above`: what stands between the error and the text. `busy`: there is something to stop.
ui::Element crew_composer(MainWindow& window, Cx& cx, std::vector<ui::Element> above, bool busy);

// A teammate's figure in a square, or a letter on their colour. `id`: of one that moves.
enum class FigurePose : uint8_t { portrait, idle, working };
ui::Element teammate_figure(MainWindow& window, Cx& cx, const background::CrewTeammate& teammate,
                            FigurePose pose, std::string id, float size);
ui::Element portrait(CrewMemory& crew, const std::string& character, float size);  // "scout-idle", at rest
ui::Element crew_link(std::string id, std::string label, const ui::Theme& theme);
ui::Colour role_colour(background::RoleKind kind);
std::string first_letter(std::string_view name);

}  // namespace zelk::app
