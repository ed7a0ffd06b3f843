/*
 * Gathers the addresses of servers on this machine from a thread's tool calls and messages. `look`
 * reads the items that are new and reads again those that were open and have grown or ended;
 * `read` replaces what one item said in `mentions_`, and `sum_up` makes `offered_` and `latest_`
 * from them. `find_servers` cuts an address down to host and port, while `find_server_address`
 * keeps its path.
 */
#include "app/browser/local_servers.h"

#include <algorithm>
#include <ranges>

#include "base/contains.h"
#include "base/json/json.h"
#include "base/text/letters.h"
#include "base/text/replace_all.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

constexpr std::string_view kHosts[] = {"localhost:", "127.0.0.1:", "0.0.0.0:", "[::1]:"};

// Nobody starts that many, and no address is that long.
constexpr size_t kMostServers = 64, kLongestAddress = 2000;

void find_servers(std::string_view text, std::vector<std::string>& found) {
    for (std::string_view host : kHosts)
        for (size_t at = text.find(host); at != text.npos && found.size() < kMostServers;
             at = text.find(host, at)) {
            at += host.size();
            const size_t digits = std::min(text.find_first_not_of("0123456789", at), text.size()) - at;
            if (digits < 2 || digits > 5) continue;
            std::string address = "http://localhost:" + std::string(text.substr(at, digits));
            if (!contains(found, address)) found.push_back(std::move(address));
        }
}

bool ends_address(const Utf8Step& step) {
    const char32_t c = step.character;
    if (c < 0x80) return c <= ' ' || std::string_view("\"'),<>]`\\").contains(static_cast<char>(c));
    return step.valid && is_any_white_space(c);
}

std::string command_of(const ToolCallItem& call) {
    if (!std::ranges::any_of(kHosts, [&](std::string_view host) { return call.raw_input.contains(host); }))
        return {};
    const auto input = json::Document::parse(call.raw_input);
    return input ? std::string((*input)["command"].raw()) : std::string();  // one text, or its words
}

}  // namespace

std::string find_server_address(std::string_view text) {
    for (std::string_view start : {"http://localhost:", "http://127.0.0.1:", "http://0.0.0.0:",
                                   "http://[::1]:", "https://localhost:"}) {
        const size_t begin = text.find(start);
        if (begin == text.npos) continue;
        size_t end = begin + start.size();
        // This may run past the limit, so that an address that is too long is dropped below rather
        // than cut.
        while (end < text.size() && end - begin <= kLongestAddress) {
            const Utf8Step step = utf8_step(text, end);
            if (ends_address(step)) break;
            end += step.size;
        }
        std::string address(text.substr(begin, end - begin));
        while (address.ends_with('.')) address.pop_back();
        if (address.size() <= start.size() || address.size() > kLongestAddress) continue;
        replace_all(address, "0.0.0.0", "localhost");
        return address;
    }
    return {};
}

void LocalServers::read(const ThreadState& thread, size_t item) {
    Mention mention{item, {}, {}};
    bool open = false;
    size_t size = 0;
    if (const auto* call = std::get_if<ToolCallItem>(&thread.items[item])) {
        find_servers(call->output_text + " " + command_of(*call), mention.servers);
        mention.address = find_server_address(call->output_text);
        open = !call->ended();
        size = call->output_text.size();
    } else if (const auto* answer = std::get_if<AgentMessage>(&thread.items[item])) {
        mention.address = find_server_address(answer->text);
        open = item + 1 == thread.items.size();
        size = answer->text.size();
    }
    // Noted even when nothing was found, as the address may be in what is still to come.
    if (open) open_.push_back({item, size});
    std::erase_if(mentions_, [item](const Mention& old) { return old.item == item; });
    if (mention.servers.empty() && mention.address.empty()) return;
    mentions_.insert(std::ranges::upper_bound(mentions_, item, {}, &Mention::item), std::move(mention));
}

void LocalServers::look(const ThreadState* thread) {
    if (!thread) {
        *this = {};
        return;
    }
    // Positions in `open_` and `mentions_` are below `seen_`. With fewer items than that they no
    // longer hold, so all is read anew.
    if (thread_ != thread->id || seen_ > thread->items.size()) {
        *this = {};
        thread_ = thread->id;
    }
    bool changed = false;
    // The list is taken out first, because `read` adds to `open_` while this goes through it.
    for (const Open& open : std::exchange(open_, {})) {
        const TranscriptItem& item = thread->items[open.item];
        const auto* call = std::get_if<ToolCallItem>(&item);
        const auto* answer = std::get_if<AgentMessage>(&item);
        const size_t size = call ? call->output_text.size() : answer ? answer->text.size() : 0;
        const bool over = call ? call->ended() : open.item + 1 < thread->items.size();
        // An item that is over is read a last time even at the same size; `read` then no longer
        // notes it as open.
        if (size == open.size && !over) {
            open_.push_back(open);
            continue;
        }
        read(*thread, open.item);
        changed = true;
    }
    for (; seen_ < thread->items.size(); ++seen_, changed = true) read(*thread, seen_);
    if (changed) sum_up();
}

void LocalServers::sum_up() {
    constexpr size_t kEnough = 5;
    offered_.clear();
    latest_.clear();
    for (const Mention& mention : mentions_ | std::views::reverse) {
        if (latest_.empty()) latest_ = mention.address;
        // Older mentions are still gone through, as `latest_` may come from one of them. A mention
        // is taken whole, so the list can pass six.
        if (offered_.size() > kEnough) continue;
        for (const std::string& server : mention.servers)
            if (!contains(offered_, server)) offered_.push_back(server);
    }
}

}  // namespace zelk::app
