/*
 * Builds the requests that ask a terminal for its clipboard and follows the answers as a state
 * machine. A read starts in ask_for_image() or fetch(), goes through read_answer() and ends in
 * end_read(); a paste that the terminal announces goes through begin_offer() and read_offer() to
 * end_offer(). The results wait in found_ and paste_ until the caller takes them. Callers pass the
 * time in, and each state but idle has a deadline that pass_time() enforces. After a failure the
 * discarding state swallows the rest of the exchange, and skipping_until_ marks a second paste
 * that arrives in the middle of something else.
 */
#include "engine/tui/input/terminal_clipboard.h"

#include <algorithm>
#include <utility>

#include "base/crypto/secret.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"

namespace zelk::tui {
namespace {

using std::string_view;

// As the protocol has them: in base64, and compared so.
using Type = TerminalClipboard::Type;
constexpr auto kTypes = enum_words<Type>({{Type::png, "aW1hZ2UvcG5n"},
                                          {Type::utf8_text, "dGV4dC9wbGFpbjtjaGFyc2V0PXV0Zi04"},
                                          {Type::text, "dGV4dC9wbGFpbg=="}});
// A single dot in base64. A packet of this type carries the names of the types on offer, not
// contents.
constexpr string_view kListOfTypes = "Lg==";

// The packet time starts again with each packet that is accepted, so it limits the silence between
// packets and not the whole transfer.
constexpr int64_t kModeMs = 2000, kAnswerMs = 60'000, kPacketMs = 5000;
constexpr size_t kLargestImage = 64 << 20, kLongestPassword = 128, kLongestList = 4096;

}  // namespace

// Leaves found_, paste_ and skipping_until_ as they are, which is why a read may only start while
// idle.
void TerminalClipboard::begin(State state, Type type, size_t most_bytes, int64_t until_ms) {
    state_ = state;
    type_ = type;
    most_bytes_ = most_bytes;
    until_ms_ = until_ms;
    data_.clear();
}

// The question for the mode and the read go out together, which saves a round trip. The mode's
// answer has two seconds; without one the read ends as unsupported.
std::string TerminalClipboard::ask_for_image(int64_t now_ms) {
    begin(State::asked_for_mode, Type::png, kLargestImage, now_ms + kModeMs);
    pasted_ = false;
    return "\x1b[?5522$p\x1b]5522;type=read;" + std::string(kTypes[Type::png]) + "\x1b\\";
}

// Needs no question for the mode, since the paste came by the same protocol. For an image
// most_bytes is ignored in favour of the fixed limit.
std::string TerminalClipboard::fetch(const Paste& paste, Type type, size_t most_bytes, int64_t now_ms) {
    begin(State::asked, type, type == Type::png ? kLargestImage : most_bytes, now_ms + kAnswerMs);
    pasted_ = true;
    std::string request = "\x1b]5522;type=read";
    if (paste.primary) request += ":loc=primary";
    // The password is whatever bytes the terminal sent. In base64 it can't hold an escape, a colon
    // or a semicolon that would break up the request.
    if (!paste.password.empty()) request += ":pw=" + base64(paste.password);
    return request + ":name=" + base64("Paste event") + ";" + std::string(kTypes[type]) + "\x1b\\";
}

void TerminalClipboard::take_mode(bool supported, int64_t now_ms) {
    // An answer may come after the time ran out, or after packets have already moved the read on;
    // then it changes nothing.
    if (state_ != State::asked_for_mode) return;
    if (!supported) return end_read(End::unsupported);
    state_ = State::asked;
    until_ms_ = now_ms + kAnswerMs;
}

void TerminalClipboard::take_packet(std::optional<string_view> body, int64_t now_ms) {
    Packet packet;
    string_view type;
    if (body) {
        // Without a semicolon the whole body is fields and the payload stays null, which differs
        // from an empty payload after a semicolon. The fields are views into the caller's bytes,
        // so nothing may keep a Packet beyond this call.
        const size_t end = std::min(body->find(';'), body->size());
        if (end < body->size()) packet.payload = body->substr(end + 1);
        for (string_view item : split(body->substr(0, end), ':')) {
            const size_t sign = item.find('=');
            if (sign == string_view::npos) {
                body.reset();
                break;
            }
            const string_view key = item.substr(0, sign), value = item.substr(sign + 1);
            if (key == "type") type = value;
            if (key == "status") packet.status = value;
            if (key == "mime") packet.mime = value;
            if (key == "loc") packet.place = value;
            if (key == "pw") packet.password = value;
        }
    }
    // A broken packet ends a read or an offer. While idle or discarding it is dropped and doesn't
    // extend the deadline.
    if (!body || type.empty()) {
        if (reading()) end_read(End::malformed, now_ms + kPacketMs);
        if (state_ == State::listing) end_offer(End::malformed, now_ms + kPacketMs);
        return;
    }
    if (type != "read") return;

    const string_view status = packet.status.value_or("");
    // While a second paste is skipped, its list and its DONE are taken here, so that its DONE
    // doesn't end our read. Other packets go on to the state below.
    if (skipping_until_) {
        if (status == "DATA" && packet.mime == kListOfTypes) {
            skipping_until_ = now_ms + kPacketMs;
            return;
        }
        if (status == "DONE") {
            skipping_until_ = 0;
            if (!paste_) paste_ = Paste{.end = End::busy};
            return;
        }
    }
    switch (state_) {
        case State::idle:
            if (status == "OK") begin_offer(packet, now_ms);
            break;
        case State::asked_for_mode:
        case State::asked:
        case State::receiving: read_answer(packet, now_ms); break;
        case State::listing: read_offer(packet, now_ms); break;
        // An OK or DATA means that more is coming and renews the wait; any other status closes the
        // exchange.
        case State::discarding:
            if (status == "OK" && (packet.place || packet.password))
                skipping_until_ = now_ms + kPacketMs;
            else if (status == "OK" || status == "DATA")
                until_ms_ = now_ms + kPacketMs;
            else
                state_ = State::idle;
    }
}

void TerminalClipboard::read_answer(const Packet& packet, int64_t now_ms) {
    const string_view status = packet.status.value_or("");
    // Must come before the plain OK: a place or a password marks the announcement of a paste, not
    // the answer to a request.
    if (status == "OK" && (packet.place || packet.password)) {
        skipping_until_ = now_ms + kPacketMs;
    } else if (status == "OK") {
        state_ = State::receiving;
        until_ms_ = now_ms + kPacketMs;
    } else if (status == "DATA" && packet.mime == kListOfTypes) {
        // That was the beginning of a paste, not of our answer.
        skipping_until_ = now_ms + kPacketMs;
        // With no data so far, the OK before it was probably the paste's as well, so the read
        // waits for its own OK again.
        if (data_.empty()) {
            state_ = State::asked;
            until_ms_ = now_ms + kAnswerMs;
        }
    } else if (status == "DATA" && state_ == State::receiving) {
        until_ms_ = now_ms + kPacketMs;
        if (packet.mime != kTypes[type_] || !packet.payload) return;
        auto bytes = from_base64(*packet.payload);
        if (!bytes) return end_read(End::malformed, now_ms + kPacketMs);
        // data_ never grows past most_bytes_, so the subtraction can't wrap. With a limit of 4 and
        // nothing stored, 5 bytes are more than 4 - 0 and end the read.
        if (bytes->size() > most_bytes_ - data_.size()) return end_read(End::too_large, now_ms + kPacketMs);
        data_ += *bytes;
    } else if (status == "DONE") {
        end_read(data_.empty() ? End::empty : End::data);
    } else if (status == "EPERM") {
        end_read(End::denied);
    } else if (status == "EBUSY") {
        end_read(End::busy);
    } else if (status == "ENOSYS") {
        end_read(End::unsupported);
    } else {
        end_read(End::malformed, now_ms + kPacketMs);
    }
}

void TerminalClipboard::end_read(End end, int64_t discard_until_ms) {
    // Only a complete read hands out its bytes; what came before a failure is wiped. A discard
    // time of 0 means that nothing more is expected.
    found_ = Found{type_, end, end == End::data ? std::move(data_) : std::string(), pasted_};
    wipe(data_);
    state_ = discard_until_ms ? State::discarding : State::idle;
    until_ms_ = discard_until_ms;
}

void TerminalClipboard::begin_offer(const Packet& packet, int64_t now_ms) {
    offer_ = {.primary = packet.place == "primary"};
    offer_listed_ = false;
    // A place other than primary is only noted here. The offer fails at its password or its list.
    offer_bad_ = packet.place && !offer_.primary;
    state_ = State::listing;
    until_ms_ = now_ms + kPacketMs;
    if (!packet.password) return;
    auto password = from_base64(*packet.password);
    if (offer_bad_ || !password || password->size() > kLongestPassword)
        return end_offer(End::malformed, now_ms + kPacketMs);
    offer_.password = std::move(*password);
}

void TerminalClipboard::read_offer(const Packet& packet, int64_t now_ms) {
    const string_view status = packet.status.value_or("");
    // Packets may leave the password out, but one that is given must decode to the same bytes as
    // the first.
    const bool same = packet.password ? from_base64(*packet.password) == offer_.password : true;
    if (status == "OK") {
        if (!same || packet.place) {
            skipping_until_ = now_ms + kPacketMs;
        } else if (offer_listed_ || !offer_.password.empty()) {
            end_offer(End::malformed, now_ms + kPacketMs);
        } else {
            begin_offer(packet, now_ms);
        }
    } else if (!same) {
        // After a DATA the rest must still be swallowed; other statuses are the last packet, so
        // the state goes straight to idle.
        end_offer(End::malformed, status == "DATA" ? now_ms + kPacketMs : 0);
    } else if (status == "DATA") {
        until_ms_ = now_ms + kPacketMs;
        if (packet.mime != kListOfTypes) return;
        auto types = from_base64(packet.payload.value_or(""));
        // The limit holds for all pieces together. They are joined without a separator, so a piece
        // may end inside a name.
        if (offer_bad_ || !types || offer_.types.size() + types->size() > kLongestList)
            return end_offer(End::malformed, now_ms + kPacketMs);
        offer_listed_ = true;
        offer_.types += *types;
    } else {
        end_offer(status == "DONE" && offer_listed_ ? End::data : End::malformed);
    }
}

void TerminalClipboard::end_offer(End end, int64_t discard_until_ms) {
    // Without a list or a password it was no paste of anybody's.
    if (end == End::data)
        paste_ = std::move(offer_);
    else if (offer_listed_ || !offer_.password.empty() || offer_bad_)
        paste_ = Paste{.end = end};
    wipe(offer_.password);
    offer_ = {};
    state_ = discard_until_ms ? State::discarding : State::idle;
    until_ms_ = discard_until_ms;
}

Deadline TerminalClipboard::due() const {
    // Zero stands for no deadline, and the earlier of the two counts. The times passed to the
    // other methods must come from the clock of monotonic_ms(), or the difference below means
    // nothing.
    int64_t next = state_ == State::idle ? 0 : until_ms_;
    if (skipping_until_ && (next == 0 || skipping_until_ < next)) next = skipping_until_;
    return next ? Deadline::in_ms(std::max<int64_t>(next - monotonic_ms(), 0)) : Deadline();
}

void TerminalClipboard::pass_time(int64_t now_ms) {
    // The skipped paste has its own deadline, checked first and apart from the state's. It is
    // reported as busy unless another paste still waits to be taken.
    if (skipping_until_ && now_ms >= skipping_until_) {
        skipping_until_ = 0;
        if (!paste_) paste_ = Paste{.end = End::busy};
    }
    if (state_ == State::idle || now_ms < until_ms_) return;
    // A transfer that had begun is discarded for a while longer, as its packets may still come;
    // where none had begun, the state is idle at once.
    switch (state_) {
        case State::asked_for_mode: return end_read(End::unsupported);
        case State::asked: return end_read(End::timed_out);
        case State::receiving: return end_read(End::timed_out, now_ms + kPacketMs);
        case State::listing: return end_offer(End::timed_out, now_ms + kPacketMs);
        default: state_ = State::idle;
    }
}

}  // namespace zelk::tui
