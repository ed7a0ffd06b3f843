#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/sync/deadline.h"

namespace zelk::tui {

// The clipboard, read through the terminal: it may be at the other end of a connection. Terminals that can do
// that (their mode 5522) also tell of a paste with what it offers, in place of typing it.
//
// The terminal answers in packets. Nothing here waits: requests are handed out to be written, packets come
// in, and what was found is taken.
class TerminalClipboard {
public:
    enum class Type { png, utf8_text, text };
    enum class End { data, empty, unsupported, denied, busy, timed_out, too_large, malformed };
    struct Found {
        Type type{};
        End end{};
        std::string data;
        bool pasted{};  // it answers a paste of the person's
    };
    // What a paste offers. Another end than `data` is all there is then.
    struct Paste {
        End end{};
        std::string types;  // with blanks between
        std::string password;
        bool primary{};  // not the clipboard, but what was selected last
    };

    bool idle() const { return state_ == State::idle && !found_ && !paste_ && skipping_until_ == 0; }

    // What to write to the terminal. Only while idle.
    std::string ask_for_image(int64_t now_ms);
    std::string fetch(const Paste& paste, Type type, size_t most_bytes, int64_t now_ms);

    void take_mode(bool supported, int64_t now_ms);  // its answer to the question for mode 5522
    // A packet without its marks; null for one that was cut off or too long.
    void take_packet(std::optional<std::string_view> body, int64_t now_ms);
    void pass_time(int64_t now_ms);
    Deadline due() const;

    std::optional<Found> take_found() { return std::exchange(found_, std::nullopt); }
    std::optional<Paste> take_paste() { return std::exchange(paste_, std::nullopt); }

private:
    struct Packet {
        std::optional<std::string_view> status, mime, place, password, payload;
    };
    enum class State { idle, asked_for_mode, asked, receiving, listing, discarding };

    void begin(State state, Type type, size_t most_bytes, int64_t until_ms);
    void read_answer(const Packet& packet, int64_t now_ms);
    void read_offer(const Packet& packet, int64_t now_ms);
    void begin_offer(const Packet& packet, int64_t now_ms);
    void end_read(End end, int64_t discard_until_ms = 0);
    void end_offer(End end, int64_t discard_until_ms = 0);
    bool reading() const { return state_ > State::idle && state_ <= State::receiving; }

    State state_{};
    int64_t until_ms_{};  // the state's end
    Type type_{};
    bool pasted_{};
    size_t most_bytes_{};
    std::string data_;
    Paste offer_;
    bool offer_listed_{}, offer_bad_{};
    int64_t skipping_until_{};  // the packets of a paste that came while another one is read
    std::optional<Found> found_;
    std::optional<Paste> paste_;
};

}  // namespace zelk::tui
