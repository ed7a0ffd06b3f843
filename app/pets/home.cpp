/*
 * Runs the desktop pets of one main window: their small windows, their bubbles, and the replies
 * typed into them. A changed config is stored, then bring_to_desktop gets the file lock if needed
 * and place_windows makes the windows match. look_at_threads keeps it all going: it retries
 * waiting messages, lets tick_pets set each slot's move and bubble from a snapshot of the threads,
 * and sets the timer for its next run. Windows are in home.windows and what the pets have to say
 * in home.memory.slots, paired by pet id.
 */
#include "app/pets/home.h"

#include <algorithm>

#include "app/pets/deliver.h"
#include "app/pets/place.h"
#include "app/pets/speech.h"
#include "app/state/backstage.h"
#include "app/state/page.h"
#include "app/state/project_list.h"
#include "app/state/threads.h"
#include "app/state/transcript.h"
#include "app/state/turn.h"
#include "base/contains.h"
#include "base/files/home.h"
#include "base/process/environment.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/trace/trace.h"
#include "ui/desktop/display.h"

namespace zelk::app {
namespace {

using std::chrono::milliseconds;
using Kind = BubbleContent::Kind;

// look_soon keeps 250 ms between looks; a message waits up to 45 s for an engine before it is
// refused.
constexpr int64_t kBetweenLooksMs = 250, kPatienceMs = 45'000;

// Kept in the main window's memory. Until pet_home has set `made`, `home` holds nothing to use.
struct PetsPlace {
    ui::Entity<PetHome> home;
    bool made = false;
};

std::vector<ui::Box> displays() { return ui::Application::current().displays(); }

// Runs with the main window's state; nothing happens once that is gone.
template <typename Act>
void in_main(const PetHome& home, Act act) {
    // The lock keeps the main state alive during the call. As `act` may not run at all, callers
    // give a default to whatever they read through it.
    if (const auto main = home.main.lock()) main.update([&](MainWindow& window, Cx& cx) { act(window, cx); });
}

// Holds the pets' state weakly, so a window that outlives it draws an empty row. The pet goes in
// by id, because its record can be replaced while the window stands.
ui::View view_of_pet(const PetCx& cx, const std::string& pet,
                     ui::Element (*view)(PetHome&, PetCx&, const std::string&)) {
    return [weak = cx.weak(), pet, view](const ui::Context& context) {
        const auto home = weak.lock();
        if (!home) return ui::row();
        PetCx own(home, context);
        return view(home.cell().value, own, pet);
    };
}

ui::WindowOptions small_window(const PetHome& home, float width, float height, ui::Point at) {
    return {.title = "Zelk",
            .width = width,
            .height = height,
            .own_frame = true,
            .transparent = true,
            .on_top = home.config.top,
            .takes_focus = false,
            .resizable = false,
            .place = at,
            .companion = true};
}

void close_bubble(PetWindow& window) {
    if (window.bubble) window.bubble->window->close();
    window.bubble.reset();
}

// Adds one entry to home.windows and one to memory.slots; place_windows removes the two together.
// `number` counts the pets that are out, from one.
void open_pet_window(PetHome& home, PetCx& cx, const PetRecord& pet, size_t number) {
    auto own = std::make_unique<PetWindow>();
    // Noted as opened, so that place_windows can tell when a changed look, size or top calls for a
    // new window.
    own->pet = pet.id, own->look = pet.look, own->size = pet.size, own->top = home.config.top;
    ui::WindowOptions options =
        small_window(home, pet_width(pet.size), pet_height(pet.size), pet_place(pet, number, displays()));
    // There its bubble can have no keys of its own, and gets them from here.
    options.takes_focus = !environment_variable("WAYLAND_DISPLAY").empty();
    own->window = ui::Application::current().open(std::move(options), view_of_pet(cx, pet.id, pet_view));
    own->window->on_moved(cx.listen([id = pet.id](PetHome& in, PetCx& now) {
        if (PetWindow* moved = in.find(id); moved && moved->dragged) follow_drag(now, *moved);
    }));
    // Closed by the desktop's own means, it is put away; what we close is no longer in the list.
    own->window->on_close([weak = cx.weak(), id = pet.id, closes = std::weak_ptr(own->window)] {
        if (const auto all = weak.lock())
            all.update([&](PetHome& in, PetCx& now) {
                // The id alone isn't enough: a pet with a changed look gets a new window under the
                // same id, and the closing of the old one must not put it away.
                if (const PetWindow* its = in.find(id); !its || its->window != closes.lock()) return;
                show_pet(in.config, id, false);
                apply_pets(in, now);
            });
        return true;
    });
    home.windows.push_back(std::move(own));
    home.memory.slots.push_back({.pet = pet.id, .touched_ms = monotonic_ms()});
}

// Closes what no longer fits, and opens what is missing.
void place_windows(PetHome& home, PetCx& cx) {
    // Stays empty while the pets are off or the lock isn't held, and then all windows close below.
    std::vector<const PetRecord*> out;
    if (home.config.on && home.place)
        for (const PetRecord& pet : home.config.pets)
            if (pet.out) out.push_back(&pet);
    // Look, size and top are fixed when a window opens, so a change in one of them replaces it.
    // The slot goes too, and the new window starts with an empty one.
    std::erase_if(home.windows, [&](const std::unique_ptr<PetWindow>& window) {
        const auto pet = std::ranges::find(out, window->pet, &PetRecord::id);
        if (pet != out.end() && (*pet)->look == window->look && (*pet)->size == window->size &&
            window->top == home.config.top)
            return false;
        close_bubble(*window);
        window->window->close();
        std::erase_if(home.memory.slots, [&](const PetSlot& slot) { return slot.pet == window->pet; });
        return true;
    });
    // Pets that have a window are skipped but still counted: if the second of three is missing, it
    // opens as number 2.
    for (size_t i = 0; i < out.size(); ++i)
        if (!home.find(out[i]->id)) open_pet_window(home, cx, *out[i], i + 1);
    // With the last window the timer and the lock go as well, so that another window of ours can
    // have the desktop.
    if (!home.windows.empty()) return;
    home.timer = {};
    home.memory.busy.clear();
    home.place.reset();
}

// What the waiting task hands over: the lock, and the stored pets read while it was held.
struct Place {
    FileLock lock;
    std::string pets;  // as who had it before has left them
};

// One set of pets stands on the desktop, whatever windows of ours there are: the next one waits its turn.
void take_place(PetHome& home, PetCx& cx) {
    // A held lock or a running attempt is enough; calling again starts no second one.
    if (home.place || home.taking_place) return;
    background::AppStore* store = nullptr;
    in_main(home, [&](MainWindow& in, Cx&) { store = in.store; });
    if (!store) return;
    // The first function works without the pets' state, as it may wait long for the lock. The
    // second gets that state back together with the result.
    home.taking_place = cx.run(
        [store](const Cancel& stop) -> Result<Place> {
            const Folder state = TRY(open_state_folder(StateUse::write));
            Place place{TRY(FileLock::take(state, "pets.lock", {}, stop)), {}};
            // Read only under the lock, as the one who had it before could store a new spot until
            // then. If the store can't be opened for this, the text stays empty and the config in
            // memory is kept.
            if (const auto edit = store->edit()) place.pets = edit->pref("pets");
            return place;
        },
        [](PetHome& in, PetCx& now, Result<Place> place) {
            // Cleared on failure, too, or take_place would take the attempt for a running one and
            // never try again.
            in.taking_place = {};
            if (!place) return trace("pets", "no place on the desktop: {}", place.error().name);
            in.place = std::move(place->lock);
            if (!place->pets.empty()) in.config = read_pets(place->pets);
            place_windows(in, now);
            look_at_threads(in, now);
        });
}

// Without the lock this only starts the wait, and take_place places the windows once it has it.
// When the pets are turned off, a waiting attempt is dropped and place_windows closes what stands.
void bring_to_desktop(PetHome& home, PetCx& cx) {
    if (home.config.on && !home.place) return take_place(home, cx);
    if (!home.config.on) home.taking_place = {};
    place_windows(home, cx);
    look_at_threads(home, cx);
}

// Runs whenever the main window tells of a change. The stored pets are read only if the settings
// counter has moved: with 4 heard and 4 now it is just a look at the threads, with 5 the config is
// compared.
void hear_main(PetHome& home, PetCx& cx) {
    uint64_t changes = 0;
    std::string stored;
    in_main(home, [&](MainWindow& in, Cx&) {
        changes = in.app.settings_changes;
        if (changes != home.heard_changes) stored = in.store->pref("pets");
    });
    if (std::exchange(home.heard_changes, changes) == changes) return look_soon(home, cx);
    // Also empty when the main window is gone; the config in memory then stays.
    if (stored.empty()) return;
    const PetsConfig before = std::exchange(home.config, read_pets(stored));
    if (home.config != before) bring_to_desktop(home, cx);
}

// Who stood on a display that is gone comes to one that is there, and goes back with it.
void place_again(PetHome& home, PetCx& cx) {
    // Counts as place_windows does, so a pet keeps the number it was opened with. One that is out
    // but has no window uses up a number all the same.
    size_t number = 0;
    for (const PetRecord& pet : home.config.pets) {
        if (!pet.out) continue;
        ++number;
        PetWindow* window = home.find(pet.id);
        if (!window) continue;
        window->dragged = false;  // the desktop moves it, too, and that isn't where the person wants it
        // A rest still pending would store the desktop's spot through pet_was_held.
        window->resting = {};
        close_bubble(*window);
        window->window->set_place(pet_place(pet, number, displays()));
    }
    look_at_threads(home, cx);
}

// Brings the bubble in line with the slot: closes it, leaves it, changes its content or opens a
// new one. Equal content returns early, so the looks that come while someone types don't disturb
// the input.
void show_bubble(PetHome& home, PetCx& cx, PetWindow& pet, const std::optional<BubbleContent>& content) {
    if (!content || pet.held) return close_bubble(pet);
    if (pet.bubble) {
        BubbleContent& now = pet.bubble->content;
        if (now == *content) return;
        // The window is reused only if neither content takes keys, because takes_focus is settled
        // when it opens.
        if (!now.takes_keys() && !content->takes_keys()) {
            // answer_for_pet measures the time to read from here, so a question that follows
            // another starts anew. A caption after a caption keeps its time.
            if (content->kind == Kind::ask || content->kind != now.kind)
                pet.bubble->shown_ms = monotonic_ms();
            now = *content;
            return;
        }
        close_bubble(pet);
    }
    const PetRecord* record = home.config.find(pet.pet);
    const PetSlot* slot = home.memory.find(pet.pet);
    if (!record || !slot) return;
    // Where places are nobody's business they count from the pet, and there is room all around.
    const auto known = pet.window->place();
    // An unknown place becomes 0, 0, and the box from -2000 to 2000 leaves the same room on each
    // side.
    const ui::Point at = known.value_or(ui::Point{});
    const BubblePlace place =
        bubble_place({at.x, at.y, pet.window->width(), pet.window->height()},
                     known ? displays() : std::vector<ui::Box>{{-2000, -2000, 4000, 4000}});
    std::string title;
    if (!slot->reply_to.empty())
        in_main(home, [&](MainWindow& in, Cx&) {
            if (const SidebarThread* thread = find_sidebar_thread(in.app, slot->reply_to))
                title = thread->title;
        });
    constexpr size_t kLongestTitle = 200, kShownTitle = 32;
    // There is no title for a new task, nor for a thread that the sidebar doesn't list; both get
    // the pet's name.
    std::string hint =
        title.empty() ? translate("Ask {name} anything", {{"name", record->name}})
                      : translate("Reply to {title}",
                                  {{"title", shortened(one_line_text(title, kLongestTitle), kShownTitle)}});
    // Filled before its window opens, since bubble_view is given only the home and the pet's id to
    // draw from.
    PetBubble& bubble = pet.bubble.emplace();
    bubble.content = *content;
    bubble.shown_ms = monotonic_ms();
    bubble.above = place.above;
    bubble.has_shadow = ui::windows_blend();
    bubble.tail = place.tail;
    bubble.reply = ui::make_text_input({.translated_placeholder = hint, .many_lines = true});
    bubble.hint = std::move(hint);
    // Text and files move out of the draft into the bubble; close_pet_panel puts them back.
    if (content->kind == Kind::compose) {
        bubble.reply.cell().value.set_text(std::exchange(pet.draft.text, {}));
        bubble.attachments = std::exchange(pet.draft.attached_paths, {});
    }
    bubble.submitted = cx.subscribe<ui::Submitted>(
        bubble.reply,
        [id = pet.pet](PetHome& in, PetCx& now, const ui::Submitted&) { send_pet_reply(in, now, id); });
    bubble.pasted = cx.subscribe<ui::ImagePasted>(
        bubble.reply, [id = pet.pet](PetHome& in, PetCx& now, const ui::ImagePasted& image) {
            attach_files(in, now, id, {image.path});
        });
    ui::WindowOptions options = small_window(home, kBubbleWidth, kBubbleHeight, place.at);
    options.takes_focus = content->takes_keys();
    options.beside = pet.window;
    bubble.window =
        ui::Application::current().open(std::move(options), view_of_pet(cx, pet.pet, bubble_view));
    // A bubble without keys stops here: activating it would take them from whatever the person is
    // typing in.
    if (!content->takes_keys()) return;
    bubble.window->activate();
    if (content->kind == Kind::compose) bubble.window->focus(bubble.reply->focus);
}

// A snapshot for tick_pets, without the threads that haven't begun. A thread counts as watched
// only if the main window is active and shows it on the task page.
PetsNews news_of(MainWindow& window, const std::shared_ptr<ui::Window>& screen) {
    const App& app = window.app;
    PetsNews news{.now_ms = monotonic_ms()};
    for (const auto& [id, thread] : app.threads)
        if (has_begun(thread)) news.threads.push_back(activity_of(thread, news.now_ms));
    const ThreadState* shown = current_thread(app);
    if (screen && screen->active() && app.page_over.kind == Page::Kind::task && shown && has_begun(*shown))
        news.watched = shown->id;
    // Both functions refer to `app` and look up with `at`, which throws for an unknown id. So the
    // news must be used up inside the same in_main call, with ids that are in app.threads.
    news.title = [&app](const std::string& thread) { return app.threads.at(thread).title; };
    news.summary = [&app](const std::string& thread) { return reply_summary(app.threads.at(thread).items); };
    return news;
}

// A message that waits for an engine is tried again whenever something has changed.
void go_on_sending(PetHome& home, PetWindow& pet) {
    PetSlot* slot = home.memory.find(pet.pet);
    if (!pet.sending || !slot) return;
    // Starts as `not_ready`, so with the main window gone the message just waits for its deadline.
    Delivery done;
    in_main(home, [&](MainWindow& in, Cx& cx) {
        // `first` turns false with this try, however it ends. A thread without an engine is thus
        // selected once, not at each look.
        done = deliver_to_agent(in.app, slot->reply_to, pet.sending->message,
                                std::exchange(pet.sending->first, false));
        if (done.kind != Delivery::Kind::not_ready) cx.notify();
    });
    const int64_t now = monotonic_ms();
    if (done.kind == Delivery::Kind::not_ready) {
        // Tested after the try, so a message that goes through at the last moment still counts.
        // Typed at 10'000, it is given up from 55'000 on.
        if (now < pet.sending->until_ms) return;
        done = {.kind = Delivery::Kind::refused,
                .words = translate("Zelk took too long to get ready. Try again.")};
    }
    slot->getting_ready = false;
    if (done.kind == Delivery::Kind::refused) {
        pet.draft = std::move(pet.sending->message);  // what was typed isn't lost
        say_briefly(*slot, {.kind = Kind::notice, .text = std::move(done.words)}, now);
    } else {
        // For a new task reply_to was empty; now it names the thread, and a reply goes on there.
        slot->attention = slot->reply_to = done.thread;
        home.memory.begun_here.insert(done.thread);
        if (done.queued)
            say_briefly(*slot, {.kind = Kind::caption, .text = translate("Got it. I will do that next.")},
                        now);
    }
    // Until this is cleared, send_pet_reply takes no other message for the pet.
    pet.sending.reset();
}

}  // namespace

// Null if the pet has no window. The pointer survives a growing list, as each window is allocated
// on its own, but not place_windows closing that pet.
PetWindow* PetHome::find(std::string_view pet) {
    const auto window = std::ranges::find(windows, pet, &PetWindow::pet);
    return window == windows.end() ? nullptr : window->get();
}

// Builds the home once and starts listening to the main window and to display changes. It opens no
// pet windows: that needs the lock.
const ui::Entity<PetHome>& pet_home(MainWindow& window, Cx& cx) {
    auto& place = window.memory.of<PetsPlace>();
    if (place.made) return place.home;
    place.made = true;
    place.home = ui::Entity<PetHome>::make();
    PetHome& home = place.home.cell().value;
    home.main = cx.weak();
    home.main_window = cx.window();
    home.config = read_pets(window.store->pref("pets"));
    home.name = ui::make_text_input({.placeholder = "Name"_t});
    home.line = ui::make_text_input({.placeholder = "Something it likes to say"_t});
    // Starts level with the counter, or the first notice would read the same config again.
    home.heard_changes = window.app.settings_changes;
    place.home.update([](PetHome& in, PetCx& now) {
        if (const auto main = in.main.lock()) in.listening = now.observe(main, hear_main);
        ui::Application::current().on_displays_changed(now.listen(place_again));
    });
    return place.home;
}

void wake_pets(MainWindow& window, Cx& cx, const std::shared_ptr<ui::Window>& screen) {
    // Mostly there are none, and nothing of theirs is made.
    if (!read_pets(window.store->pref("pets")).on) return;
    pet_home(window, cx).update([&](PetHome& home, PetCx& now) {
        // Replaces the window noted by pet_home; news_of asks this one whether it is active.
        home.main_window = screen;
        take_place(home, now);
    });
}

void apply_pets(PetHome& home, PetCx& cx) {
    // Stored before anything is placed: take_place reads the stored pets once it has the lock, and
    // would otherwise bring back the old ones. If storing fails, the notice says so and the change
    // still shows on the desktop.
    in_main(home, [&](MainWindow& window, Cx& main) {
        if (const auto saved = window.store->set_pref("pets", write_pets(home.config)); !saved)
            window.app.notice =
                translate("Settings and drafts can't be kept: {reason}", {{"reason", saved.error().text}});
        main.notify();
    });
    bring_to_desktop(home, cx);
}

// The order matters: messages go first, so that tick_pets sees the threads and slots as the
// delivery left them, and the bubbles follow from what it decides.
void look_at_threads(PetHome& home, PetCx& cx) {
    home.looks_soon = false;
    home.looked_ms = monotonic_ms();
    // No timer is set without windows, so the looks end here until some are opened and a new look
    // is asked for.
    if (home.windows.empty()) return;
    for (const auto& window : home.windows) go_on_sending(home, *window);
    int64_t next = 0;
    in_main(home, [&](MainWindow& window, Cx&) {
        next = tick_pets(home.memory, home.config, news_of(window, home.main_window.lock()));
    });
    for (const auto& window : home.windows) {
        PetSlot* slot = home.memory.find(window->pet);
        if (!slot) continue;
        // Taken out of the slot, so that a move begins once and isn't restarted by the next look.
        if (const PetMove move = std::exchange(slot->move, PetMove::none); move != PetMove::none) {
            window->move = move;
            window->moving_since = std::chrono::steady_clock::now();
        }
        show_bubble(home, cx, *window, slot->bubble);
        // Brings the next look forward to the deadline, so that the refusal comes even if nothing
        // else changes.
        if (window->sending) next = std::min(next, window->sending->until_ms);
    }
    // `next` is a moment, not a span: 10'400 after a look at 10'000 waits 400 ms. One that has
    // passed already gives 1 ms.
    home.timer = cx.after(milliseconds(std::max<int64_t>(next - home.looked_ms, 1)), look_at_threads);
    ui::redraw();
}

void look_soon(PetHome& home, PetCx& cx) {
    // Many changes share one look: the first sets looks_soon, and the others return until
    // look_at_threads clears it.
    if (home.windows.empty() || std::exchange(home.looks_soon, true)) return;
    // After a look at 1'000, a call at 1'100 waits 150 ms and one at 1'400 doesn't wait. The timer
    // set for the regular look is replaced.
    const int64_t wait = std::max<int64_t>(home.looked_ms + kBetweenLooksMs - monotonic_ms(), 0);
    home.timer = cx.after(milliseconds(wait), look_at_threads);
}

// Only changes the slot, with nullopt for no panel; the look that follows turns this into a window
// opened or closed.
void open_pet_panel(PetHome& home, PetCx& cx, const std::string& pet, std::optional<BubbleContent> panel) {
    if (PetSlot* slot = home.memory.find(pet)) {
        slot->panel = std::move(panel);
        slot->touched_ms = monotonic_ms();
    }
    look_at_threads(home, cx);
}

void close_pet_panel(PetHome& home, PetCx& cx, const std::string& pet, bool focus_went) {
    PetWindow* window = home.find(pet);
    PetSlot* slot = home.memory.find(pet);
    if (!window || !slot) return;
    slot->said.reset();
    slot->finished.reset();
    // Noted for touch_pet, as the click that took the keys may have been on the pet itself.
    window->left_panel_ms = focus_went ? monotonic_ms() : 0;
    // Must come before open_pet_panel, whose look can close the bubble and its input with it.
    if (window->bubble && window->bubble->content.kind == Kind::compose) {
        window->draft.text = window->bubble->reply->text();
        window->draft.attached_paths = window->bubble->attachments;
    }
    open_pet_panel(home, cx, pet, std::nullopt);
}

void touch_pet(PetHome& home, PetCx& cx, const std::string& pet) {
    constexpr int64_t kSameClickMs = 300;
    PetWindow* window = home.find(pet);
    PetSlot* slot = home.memory.find(pet);
    if (!window || !slot) return;
    // The click that took the focus from the panel has closed it already.
    if (monotonic_ms() - std::exchange(window->left_panel_ms, 0) < kSameClickMs) return;
    if (slot->panel) return close_pet_panel(home, cx, pet, false);
    slot->finished.reset();
    slot->said.reset();
    open_pet_panel(home, cx, pet, BubbleContent{.kind = Kind::compose});
}

// An empty `thread` selects nothing, so the main window comes to the front with the page it has;
// open_pet_settings relies on that after setting its own.
void open_chat_for_pet(PetHome& home, PetCx& cx, const std::string& pet, const std::string& thread) {
    if (PetSlot* slot = home.memory.find(pet)) {
        slot->panel.reset();
        slot->said.reset();
        slot->finished.reset();
    }
    in_main(home, [&](MainWindow& window, Cx& main) {
        if (!thread.empty()) select_thread(window.app, thread);
        main.notify();
    });
    if (const auto screen = home.main_window.lock()) screen->activate();
    look_at_threads(home, cx);
}

void open_pet_settings(PetHome& home, PetCx& cx, const std::string& pet) {
    in_main(home, [](MainWindow& window, Cx&) { show_page(window.app, {Page::Kind::settings, "pets"}); });
    open_chat_for_pet(home, cx, pet, "");
}

void begin_pet_edit(PetHome& home, PetRecord pet, bool is_new) {
    // The inputs are filled first, because `pet` is moved away below.
    home.name.cell().value.set_text(pet.name);
    home.line.cell().value.set_text(pet.line);
    home.edited = std::move(pet);
    home.edits_new = is_new;
}

void send_pet_reply(PetHome& home, PetCx& cx, const std::string& pet) {
    PetWindow* window = home.find(pet);
    PetSlot* slot = home.memory.find(pet);
    // One message at a time for each pet: while one waits, submitting another does nothing.
    if (!window || !slot || !window->bubble || window->sending) return;
    Message message{.text = std::string(window->bubble->reply->text()),
                    .attached_paths = window->bubble->attachments};
    // Blank text counts as nothing, but files alone are enough. The text itself is sent untrimmed.
    if (trim(message.text).empty() && message.attached_paths.empty()) return;
    const int64_t now = monotonic_ms();
    // The look at the end makes the first try at once. The message stays here until go_on_sending
    // has delivered it or put it back into the draft.
    window->sending = {std::move(message), now + kPatienceMs};
    slot->panel.reset();
    slot->said.reset();
    slot->finished.reset();
    slot->getting_ready = true;
    slot->touched_ms = now;
    look_at_threads(home, cx);
}

void attach_files(PetHome& home, PetCx& cx, const std::string& pet, std::vector<std::string> files) {
    constexpr size_t kMost = 10;
    PetWindow* window = home.find(pet);
    if (!window) return;
    const bool writes = window->bubble && window->bubble->content.kind == Kind::compose;
    // With no compose bubble open the files go to the draft, which show_bubble empties into the
    // bubble opened below.
    auto& list = writes ? window->bubble->attachments : window->draft.attached_paths;
    // Folders, files listed already and those beyond ten are left out silently: with nine in the
    // list and three new ones, one is added.
    for (std::string& file : files)
        if (list.size() < kMost && !is_folder(file) && !contains(list, file)) list.push_back(std::move(file));
    if (!writes) return open_pet_panel(home, cx, pet, BubbleContent{.kind = Kind::compose});
    ui::redraw();
}

void answer_for_pet(PetHome& home, PetCx& cx, const std::string& pet, const std::string& option) {
    constexpr int64_t kToReadMs = 500;
    const PetWindow* window = home.find(pet);
    // A click that comes too soon was hardly meant for this question. Shown at 2'000, it ignores
    // one at 2'300 and takes one at 2'500.
    if (!window || !window->bubble || monotonic_ms() - window->bubble->shown_ms < kToReadMs) return;
    in_main(home, [&](MainWindow& in, Cx& main) {
        // Thread and request come from the bubble, so the answer goes to the question that was on
        // the screen.
        answer_request(in.app, window->bubble->content.thread, window->bubble->content.request.request_id,
                       option);
        main.notify();
    });
    if (PetSlot* slot = home.memory.find(pet)) slot->touched_ms = monotonic_ms();
    look_at_threads(home, cx);
}

void follow_drag(PetCx& cx, PetWindow& window) {
    constexpr milliseconds kRests{400};
    // Each further move replaces the task and begins the 400 ms anew, so a drag is stored once it
    // pauses. The id is looked up again, as the window may be gone by then.
    window.resting = cx.after(kRests, [id = window.pet](PetHome& home, PetCx& now) {
        if (PetWindow* rests = home.find(id)) pet_was_held(home, now, *rests);
    });
}

void pet_was_held(PetHome& home, PetCx& cx, PetWindow& window) {
    // The squash comes once for each hold; a call that finds `held` false only stores the spot.
    if (std::exchange(window.held, false)) {
        window.move = PetMove::squash;
        window.moving_since = std::chrono::steady_clock::now();
    }
    PetRecord* pet = home.config.find(window.pet);
    if (const auto at = window.window->place(); at && pet) {
        // The spot is the middle of the lower edge: a window of 80 by 90 at 100, 200 gives 140,
        // 290. If the desktop doesn't tell the place, the old spot stays.
        pet->spot = PetSpot{at->x + window.window->width() / 2, at->y + window.window->height()};
        // Stored without apply_pets, since the window stands there already and none has to open or
        // close.
        in_main(home,
                [&](MainWindow& in, Cx&) { (void)in.store->set_pref("pets", write_pets(home.config)); });
    }
    look_at_threads(home, cx);
}

// `change` is a plain function pointer, so a lambda passed here can't capture anything.
void change_pets(PetHome& home, PetCx& cx, void (*change)(PetsConfig&)) {
    change(home.config);
    apply_pets(home, cx);
}

}  // namespace zelk::app
