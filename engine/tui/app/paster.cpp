/*
 * Brings clipboard content in and lines up the results in came_, from which take() hands them out
 * in order of arrival. A request from paste() goes to a job that reads the desktop clipboard, or
 * to the terminal when an image may be wanted and there is no desktop clipboard. read_terminal()
 * feeds the terminal's replies to terminal_ and then collects a finished fetch or an offered
 * paste, which may start a fetch of its own. Requests to the terminal start only while terminal_
 * is idle, so the single asked_by_ is enough to tell whose image is coming.
 */
#include "engine/tui/app/paster.h"

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <utility>

#include "base/contains.h"
#include "base/text/cut.h"
#include "engine/tui/app/clipboard.h"
#include "engine/tui/app/jobs.h"
#include "engine/tui/composer/text_buffer.h"
#include "engine/tui/screen/screen.h"

namespace zelk::tui {

using End = TerminalClipboard::End;

// Notices share the queue with content, so both reach the person in the order they arose. about is
// kept as a view and must outlive the entry, as the literals passed here do.
void Paster::say(std::string_view about, std::string text, bool failed) {
    came_.push_back({.notice = std::move(text), .about = about, .failed = failed});
}

std::optional<Paster::Came> Paster::take() {
    if (came_.empty()) return std::nullopt;
    Came came = std::move(came_.front());
    came_.pop_front();
    return came;
}

void Paster::paste(Wanted wanted) {
    // A request for text alone goes to the job below even without a desktop clipboard.
    if (wanted != Wanted::text && !has_desktop_clipboard()) {
        if (!terminal_.idle()) return say("images", "terminal clipboard is busy; paste again");
        // The answer comes in a later call, when another agent may show, so the agent is noted
        // now. Doing it after the idle check leaves the agent of a request under way untouched.
        asked_by_ = agents_.shown_id();
        screen_.ask(terminal_.ask_for_image(monotonic_ms()));
        return wake_.at(terminal_.due());
    }
    struct Found {
        Result<std::string> image, text;
    };
    // The outer function only reads the clipboard; came_, which has no lock, is touched only in
    // the function it returns. The agent is captured at the start, as another may show by the end.
    auto started = jobs_.start(
        "clipboard", [this, wanted, agent = agents_.shown_id()](const Cancel& cancel) -> Jobs::Done {
            // Shared, so that the returned function reaches the same strings and can move them
            // out.
            auto found = std::make_shared<Found>();
            if (wanted != Wanted::text) found->image = read_desktop_clipboard(ClipboardKind::image, cancel);
            const bool image = found->image && !found->image->empty();
            // An image that failed or is empty gives way to text, unless only an image was wanted.
            // Here an image wins over text, the reverse of take_offer().
            if (!image && wanted != Wanted::image)
                found->text = read_desktop_clipboard(ClipboardKind::text, cancel);
            // The order of the branches matters: text that was never read, because an image was
            // found or nothing else was wanted, is ruled out before found->text is looked at.
            return [this, wanted, agent, image, found] {
                if (image)
                    came_.push_back({.image = std::move(*found->image), .agent = agent});
                else if (wanted == Wanted::image)
                    say("images", "no image found on clipboard", false);
                else if (!found->text)
                    say("images", found->text.error() == "ReadTimedOut"
                                      ? "couldn't read the clipboard: it took too long"
                                  : found->text.error() == "ReadTooLarge"
                                      ? "clipboard text is larger than zelk can paste"
                                      : "couldn't read the clipboard text");
                else if (found->text->empty() && wanted == Wanted::text)
                    say("input", "the search takes only text, and the clipboard holds no text", false);
                else if (found->text->empty())
                    say("images", "no image or text found on clipboard", false);
                else
                    came_.push_back({.text = std::move(*found->text)});
            };
        });
    if (!started) say("images", "couldn't read the clipboard text");
}

void Paster::read_terminal() {
    const int64_t now = monotonic_ms();
    ClipboardReplies replies = screen_.take_clipboard_replies();
    if (replies.mode) terminal_.take_mode(*replies.mode, now);
    for (const auto& packet : replies.packets) terminal_.take_packet(packet, now);
    // Time passes only after the packets are in, so an answer that has just arrived counts before
    // the deadline is applied.
    terminal_.pass_time(now);
    if (auto found = terminal_.take_found()) take_found(std::move(*found));
    if (auto paste = terminal_.take_paste()) take_offer(*paste);
    // Asked last, since take_offer() may have begun a fetch with a new deadline.
    wake_.at(terminal_.due());
}

// Text is better than a picture of it.
void Paster::take_offer(const TerminalClipboard::Paste& paste) {
    using Type = TerminalClipboard::Type;
    switch (paste.end) {
        case End::data: break;
        case End::busy: return say("input", "terminal clipboard is busy; paste again");
        case End::timed_out: return say("input", "terminal didn't send the clipboard paste; paste again");
        default: return say("input", "terminal sent an unreadable clipboard paste; paste again");
    }
    const std::string types = collapse_white_space(paste.types);
    // These are views into types, which has to live as long as they do.
    const std::vector<std::string_view> offered = split(types, ' ');
    // The loop follows our preference, not the order of the offer: "image/png text/plain" fetches
    // text/plain. The first match ends the search.
    for (auto [name, type] : {std::pair("text/plain;charset=utf-8", Type::utf8_text),
                              std::pair("text/plain", Type::text), std::pair("image/png", Type::png)}) {
        if (!contains(offered, name)) continue;
        if (!terminal_.idle()) return say("input", "terminal clipboard is busy; paste again");
        asked_by_ = agents_.shown_id();
        return screen_.ask(terminal_.fetch(paste, type, TextBuffer::kLimit, monotonic_ms()));
    }
    say("input", types.empty() ? "clipboard is empty" : "the clipboard holds nothing zelk can paste", false);
}

// The type decides the notice's title and the field that is filled. Only an image carries
// asked_by_, and an empty clipboard is told as information, not as a failure.
void Paster::take_found(TerminalClipboard::Found found) {
    const bool image = found.type == TerminalClipboard::Type::png;
    const std::string_view about = image ? "images" : "input";
    switch (found.end) {
        case End::data:
            came_.push_back(image ? Came{.image = std::move(found.data), .agent = asked_by_}
                                  : Came{.text = std::move(found.data)});
            return;
        case End::empty:
            return say(about, image ? "no image found on clipboard" : "clipboard is empty", false);
        case End::unsupported:
            if (!image) return say(about, "this terminal can't send clipboard text");
            // tmux sets TMUX in its panes, which shows whether to advise leaving it or changing
            // the terminal.
            return say(about,
                       std::getenv("TMUX")
                           ? "tmux can't pass clipboard images to zelk; run zelk outside tmux, or attach a "
                             "file with /image <path>"
                           : "this terminal can't send clipboard images; use kitty or Ghostty 1.4+, or "
                             "attach a file with /image <path>");
        case End::denied:
            if (!found.pasted)
                return say(about, "clipboard access denied; allow it in the terminal and paste again");
            // This fetch followed the terminal's own offer. Offers are no use while their data is
            // denied, so they are turned off before the person is told to paste again.
            screen_.refuse_paste_offers();
            return say(
                "input",
                "The terminal blocked zelk from reading the clipboard, so zelk turned off paste events. "
                "Paste again.");
        case End::busy: return say(about, "terminal clipboard is busy; paste again");
        case End::timed_out:
            return say(about, image ? "terminal didn't send the clipboard image; paste again"
                                    : "terminal didn't send the clipboard text; paste again");
        case End::too_large:
            return say(about, image
                                  ? "The clipboard image is more than the 64 MiB zelk reads, so zelk did not "
                                    "attach it. Attach a smaller copy."
                                  : "That edit exceeds the local prompt safety limit and was not applied.");
        case End::malformed:
            return say(about, image ? "terminal sent an unreadable clipboard image; paste again"
                                    : "terminal sent unreadable clipboard text; paste again");
    }
}

}  // namespace zelk::tui
