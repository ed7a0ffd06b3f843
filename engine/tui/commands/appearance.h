#pragma once
#include <string_view>
#include <vector>

#include "engine/config/active_settings.h"
#include "engine/tui/menus/slash_palette.h"

namespace zelk::tui {

class AgentTab;
class SettingSaver;

// /theme NAME: other colours, from now on and in later sessions. Without a name it says which there are.
void run_theme(std::string_view name, config::ActiveSettings& settings, SettingSaver& saver, AgentTab& tab);
std::vector<PaletteWord> theme_words(std::string_view current);

// /statusline SEGMENT: shows it below the composer, or no longer.
void run_statusline(std::string_view segment, config::ActiveSettings& settings, SettingSaver& saver,
                    AgentTab& tab);

}  // namespace zelk::tui
