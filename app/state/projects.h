#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "app/state/app_state.h"
#include "background/store/app_store.h"
#include "background/store/project_folder.h"

// The projects and threads of the sidebar: the engine's sessions by the folder they work in, and what people
// said of them.
namespace zelk::app {

using background::project_display_name, background::project_key;
void rename_project(background::AppStore& store, std::string_view path,
                    std::string_view name);  // blank: its own name again

void remember_project(background::AppStore& store,
                      std::string_view folder);  // as known, and as the last one worked in
void hide_project(background::AppStore& store, std::string_view folder);
void show_project(background::AppStore& store, std::string_view folder);
bool is_project_hidden(const background::AppStore& store, std::string_view folder);

// From the engine's session index; reads files, so it is not for the UI thread. The store keeps a copy, which
// answers at once and stands in where there is no index.
std::vector<SidebarProject> read_projects(background::AppStore& store);
std::vector<SidebarProject> last_projects(background::AppStore& store);

// Pinned ones first, then where somebody worked last; at the end those whose folder is gone.
void sort_projects(const background::AppStore& store, std::vector<SidebarProject>& projects);

std::string relative_age(uint64_t time);  // "now", "5m", "3h", "12d", "2mo", "1y"
uint64_t time_in_ms(uint64_t time);       // whatever unit it was stored in; 0: unknown

}  // namespace zelk::app
