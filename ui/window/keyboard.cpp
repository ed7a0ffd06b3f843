/*
 * Leads keys through the scene and moves the focus. `key` offers a press to the open menu, then to
 * the listeners for any key, then to bound actions, then to the key listeners along the focus
 * path, and last to the built-in uses: tab, paging, typing and clicking; whoever takes it ends the
 * way. The functions rest on the order of `spots`: what lies inside a spot follows it directly, up
 * to its `end`. `focus_path` begins with the focused spot and leads outwards; without a focus it
 * is that of spot 0.
 */
#include <algorithm>

#include "base/text/letters.h"
#include "ui/window/contents.h"
#include "ui/window/keys.h"
#include "ui/window/scene_inside.h"

namespace zelk::ui {

void Scene::Inside::tell_changes() {
    const Dispatching keep(dispatching);
    auto tell = [this](std::set<uint64_t>& told, auto listener, const std::vector<int>& path) {
        std::set<uint64_t> inside;
        for (int i : path)
            if (const Extras* more = spots[i].element->more.get(); more && more->on.*listener)
                inside.insert(spots[i].id);
        if (inside == told) return;
        // The new set is stored before a listener is told; `inside` now holds the old one. Leaving
        // is told before entering.
        std::swap(inside, told);
        const std::set<uint64_t> now_inside = told;
        // A spot that was left may be gone from the tree, so its id is looked up first.
        for (uint64_t id : inside)
            if (int spot = spots.find(id); !now_inside.contains(id) && spot >= 0)
                if (const Extras* more = spots[spot].element->more.get(); more && more->on.*listener)
                    (more->on.*listener)(false);
        for (uint64_t id : now_inside)
            if (!inside.contains(id)) (spots[spots.find(id)].element->more->on.*listener)(true);
    };
    tell(hover_told, &Listeners::hover, spots.hovered());
    tell(focus_told, &Listeners::focus, focused ? focus_path() : std::vector<int>());
}

int Scene::Inside::focused_spot() const {
    for (int i = 0; focused && i < static_cast<int>(spots.size()); ++i)
        if (const Extras* more = spots[i].element->more.get(); more && more->focus == focused) return i;
    return -1;
}

std::vector<int> Scene::Inside::focus_path() const { return spots.path(std::max(0, focused_spot()), true); }

void Scene::Inside::set_focus(Focus focus) {
    if (focus == focused) return;
    focused = focus;
    focused_in = frames;
    changed();
}

bool Scene::Inside::act(std::string_view action) {
    const Dispatching keep(dispatching);
    const auto taken = [&](const auto& actions) {
        for (const auto& [name, listener] : actions) {
            if (name != action) continue;
            ActionEvent event{action};
            listener(event);
            // A listener that passes the event on lets the search continue, first among the other
            // actions here, then further out.
            if (!event.passed_on) return true;
        }
        return false;
    };
    for (int i : focus_path())
        if (const Extras* more = spots[i].element->more.get()) {
            // Per element, its own listeners come before its text field, and the scene's common
            // actions after the whole path.
            if (taken(more->on.actions)) return true;
            if (const auto client = more->text_client.lock(); client && client->act(action)) return true;
        }
    return taken(common.actions);
}

// What goes with a press outside of it.
int Scene::Inside::open_menu() const {
    // From the last layer to the first. The first match decides: if it is the menu just left, none
    // below it is given instead.
    for (size_t i = layers.size(); i-- > 0;)
        if (const Extras* more = spots[layers[i]].element->more.get();
            more && more->overlay && more->on.press_outside)
            return spots[layers[i]].id == left_menu ? -1 : layers[i];
    return -1;
}

void Scene::Inside::leave_menu(int menu) {
    // Until the tree is drawn without it the menu is still among the layers; the id keeps
    // `open_menu` from giving it again.
    left_menu = spots[menu].id;
    PointerEvent away;
    spots[menu].element->more->on.press_outside(away);
}

// The row that a key points at looks as if the pointer were on it.
bool Scene::Inside::menu_key(int menu, KeyEvent& event) {
    if (event.with.control || event.with.alt || event.with.command) return false;
    if (const int field = focused_spot(); field >= 0 && spots.inside(field, menu)) {
        // What is written in the menu itself needs all keys but these, and a list for it sees to them.
        const bool points = event.key == "up" || event.key == "down" || (event.key == "enter" && menu_row);
        const auto path = spots.path(field, true);
        if (!points || std::ranges::any_of(path, [this](int i) {
                return spots[i].element->more && spots[i].element->more->key_context == "Picker";
            }))
            return false;
    }
    std::vector<int> rows;
    // Rows are the outermost spots with a click. The jump skips what is inside: a row at 5 with
    // `end` 8 sets `i` to 7, and the loop goes on at 8.
    for (int i = menu + 1; i < spots[menu].end; ++i)
        if (const Extras* more = spots[i].element->more.get(); more && more->on.click)
            rows.push_back(i), i = spots[i].end - 1;
    if (rows.empty()) return false;
    const auto now_at = std::ranges::find_if(rows, [this](int i) { return spots[i].hovered; });
    const bool none = now_at == rows.end();
    // If the pointer has moved to another row than the keys chose, typing starts anew.
    if (none || spots[*now_at].id != menu_row) menu_typed.clear();

    auto point_at = [&](int row) {
        menu_row = spots[row].id;
        // Scrollers from the row up to the menu are told, innermost first; the menu itself isn't.
        for (int i = row; i != menu; i = spots[i].parent)
            if (const Extras* more = spots[i].element->more.get(); more && more->scroll)
                more->scroll->to_element(spots[row].element->key);
        return true;
    };
    const std::string& key = event.key;
    if (key == "down" || key == "up" || key == "home" || key == "end") {
        menu_typed.clear();
        // The ends join: down from the last row gives the first. With no row yet, down starts at
        // the first and up at the last.
        if (key == "home" || (key == "down" && (none || *now_at == rows.back()))) return point_at(rows[0]);
        if (key == "end" || none || (key == "up" && *now_at == rows[0])) return point_at(rows.back());
        return point_at(key == "down" ? now_at[1] : now_at[-1]);
    }
    if (key == "backspace" && !menu_typed.empty()) return menu_typed.clear(), true;
    // All stays as it is chosen. The field behind would send what is in it.
    if (key == "enter" && none) return leave_menu(menu), true;
    // After some letters a space belongs to them, as in "new file".
    if (key == "enter" || (key == "space" && menu_typed.empty() && !none)) return click_by_key(*now_at), true;
    if (event.text.empty()) return false;

    // Letters lead to the row that begins with them. Others are meant for what is written behind the menu.
    const std::string typed = menu_typed + event.text;
    for (int row : rows) {
        if (!lower_letters(text_in(*spots[row].element)).starts_with(lower_letters(typed))) continue;
        menu_typed = typed;
        return point_at(row);
    }
    // If "a" led to a row and "ab" leads to none, the event goes on with "ab", so the letter that
    // the menu took isn't lost. `key` carries on with it after the false.
    event.text = typed;
    leave_menu(menu);
    return false;
}

// The click lies in the middle: a box of 80 by 20 at 10, 30 gives `inside` 40, 10 and `at` 50, 40.
// The spot must have a click listener.
void Scene::Inside::click_by_key(int spot) {
    const Box& box = spots[spot].box;
    PointerEvent click;
    click.inside = {box.width / 2, box.height / 2};
    click.at = {box.x + click.inside.x, box.y + click.inside.y};
    click.button = PointerEvent::left;
    click.clicks = 1;
    spots[spot].element->more->on.click(click);
}

bool Scene::Inside::key(KeyEvent event) {
    hide_tip();
    const Dispatching keep(dispatching);
    const int menu = open_menu();
    if (menu >= 0 && menu_key(menu, event)) return true;
    for (size_t i = spots.size(); i-- > 0;)
        if (const Extras* more = spots[static_cast<int>(i)].element->more.get(); more && more->on.any_key) {
            more->on.any_key(event);
            if (event.stopped) return true;
        }
    if (menu >= 0 && event.key == "escape") return leave_menu(menu), true;
    std::vector<int> path = focus_path();
    std::vector<std::string_view> contexts;
    // Backwards, since `actions_for` wants the outermost context first.
    for (size_t i = path.size(); i-- > 0;)
        if (const Extras* more = spots[path[i]].element->more.get(); more && !more->key_context.empty())
            contexts.push_back(more->key_context);
    for (std::string_view action : actions_for(event, contexts, common.bindings))
        if (act(std::string(action))) return true;

    auto tell = [&](int i, auto listener) {
        const Extras* more = spots[i].element->more.get();
        if (more && more->on.*listener) (more->on.*listener)(event);
        return event.stopped;
    };
    // First from the outside in, then from the focus out: an outer element can stop a key before
    // the inner one hears of it.
    for (size_t i = path.size(); i-- > 0;)
        if (tell(path[i], &Listeners::key_first)) return true;
    for (int i : path)
        if (tell(i, &Listeners::key)) return true;

    const Modifiers& with = event.with;
    if (with.control || with.alt || with.command) return false;
    if (event.key == "tab") return focus_next(with.shift);
    if (event.key == "pageup" || event.key == "pagedown") return turn_page(event.key == "pageup");
    const Extras* more = spots[path[0]].element->more.get();
    const std::shared_ptr<TextClient> client = more ? more->text_client.lock() : nullptr;
    if (client) {
        if (event.text.empty()) return false;
        client->insert(event.text);
        return true;
    }
    // Without a focus `path[0]` is spot 0, which a key shouldn't click.
    if (focused && (event.key == "enter" || event.key == "space") && more && more->on.click) {
        click_by_key(path[0]);
        return true;
    }
    return false;
}

bool Scene::Inside::key_up(KeyEvent event) {
    const Dispatching keep(dispatching);
    for (int i : focus_path()) {
        if (const Extras* more = spots[i].element->more.get(); more && more->on.key_up)
            more->on.key_up(event);
        if (event.stopped) break;
    }
    return event.stopped;
}

// Where it lies outside of what scrolls around it, it comes to the middle of that.
void Scene::Inside::bring_into_view(int spot) {
    const auto way = [](float from, float size, float view_from, float view_size) {
        // Zero if it shows whole, else the way from middle to middle: 20 long at 500 in a view of
        // 200 at 0 gives 510 - 100 = 410.
        const bool shows = from >= view_from && from + size <= view_from + view_size;
        return shows ? 0 : from + size / 2 - view_from - view_size / 2;
    };
    Box box = spots[spot].box;
    for (int i = spots[spot].parent; i >= 0; i = spots[i].parent) {
        const Extras* more = spots[i].element->more.get();
        if (!more || !more->scroll) continue;
        const Box& view = spots[i].box;
        const Point by{more->scroll_x ? way(box.x, box.width, view.x, view.width) : 0,
                       more->scroll_y ? way(box.y, box.height, view.y, view.height) : 0};
        if (by.x == 0 && by.y == 0) continue;
        const Point offset = more->scroll->offset();
        more->scroll->to({offset.x + by.x, offset.y + by.y});
        // The stored boxes aren't moved here, so the shift is counted in the copy before the next
        // scroller further out is judged.
        box.x -= by.x, box.y -= by.y;
    }
}

// A dialog over the whole window keeps the keyboard in it.
int Scene::Inside::first_spot() const {
    int from = 0;
    for (int layer : layers)
        if (const Extras* more = spots[layer].element->more.get();
            more && more->overlay && more->overlay->over_window && more->overlay->blocks == Overlay::all)
            from = layer;
    return from;
}

// Of what scrolls nearest around the focus: mostly one writes below what one reads.
bool Scene::Inside::turn_page(bool back) {
    constexpr float kStays = 40;  // to go on reading
    const auto room = [this](int i) {
        const Extras* more = spots[i].element->more.get();
        const bool scrolls = more && more->scroll && more->scroll_y && more->scroll->largest().y > 0;
        return scrolls && spots[i].unseen < 0 ? spots[i].box.width * spots[i].box.height : 0;
    };
    const int from = std::max(first_spot(), open_menu());
    int page = -1;
    const auto look_in = [&](int spot) {
        // The largest scroller inside wins, and the first of equals.
        for (int i = spot; i < spots[spot].end; ++i)
            if (room(i) > (page < 0 ? 0 : room(page))) page = i;
    };
    // Outwards from the focus until some scroller is found, but not beyond the dialog or menu at
    // `from`.
    for (int around : focus_path())
        if (page < 0 && around >= from) look_in(around);
    if (page < 0) look_in(from);
    if (page < 0) return false;
    // A box 600 high turns by 560. The lower bound keeps one of 60 moving by 40, not 20.
    const float way = std::max(spots[page].box.height - kStays, kStays);
    return scroll(spots[page], {0, back ? way : -way}, true);
}

bool Scene::Inside::focus_next(bool backwards) {
    std::vector<int> stops;
    for (int i = first_spot(); i < static_cast<int>(spots.size()); ++i)
        if (const Extras* more = spots[i].element->more.get();
            more && more->focus && more->tab >= 0 && spots[i].unseen < 0)
            stops.push_back(i);
    if (stops.empty()) return false;
    // Equal `tab` values stay in tree order.
    std::ranges::stable_sort(stops, {}, [this](int i) { return spots[i].element->more->tab; });
    if (backwards) std::ranges::reverse(stops);
    auto at = std::ranges::find(stops, focused, [this](int i) { return spots[i].element->more->focus; });
    // Wraps round, and also starts there if the focus is none of the stops.
    if (at == stops.end() || ++at == stops.end()) at = stops.begin();
    bring_into_view(*at);
    set_focus(spots[*at].element->more->focus);
    return true;
}

}  // namespace zelk::ui
