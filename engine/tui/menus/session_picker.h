#pragma once
#include <functional>
#include <memory>
#include <string>

#include "engine/tui/app/jobs.h"
#include "engine/tui/menus/session_menu.h"
#include "engine/tui/view/layer.h"

namespace zelk::tui {

// The menu of the saved sessions in the composer's place: it reads them beside the loop. Once one is chosen,
// what is typed is for that one.
class SessionPicker : public Layer {
public:
    // Whoever opens the chosen one closes the menus, or says here why that failed. It may be called when the
    // picker is gone.
    using Failed = std::function<void(const Error&)>;
    using Choose = std::function<void(const SessionMenu::Choice&, Failed)>;
    // `wanted`: the session that was asked for by its id; it works in another folder, and the person decides.
    SessionPicker(Loop& loop, std::string workspace, std::string current, Choose choose,
                  std::string wanted = {});

    void look_everywhere() { menu_.look_everywhere(); }  // not only in this workspace

    bool key(const Key& key) override;
    View view(const Room& room, const Theme& theme) override;

private:
    void read();

    const std::string workspace_;
    SessionMenu menu_;
    const std::string current_;  // the session that shows
    std::string wanted_;
    const Choose choose_;
    std::shared_ptr<SessionPicker*> self_ = std::make_shared<SessionPicker*>(this);
    Jobs jobs_;
};

}  // namespace zelk::tui
