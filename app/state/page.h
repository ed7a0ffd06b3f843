#pragma once
#include <string>
#include <string_view>

namespace zelk::app {

struct App;

// What the main area shows. All but tasks lie over the task, which stays the one that is worked in.
struct Page {
    enum class Kind { task, settings, attention, tides, crew, glide } kind{};
    std::string part;  // a task's id, empty for a new one; or the word of a row in the page's list
    bool operator==(const Page&) const = default;
};
inline constexpr std::string_view kProvidersPage = "providers";

Page shown_page(const App& app);
void show_page(App& app, Page page);  // the one it leaves can be gone back to
void show_settings(App& app);         // the page of them that was shown last
void show_task_again(App& app);       // the one that lies under another page, to write there

// Back and forward, as in a browser.
void navigate_back(App& app);
void navigate_forward(App& app);
bool can_go_back(const App& app);

void note_page_left(App& app);  // before something else than show_page() shows another one

}  // namespace zelk::app
