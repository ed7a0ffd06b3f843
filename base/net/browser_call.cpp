/*
 * Waits on a listener until one request brings the wanted result, and turns the other callers away
 * meanwhile. One epoll set watches the listener, the cancel descriptor and the accepted callers; a
 * caller's request is read only after a peek found its head complete, too long or over, so a slow
 * caller doesn't hold up the loop. The matching call is handed out with its connection still open.
 * Its holder then answers it or sends it on, and the destructor sends the failure page if neither
 * was done.
 */
#include "base/net/browser_call.h"

#include <sys/epoll.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <list>

#include "base/crypto/secret.h"
#include "base/trace/trace.h"

namespace zelk::oauth {
namespace {

// A head that fills the peek buffer counts as readable even without its blank line, so that
// read_callback deals with it.
constexpr size_t kMostCallers = 256, kMostHead = 16 << 10;
// How long a caller may take, from its acceptance, to become readable before it is dropped.
constexpr int64_t kPatienceMs = 250;

struct Caller {
    Connection connection;
    Deadline patience;
};

// Whether reading the request won't wait: it is whole, too long, or over.
bool can_be_read(const Connection& connection) {
    static thread_local std::array<char, kMostHead> head;
    // Peeking leaves the bytes in the socket, where read_callback finds them again.
    const ssize_t got = ::recv(connection.fd(), head.data(), head.size(), MSG_PEEK | MSG_DONTWAIT);
    // Other errors count as readable, so that a broken connection is taken off the list and not
    // kept until its patience ends.
    if (got < 0) return errno != EAGAIN && errno != EINTR;
    const std::string_view text(head.data(), static_cast<size_t>(got));
    const bool whole = got == 0 || text.size() == head.size() || text.contains("\r\n\r\n");
    // The buffer outlives this call, and the head may hold the result of a sign-in.
    wipe(head.data(), text.size());
    return whole;
}

class Reception {
public:
    Reception(const http::Listener& listener, const CallbackRules& rules,
              const std::function<bool(std::string_view)>& is_result, const Cancel& cancel)
        : listener_(listener), rules_(rules), is_result_(is_result), cancel_(cancel) {}

    Result<BrowserCall> wait(Deadline deadline) {
        // The descriptor was made by the member's initializer; nothing may change errno between
        // that and this line.
        if (!epoll_) return fail_errno(errno);
        // A null pointer marks the listener and the cancel descriptor; a caller's event carries
        // the address of its list entry.
        TRY(watch(listener_.fd(), EPOLLIN, nullptr));
        if (cancel_.fd() >= 0) TRY(watch(cancel_.fd(), EPOLLIN, nullptr));
        for (;;) {
            if (cancel_.requested()) return fail("Cancelled");
            if (deadline.passed()) return fail("Timeout");
            // There is no EPOLL_CTL_DEL: the loop relies on the descriptor being closed with its
            // entry, which takes it out of the epoll set.
            callers_.remove_if([](const Caller& caller) { return caller.patience.passed(); });
            // All callers get the same patience, so the oldest, at the front, is the next to run
            // out.
            const Deadline next =
                callers_.empty() ? deadline : deadline.or_earlier(callers_.front().patience);
            std::array<epoll_event, 16> events;
            const int count = ::epoll_wait(epoll_.get(), events.data(), events.size(), next.poll_ms());
            if (count < 0 && errno != EINTR) return fail_errno(errno);
            for (int i = 0; i < count; ++i) {
                // The pointer is still good: list entries don't move, a descriptor comes up at
                // most once in a batch, and only the entry at hand is removed in this loop.
                auto* caller = static_cast<Caller*>(events[static_cast<size_t>(i)].data.ptr);
                if (!caller || !can_be_read(caller->connection)) continue;
                // Moved out first, because the next line destroys the entry.
                Connection connection = std::move(caller->connection);
                callers_.remove_if([&](const Caller& one) { return &one == caller; });
                if (auto call = serve(std::move(connection))) return std::move(*call);
            }
            // Must come after the loop over the events, since it may drop the oldest caller, whose
            // event could still be in the batch. It accepts one caller a round; the listener is
            // watched level-triggered, so another one in the queue ends the next wait at once.
            TRY(let_in());
        }
    }

private:
    Result<void> watch(int fd, uint32_t events, Caller* caller) {
        epoll_event event{.events = events, .data = {.ptr = caller}};
        if (::epoll_ctl(epoll_.get(), EPOLL_CTL_ADD, fd, &event) != 0) return fail_errno(errno);
        return {};
    }

    Result<void> let_in() {
        // Runs after each wait, whether or not the listener had an event, so finding nobody is no
        // error.
        auto accepted = listener_.accept(Deadline::in_ms(0), cancel_);
        if (!accepted) {
            if (accepted.error() == "Timeout" || accepted.error() == "Cancelled") return {};
            return std::unexpected(std::move(accepted).error());
        }
        if (callers_.size() == kMostCallers) callers_.pop_front();  // who has waited longest says least
        // The entry must be in the list before it is watched, as epoll keeps its address. Data
        // that came before that isn't missed: adding a descriptor reports what is already there,
        // even when edge-triggered.
        callers_.push_back({std::move(*accepted), Deadline::in_ms(kPatienceMs)});
        // A caller that has sent nothing new is looked at no more.
        return watch(callers_.back().connection.fd(), EPOLLIN | EPOLLRDHUP | EPOLLET, &callers_.back());
    }

    std::optional<BrowserCall> serve(Connection connection) {
        auto request = read_callback(connection, rules_, cancel_);
        if (request && !*request) return {};
        // A view into the request, so it is copied into the WaitingBrowser before the request
        // goes.
        std::string_view origin = request ? std::string_view((*request)->echo_origin) : std::string_view();
        if (request && (*request)->kind == CallbackRequest::Kind::preflight) {
            (void)write_preflight_reply(connection, rules_.allowed_origin);
            return {};
        }
        if (request && (*request)->kind == CallbackRequest::Kind::callback &&
            is_result_((*request)->target)) {
            std::string target = std::move((*request)->target);
            return BrowserCall{std::move(target), WaitingBrowser(std::move(connection), std::string(origin))};
        }
        // A refused target may still hold secrets. A request that couldn't be read gets the same
        // reply, with an empty origin.
        if (request) wipe((*request)->target);
        (void)write_callback_reply(connection, CallbackReply::not_found, origin);
        return {};
    }

    const http::Listener& listener_;
    const CallbackRules& rules_;
    const std::function<bool(std::string_view)>& is_result_;
    const Cancel& cancel_;
    std::list<Caller> callers_;  // the oldest first
    Fd epoll_{::epoll_create1(EPOLL_CLOEXEC)};
};

}  // namespace

// The connection is dropped even if the reply fails, so a second call does nothing. A moved-from
// object has no connection either, and its destructor sends nothing.
void WaitingBrowser::answer(bool success) {
    if (!connection_) return;
    auto written = write_callback_reply(*connection_,
                                        success ? CallbackReply::success : CallbackReply::failure, origin_);
    if (!written) trace("auth", "the browser has no page: {}", written.error().name);
    connection_.reset();
}

void WaitingBrowser::send_to(std::string_view address) {
    if (!connection_) return;
    auto written = write_redirect_reply(*connection_, address);
    if (!written) trace("auth", "the browser isn't sent on: {}", written.error().name);
    // Keeps the destructor from sending the failure page after the redirect.
    connection_.reset();
}

Result<BrowserCall> wait_for_browser(const http::Listener& listener, const CallbackRules& rules,
                                     const std::function<bool(std::string_view target)>& is_result,
                                     Deadline deadline, const Cancel& cancel) {
    return Reception(listener, rules, is_result, cancel).wait(deadline);
}

}  // namespace zelk::oauth
