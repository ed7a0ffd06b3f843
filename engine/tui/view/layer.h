#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "engine/conversation/key_gate.h"
#include "engine/tui/input/key.h"
#include "engine/tui/render/line.h"
#include "engine/tui/screen/screen.h"

namespace zelk::tui {

struct Theme;
using KeyTarget = conversation::KeyGate::Target;

// Something that shows and takes keys: a menu, a card, the whole conversation, an agent's composer.
class Layer {
public:
    virtual ~Layer() = default;

    // Pastes too; clicks and the wheel while it has the screen. False: for those beneath.
    virtual bool key(const Key& key) = 0;
    virtual bool takes_text() const { return true; }  // else it gets no pastes, nor does what is beneath
    virtual KeyTarget target() { return KeyTarget::list; }  // `composer`: it leaves the next key to that

    struct Room {
        int columns{}, rows{};  // that it may fill
        Size terminal;
    };
    struct View {
        std::vector<Line> rows{};  // none: it isn't there now, and gets no keys
        std::optional<Cursor> cursor{};
        // `instead` of all beneath it; `screen`: the whole one, until something stands over it.
        enum class Place : uint8_t { instead, below, screen } place{};
        bool secret{};                          // what is typed now stands on no tape and in no trace
        std::optional<ShownRequest> request{};  // that has the screen
    };
    virtual View view(const Room& room, const Theme& theme) = 0;
    virtual void reached_terminal() {}  // all of the last view(): only now can a person have read it
    virtual void left_terminal() {}     // something else stands there, or it must be drawn anew

    bool closed{};  // set by anyone: it goes once the function that runs has returned
};

// What stands over the composer of the agent that shows.
class Layers {
public:
    enum class Over {
        menus,  // in their place
        all,
        all_but_cards  // a card: older ones come first
    };
    void open(std::unique_ptr<Layer> layer, Over over = Over::menus);
    void close_menus();
    bool menu_open() const;  // or anything else but a card

    // From the top down; one that wasn't drawn yet takes keys too. False: it is the composer's.
    bool key(const Key& key);
    KeyTarget target() const;                                                   // of the next key
    bool take_refused_paste() { return std::exchange(refused_paste_, false); }  // nothing there takes text

    // Below what the picture has there already. False: something else stands where the composer ends.
    bool draw(Picture& picture, Layer& composer, Size terminal, const Theme& theme);
    void reached_terminal();
    void left_terminal();

    bool secret() const { return secret_; }
    int64_t typed_ms() const { return typed_ms_; }  // when a key last went to something else than a card
    void typed();                                   // one did, past all of these
    void sweep();  // lets go what is closed; never while one of its functions runs

private:
    struct Entry {
        std::unique_ptr<Layer> layer;
        Over over{};
        bool there = true, drawn = false;
    };

    std::vector<Entry> entries_;  // the highest last
    bool secret_{}, refused_paste_{};
    int64_t typed_ms_{};
};

}  // namespace zelk::tui
