/*
 * Carries messages over HTTP, split between the owner's thread and a pool of workers. What goes in
 * through send() is mostly put to the session's state machine, and act() carries out the actions
 * that come back, starting exchanges through begin(), the token gate and run(). A worker waits in
 * run_exchange() and posts back what it hears, so the link's maps and flags are touched on the
 * owner's thread alone and need no lock. Posted work finds its exchange by tag, and is dropped if
 * that or the link is gone. due() and tick() drive the timeouts.
 */
#include "engine/extensions/mcp/connection/http_link.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>

#include "base/sync/thread.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/extensions/mcp/auth/challenge.h"
#include "engine/extensions/mcp/connection/exchange.h"
#include "engine/extensions/mcp/connection/http_session.h"

namespace zelk::extensions::mcp {
namespace {

// With this many threads, further work waits in the queue until one of them is free.
constexpr size_t kMostExchanges = 32;
// The first bounds how long calls are held back for the listening stream to open; the second is
// all the time that the closing DELETE gets.
constexpr int64_t kListenHoldMs = 1000, kGoodbyeMs = 2000;
constexpr size_t kMostSessionIdBytes = 1024;

// Threads that are made when they are needed, and stay for the next exchange.
class Exchanges {
public:
    // Work that hasn't begun is discarded, but work under way isn't interrupted here, so the link
    // asks its exchanges to cancel beforehand. The lock is given up before the threads are
    // cleared, because serve() needs the mutex to see closing_ and return.
    ~Exchanges() {
        {
            std::lock_guard lock(mutex_);
            closing_ = true;
            waiting_.clear();
        }
        changed_.notify_all();
        threads_.clear();
    }
    void run(std::move_only_function<void()> work) {
        std::lock_guard lock(mutex_);
        waiting_.push_back(std::move(work));
        // Idle threads are compared with the whole queue, not with zero, because a thread that was
        // notified still counts as idle until it wakes. With one idle thread and two calls in a
        // row, the first finds 1 >= 1 and wakes it; the second finds 1 < 2 and starts another
        // thread.
        if (idle_ >= waiting_.size() || threads_.size() == kMostExchanges) {
            changed_.notify_one();
            return;
        }
        auto thread = Thread::start("mcp-http", [this] { serve(); });
        if (thread) threads_.push_back(*std::move(thread));
    }

private:
    // Runs on a pool thread. The lock is given up while the work runs, so a long exchange doesn't
    // hold up run() or the other threads.
    void serve() {
        std::unique_lock lock(mutex_);
        for (;;) {
            ++idle_;
            changed_.wait(lock, [&] { return closing_ || !waiting_.empty(); });
            --idle_;
            if (closing_) return;
            auto work = std::move(waiting_.front());
            waiting_.pop_front();
            lock.unlock();
            work();
            // Destroys what the closure owns while the mutex is free. Left to the end of the
            // loop's body, that would happen with the mutex held.
            work = {};
            lock.lock();
        }
    }

    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<std::move_only_function<void()>> waiting_;
    size_t idle_ = 0;
    bool closing_ = false;
    std::vector<Thread> threads_;
};

// Visible ASCII without the space, 1 to 1024 bytes long. The id is copied into a header of later
// exchanges, so one with a line break in it must not pass.
bool is_session_id(std::string_view id) {
    return !id.empty() && id.size() <= kMostSessionIdBytes &&
           std::ranges::all_of(id, [](unsigned char c) { return c >= 0x21 && c <= 0x7e; });
}

// requests_ holds what still lacks an answer, by the request's id; exchanges_ holds the HTTP
// exchanges, by a tag that isn't used twice. One request may go through several exchanges, first a
// POST and then GETs that resume its stream, and it remembers the tag of the one that counts now.
class HttpLinkImpl : public HttpLink {
public:
    HttpLinkImpl(const Launch& launch, Url url, Post post, LinkHooks hooks, SignInHooks sign_in)
        : url_(std::move(url)),
          headers_(launch.headers),
          start_ms_(launch.start_ms),
          post_(std::move(post)),
          hooks_(std::move(hooks)),
          sign_in_(std::move(sign_in)),
          alive_(std::make_shared<HttpLinkImpl*>(this)) {
        // A configured Authorization header wins over tokens: exchanges then bypass the gate, and
        // a server's demand to sign in is final.
        has_own_authorization_ = std::ranges::any_of(headers_, [](const NameValue& header) {
            return equal_ignoring_case(header.name, "Authorization");
        });
    }
    // alive_ goes first, so that what the workers have posted finds no link. The exchanges are
    // asked to stop because pool_, the last member, is destroyed next, and its threads may still
    // be running them.
    ~HttpLinkImpl() override {
        alive_.reset();
        budget_->close();
        for (auto& [tag, exchange] : exchanges_) exchange.cancel.request();
    }

    // --- Link ---

    void send(Outgoing message) override {
        if (message.kind == Outgoing::Kind::notification &&
            message.text.find("notifications/initialized") != std::string::npos) {
            // Kept after it is sent: a renewed session says it again, and its version serves
            // messages that have none of their own.
            initialized_ = std::move(message);
            return act(session_.begun(!session_id_.empty()));
        }
        if (message.kind == Outgoing::Kind::notification &&
            message.text.find("notifications/cancelled") != std::string::npos) {
            cancelled_ =
                std::move(message);  // forget() follows, and decides whether anybody needs to hear it
            return;
        }
        if (message.kind != Outgoing::Kind::request) return post_aside(std::move(message));
        const uint64_t id = message.id;
        const bool initialize = message.method == "initialize";
        if (initialize) initialize_ = message;
        // The request must be registered before session_.begin() is acted on, since act() takes an
        // initialize that is missing from requests_ for a renewal.
        requests_[id] = {.message = std::move(message)};
        if (initialize) {
            act(session_.begin());
        } else if (has_sessions()) {
            act(session_.post(id));
        } else {
            // Without an initialize there is no session to wait for, so the request goes straight
            // to an exchange.
            begin(Exchange::Kind::request, id);
        }
    }

    void forget(uint64_t id) override {
        // This must come before the reset: if the session finds that the server should hear of it,
        // act() sends the text that send() put in cancelled_.
        if (has_sessions()) act(session_.cancel(id));
        cancelled_.reset();
        drop_request(id);
    }

    // The server hears that the session is over. What it says to that doesn't matter.
    void close() override {
        // Exchanges are cancelled before session_.close() is acted on, so that the DELETE it may
        // ask for isn't cancelled with them. If there is a DELETE, ended() reports the end of the
        // link once that is over; otherwise it is reported here.
        for (auto& [tag, exchange] : exchanges_) exchange.cancel.request();
        act(session_.close());
        const bool says_goodbye = std::ranges::any_of(
            exchanges_, [](const auto& each) { return each.second.kind == Exchange::Kind::end_session; });
        if (!says_goodbye) end("session");
    }
    // The label is kept as a view until the posted call runs, so pass only text that lasts, such
    // as a literal.
    void end(std::string_view label) {
        post_([weak = std::weak_ptr(alive_), label] {
            auto alive = weak.lock();
            if (!alive) return;
            // Copied to a local, because the function in hooks_ would otherwise be destroyed while
            // it runs.
            auto end = (*alive)->hooks_.end;  // which destroys us
            alive.reset();
            end({.label = label});
        });
    }

    std::string_view last_error() const override { return last_error_; }
    // The earliest time at which tick() has something to do, or kNever if nothing is pending.
    int64_t due() const override {
        int64_t next = std::min(hold_until_, heard_until_);
        for (const Timer& timer : timers_) next = std::min(next, timer.at);
        return next;
    }
    void tick(int64_t now) override {
        // A server that hasn't dealt with "initialized" within start_ms_ ends the link, and then
        // the other timers no longer matter.
        if (heard_until_ <= now) {
            heard_until_ = kNever;
            return end("initialized_timed_out");
        }
        if (hold_until_ <= now) release_held();
        // Timers that are over are taken out before any is acted on, because act() can add to
        // timers_ or erase from it. If a request is dropped meanwhile, its timer does nothing, as
        // resume_due() finds no waiting request.
        std::vector<Timer> over;
        std::erase_if(timers_, [&](const Timer& timer) {
            if (timer.at <= now) over.push_back(timer);
            return timer.at <= now;
        });
        for (const Timer& timer : over) act(timer.id ? session_.resume_due(timer.id) : session_.listen_due());
    }

    // --- sign-in ---

    void signed_in(Token token) override {
        // Set before the gate is told, since the exchanges that it lets go read token_ in
        // headers_for().
        token_ = std::move(token);
        act(gate_.signed_in(token_.can_refresh));
    }
    void signed_out() override {
        token_ = {};
        act(gate_.signed_out());
    }
    void refresh_ended(TokenGate::Refresh how, Token token) override {
        // With any outcome other than these two, the old token stays.
        if (how == TokenGate::Refresh::ok) token_ = std::move(token);
        if (how == TokenGate::Refresh::refused) token_ = {};
        act(gate_.refreshed(how));
    }

private:
    struct Waiting {  // a request without its answer
        Outgoing message;
        uint64_t exchange{};  // 0: none runs
        // Where its stream stood, for Last-Event-ID when it is resumed; empty until a usable id
        // has come.
        std::string last_event_id;
    };
    // Only an aside and "initialized" bring a message of their own; that of a request or resume is
    // found in requests_ by id. The other kinds have id 0.
    struct Exchange {
        enum class Kind : uint8_t { request, resume, listen, aside, initialized, end_session } kind{};
        uint64_t id{};  // the request's
        Outgoing message;
        Cancel cancel;
    };
    struct Timer {
        int64_t at{};
        uint64_t id{};  // 0: to listen
    };

    bool has_sessions() const { return session_.state() != HttpSession::State::none; }

    // Leaves session_ alone: callers see to it that the session has let go of the request first.
    // Its timers go too, so that nothing resumes it later.
    void drop_request(uint64_t id) {
        auto found = requests_.find(id);
        if (found == requests_.end()) return;
        stop_exchange(found->second.exchange);
        requests_.erase(found);
        std::erase_if(timers_, [&](const Timer& timer) { return timer.id == id; });
    }
    // Once the tag is gone from exchanges_, whatever the worker still posts for it is ignored. Tag
    // 0 stands for no exchange and finds none, as tags start at 1.
    void stop_exchange(uint64_t tag) {
        auto found = exchanges_.find(tag);
        if (found == exchanges_.end()) return;
        found->second.cancel.request();
        gate_.done(tag);
        exchanges_.erase(found);
    }
    // The request is dropped before the hook is called, so the link no longer holds that id when
    // the owner hears of it.
    void unanswered(uint64_t id, Unanswered why, int status = 0) {
        drop_request(id);
        hooks_.unanswered(id, why, status);
    }
    void post_aside(Outgoing message) { begin(Exchange::Kind::aside, 0, std::move(message)); }

    void act(const HttpSession::Actions& actions) {
        using Kind = HttpSession::Action::Kind;
        for (const HttpSession::Action& action : actions) {
            // What follows "initialized" waits until the server has heard that.
            if (holding_ && (action.kind == Kind::post || action.kind == Kind::resume ||
                             action.kind == Kind::cancelled || action.kind == Kind::listen)) {
                // Say begun() gives initialized, listen and post 7. The first sets holding_, so
                // the other two land here. When the exchange of "initialized" ends, release_held()
                // starts the listening, which sets holding_ again, and post 7 waits on until the
                // stream opens or ends, or 1000 ms have passed.
                held_.push_back(action);
                continue;
            }
            act(action);
        }
    }

    void act(const HttpSession::Action& action) {
        using Kind = HttpSession::Action::Kind;
        switch (action.kind) {
            case Kind::initialize:
                if (!requests_.contains(initialize_.id)) {  // again, as the server has forgotten the first
                    renewing_ = true;
                    // The new initialize must not carry the id of the session that it replaces.
                    session_id_.clear();
                    requests_[initialize_.id] = {.message = initialize_};
                    hooks_.renewed();
                }
                return begin(Exchange::Kind::request, initialize_.id);
            case Kind::initialized:
                holding_ = true;
                heard_until_ = monotonic_ms() + start_ms_;
                return begin(Exchange::Kind::initialized, 0, initialized_);
            case Kind::post: return begin(Exchange::Kind::request, action.id);
            case Kind::resume: return begin(Exchange::Kind::resume, action.id);
            case Kind::cancelled:
                if (cancelled_) post_aside(*cancelled_);
                return;
            case Kind::resume_after:
            // A listen_after comes with id 0, by which tick() tells its timer from a request's.
            case Kind::listen_after: timers_.push_back({monotonic_ms() + action.after_ms, action.id}); return;
            case Kind::listen:
                holding_ = true;  // so that nothing which a call causes is said before we listen
                hold_until_ = monotonic_ms() + kListenHoldMs;
                return begin(Exchange::Kind::listen, 0);
            case Kind::stop_listening:
                // Drops both a stream that runs and one that is due to be tried again. If none
                // runs, listening_ is 0, which stop_exchange() passes over.
                std::erase_if(timers_, [](const Timer& timer) { return timer.id == 0; });
                return stop_exchange(std::exchange(listening_, 0));
            case Kind::end_session: return begin(Exchange::Kind::end_session, 0);
            case Kind::lost: return unanswered(action.id, Unanswered::lost);
            // When ended() led to this action, it has just put the status of that exchange in
            // last_status_.
            case Kind::refused: return unanswered(action.id, Unanswered::refused, last_status_);
        }
    }

    void release_held() {
        holding_ = false;
        hold_until_ = kNever;
        // The list is taken out first, because a held listen sets holding_ again, and what follows
        // it has to go back into held_ in the same order.
        std::vector<HttpSession::Action> held = std::exchange(held_, {});
        for (size_t i = 0; i < held.size(); ++i) {
            if (holding_)
                held_.push_back(held[i]);
            else
                act(held[i]);
        }
    }

    // --- exchanges ---

    void begin(Exchange::Kind kind, uint64_t id, Outgoing message = {}) {
        const uint64_t tag = ++last_tag_;
        if (kind == Exchange::Kind::request || kind == Exchange::Kind::resume) {
            auto found = requests_.find(id);
            // A held action can outlive its request, if that was forgotten in the meantime.
            if (found == requests_.end()) return;
            // From here on the end of an earlier exchange for this request no longer counts, as
            // ended() compares the tags.
            found->second.exchange = tag;
        }
        if (kind == Exchange::Kind::listen) listening_ = tag;
        exchanges_[tag] = {.kind = kind, .id = id, .message = std::move(message)};
        // The goodbye doesn't ask the gate and takes whatever token there is, so a missing sign-in
        // can't hold it up.
        if (has_own_authorization_ || kind == Exchange::Kind::end_session) return run(tag);
        // A token without old_at_ms doesn't count as old here; the server's refusal has to show
        // it.
        const bool old = token_.old_at_ms && wall_ms() >= *token_.old_at_ms;
        act(gate_.send(tag, old));
    }

    void act(const TokenGate::Actions& actions) {
        using Kind = TokenGate::Action::Kind;
        for (const TokenGate::Action& action : actions) {
            if (action.kind == Kind::send) {
                run(action.request);
            } else if (action.kind == Kind::refresh) {
                sign_in_.refresh(token_.access);
            } else {
                const bool person = action.kind == Kind::fail;
                if (person) sign_in_.needed(challenge_);
                // The gate has given up on this exchange. It ends as if by the server's demand to
                // sign in, and the true keeps ended() from putting it to the gate again.
                ended(action.request, {.kind = ExchangeEnd::Kind::sign_in, .status = challenge_.status}, true,
                      person ? Unanswered::needs_sign_in : Unanswered::sign_in_unreachable);
            }
        }
    }

    // Built when the exchange runs, not when it begins, so it carries the session id and token of
    // that moment.
    http::Headers headers_for(const Exchange& exchange) const {
        const bool reads = exchange.kind == Exchange::Kind::resume || exchange.kind == Exchange::Kind::listen;
        http::Headers headers{
            {"Accept", reads ? "text/event-stream" : "application/json, text/event-stream"}};
        const Waiting* waiting = nullptr;
        if (auto found = requests_.find(exchange.id); found != requests_.end()) waiting = &found->second;
        const Outgoing& message = waiting ? waiting->message : exchange.message;
        // Falls back on the version of "initialized", so that a listen or DELETE, which has no
        // message, can still name one.
        const std::string& version = message.version.empty() ? initialized_.version : message.version;
        if (!version.empty()) headers.push_back({"MCP-Protocol-Version", version});
        if (!session_id_.empty()) headers.push_back({"Mcp-Session-Id", session_id_});
        if (reads) {
            // A resume names the last event of its own request, a listen that of the shared
            // stream.
            const std::string& last = waiting ? waiting->last_event_id : listen_event_id_;
            if (!last.empty()) headers.push_back({"Last-Event-ID", last});
        } else if (exchange.kind != Exchange::Kind::end_session) {
            headers.push_back({"Content-Type", "application/json"});
            if (!message.method.empty()) headers.push_back({"Mcp-Method", message.method});
            for (const NameValue& header : message.headers) headers.push_back({header.name, header.value});
        }
        for (const NameValue& header : headers_) headers.push_back({header.name, header.value});
        if (!has_own_authorization_ && !token_.access.empty())
            headers.push_back({"Authorization", "Bearer " + std::string(token_.access.reveal())});
        return headers;
    }

    void run(uint64_t tag) {
        auto found = exchanges_.find(tag);
        // A tag whose exchange was stopped in the meantime is passed over.
        if (found == exchanges_.end()) return;
        const Exchange& exchange = found->second;
        ExchangeRequest request{.url = url_, .headers = headers_for(exchange)};
        // These two are done once their request is answered; the other kinds have no answer to
        // wait for.
        if (exchange.kind == Exchange::Kind::request || exchange.kind == Exchange::Kind::resume)
            request.id = exchange.id;
        if (exchange.kind == Exchange::Kind::request)
            request.body = requests_[exchange.id].message.text;
        else
            request.body = exchange.message.text;
        if (exchange.kind == Exchange::Kind::resume || exchange.kind == Exchange::Kind::listen)
            request.method = "GET";
        if (exchange.kind == Exchange::Kind::end_session) {
            request.method = "DELETE";
            request.until = Deadline::in_ms(kGoodbyeMs);
        }

        // To the owner's thread, unless the exchange is forgotten by then.
        auto tell = [post = post_, weak = std::weak_ptr(alive_), budget = budget_, tag](size_t bytes,
                                                                                        auto what) {
            // Bytes are taken on the worker's thread before the post, and given back on the
            // owner's before the checks, so they return even if the link or the exchange is gone.
            budget->take(bytes);
            post([weak, budget, tag, bytes, what = std::move(what)]() mutable {
                budget->give_back(bytes);
                auto alive = weak.lock();
                // This check is what lets the handlers use exchanges_[tag] without creating an
                // empty entry.
                if (alive && (*alive)->exchanges_.contains(tag)) what(**alive);
            });
        };
        ExchangeHooks hooks{
            .head =
                [tell, tag](int status, std::string session_id) {
                    tell(0, [tag, status, session_id = std::move(session_id)](HttpLinkImpl& link) {
                        link.answer_begins(tag, status, session_id);
                    });
                },
            .message =
                [tell, tag](Message message, int status, size_t bytes) {
                    tell(bytes, [tag, status, message = std::move(message)](HttpLinkImpl& link) mutable {
                        link.came(tag, std::move(message), status);
                    });
                },
            .unreadable =
                [tell, id = request.id](std::string text, std::string_view why, size_t bytes) {
                    tell(bytes, [id, why, text = std::move(text)](HttpLinkImpl& link) {
                        link.hooks_.unreadable(text, why, id);
                    });
                },
            .position =
                [tell, tag](std::string event_id, std::optional<int64_t> retry_ms) {
                    tell(0, [tag, retry_ms, event_id = std::move(event_id)](HttpLinkImpl& link) {
                        link.stands_at(tag, event_id, retry_ms);
                    });
                },
        };
        pool_.run(
            [request = std::move(request), hooks = std::move(hooks), cancel = exchange.cancel, tell, tag] {
                const ExchangeEnd end = run_exchange(request, hooks, cancel);
                // Told after run_exchange() has returned, so it is posted behind everything that
                // the hooks have posted.
                tell(0, [tag, end](HttpLinkImpl& link) { link.ended(tag, end); });
            });
    }

    // The head of an answer is enough to tell the gate that an exchange got through, to let go the
    // calls held for the listening stream, and to learn the session id from initialize. None of
    // these waits for the body, which may be a long stream.
    void answer_begins(uint64_t tag, int status, const std::string& session_id) {
        const Exchange& exchange = exchanges_[tag];
        if (status >= 200 && status < 300) gate_.done(tag);
        if (exchange.kind == Exchange::Kind::listen && status < 300) release_held();
        if (!exchange.id || exchange.id != initialize_.id) return;
        // No id at all is fine and means a session without one. An unusable id is remembered here
        // and judged in came(), once the answer itself is there.
        bad_session_id_ = !session_id.empty() && !is_session_id(session_id);
        if (!bad_session_id_ && !session_id.empty()) session_id_ = session_id;
    }

    void stands_at(uint64_t tag, const std::string& event_id, std::optional<int64_t> retry_ms) {
        const Exchange& exchange = exchanges_[tag];
        // The id goes back to the server in a header, so one that is too long or unfit for that is
        // ignored, and the last usable one stays.
        const bool usable =
            !event_id.empty() && event_id.size() <= kMostSessionIdBytes && is_header_value(event_id);
        if (exchange.kind == Exchange::Kind::listen) {
            if (usable) listen_event_id_ = event_id;
            // Unlike a request's retry time, this one isn't kept: an event without one clears it,
            // and listen_broke() then uses its own wait.
            listen_retry_ms_ = retry_ms;
            session_.listen_alive();
        } else if (auto found = requests_.find(exchange.id); found != requests_.end()) {
            if (usable) found->second.last_event_id = event_id;
            session_.position(exchange.id, retry_ms, usable);
        }
    }

    void came(uint64_t tag, Message message, int status) {
        const Exchange& exchange = exchanges_[tag];
        // Copied, as drop_request() below destroys the exchange that the reference names.
        const std::optional<uint64_t> id = exchange.id ? std::optional(exchange.id) : std::nullopt;
        // An answer without an id is taken for this exchange's request; one with another id is
        // passed on like any other message.
        const bool answer = message.is_answer() && id && (!message.id || message.id == id);
        if (answer && has_sessions() && *id == initialize_.id) {
            const bool good = message.kind == Message::Kind::result && !bad_session_id_;
            drop_request(*id);
            if (renewing_) {  // only we asked: the session goes on as it was
                renewing_ = false;
                // On success begun() has "initialized" said again and posts the requests that were
                // held for the new session.
                return act(good ? session_.begun(!session_id_.empty()) : session_.begin_failed());
            }
            if (bad_session_id_) {  // it would know none of our requests
                act(session_.begin_failed());
                return hooks_.unanswered(*id, Unanswered::refused, status);
            }
            // The session stays in its initializing state until the owner sends "initialized".
            return hooks_.message(std::move(message), id, status);
        }
        // A request that failed for want of its session goes again in a new one.
        if (answer && status == 404 && has_sessions() && !session_id_.empty()) return;
        // The 404 case above leaves the request in place, for ended() to hand to
        // session_.expired(). Any other answer drops the request with its exchange, so what the
        // worker posts later, its end included, is ignored.
        if (answer) {
            session_.answered(*id);
            drop_request(*id);
        }
        hooks_.message(std::move(message), id, status);
    }

    // Decides what the end of an exchange means for its request, for the listening stream or for
    // the link. Workers report here; for_sign_in is set when the demand to sign in is final, so
    // that the gate isn't asked again.
    void ended(uint64_t tag, const ExchangeEnd& end, bool for_sign_in = false,
               Unanswered sign_in = Unanswered::needs_sign_in) {
        auto found = exchanges_.find(tag);
        if (found == exchanges_.end()) return;
        using Kind = ExchangeEnd::Kind;
        if (found->second.kind == Exchange::Kind::end_session) {
            exchanges_.erase(found);
            return this->end("session");
        }
        if (end.kind == Kind::sign_in && !for_sign_in) {
            challenge_ = {end.status, end.challenge, has_own_authorization_ || !token_.access.empty()};
            // A newer token would be no better, or can't be had.
            if (has_own_authorization_ || (end.status == 403 && challenge_.had_token)) {
                sign_in_.needed(challenge_);
                return ended(tag, end, true);
            }
            // The exchange stays in exchanges_, since the gate may send the same tag again.
            return act(gate_.rejected(tag));  // it may go again
        }
        // Taken out before anything is acted on, since what follows may begin other exchanges.
        const Exchange exchange = std::move(found->second);
        exchanges_.erase(found);
        gate_.done(tag);
        last_status_ = end.status;
        // A status means that the server was reached, so there is no network error to report.
        last_error_ = end.status ? std::string_view() : end.error;
        trace("mcp", "exchange {} of request {} ended: {} {}", static_cast<int>(exchange.kind), exchange.id,
              static_cast<int>(end.kind), end.status);
        switch (exchange.kind) {
            case Exchange::Kind::aside:
            case Exchange::Kind::end_session: return;  // the second was told above
            // Any end of this exchange stops the wait, and what was held goes out.
            case Exchange::Kind::initialized: heard_until_ = kNever; return release_held();
            case Exchange::Kind::listen:
                listening_ = 0;
                // A 404 means that the session is gone, so a new one is begun; another refusal
                // stops the listening for good; a stream that broke is tried again later.
                if (end.status == 404 && !session_id_.empty())
                    act(session_.listen_expired());
                else if (end.status >= 300 || end.kind == Kind::refused || for_sign_in)
                    session_.listen_refused();
                else
                    act(session_.listen_broke(listen_retry_ms_));
                return release_held();
            case Exchange::Kind::request:
            case Exchange::Kind::resume: break;
        }
        const uint64_t id = exchange.id;
        auto request = requests_.find(id);
        // The request may have been dropped, or a later exchange may have taken it over; then this
        // end says nothing about it.
        if (request == requests_.end() || request->second.exchange != tag) return;
        request->second.exchange = 0;
        if (for_sign_in) {
            session_.answered(id);
            if (id == initialize_.id && has_sessions()) (void)session_.begin_failed();
            return unanswered(id, sign_in, end.status);
        }
        // Initialize isn't among the session's requests, so its failure is settled here.
        // begin_failed() refuses whatever waited for the session. In a renewal the owner isn't
        // told of the initialize itself, as only the link had asked for it.
        if (has_sessions() && id == initialize_.id) {
            const Unanswered why = end.kind == Kind::not_sent ? Unanswered::not_sent : Unanswered::refused;
            const bool renewing = std::exchange(renewing_, false);
            drop_request(id);
            act(session_.begin_failed());
            return renewing ? void() : hooks_.unanswered(id, why, end.status);
        }
        // Neither this nor not_sent is tried again. The session lets go of the request first, so
        // that it won't act on it later.
        if (end.kind == Kind::too_large) {
            session_.answered(id);
            return unanswered(id, Unanswered::too_large, end.status);
        }
        if (end.kind == Kind::not_sent) {
            session_.answered(id);
            return unanswered(id, Unanswered::not_sent);
        }
        // Say a stream with status 200 breaks after a usable event id: broke() asks for a
        // resume_after, and its timer leads to a GET. A 500 goes to refused() instead, and a 404
        // may bring a new session in which the request goes again.
        if (has_sessions()) {
            if (end.status == 404) return act(session_.expired(id));
            return act(end.kind == Kind::refused || end.status >= 300 ? session_.refused(id)
                                                                      : session_.broke(id));
        }
        // Without a session a request isn't resumed, even if its stream gave event ids.
        unanswered(id, end.kind == Kind::refused ? Unanswered::refused : Unanswered::lost, end.status);
    }

    const Url url_;
    const std::vector<NameValue> headers_;
    const int64_t start_ms_;
    const Post post_;
    const LinkHooks hooks_;
    const SignInHooks sign_in_;
    std::shared_ptr<HttpLinkImpl*> alive_;  // gone with us: what comes later finds nobody
    std::shared_ptr<ByteBudget> budget_ = std::make_shared<ByteBudget>();
    bool has_own_authorization_ = false;

    HttpSession session_;
    Outgoing initialize_, initialized_;
    // Set from the "cancelled" notification until the forget() that follows it.
    std::optional<Outgoing> cancelled_;
    std::string session_id_, listen_event_id_;
    std::optional<int64_t> listen_retry_ms_;
    bool renewing_ = false, holding_ = false, bad_session_id_ = false;
    int64_t hold_until_ = kNever, heard_until_ = kNever;  // the second: "initialized", by the server
    std::vector<HttpSession::Action> held_;
    // Of the exchange that ended last; 0 if it got no status.
    int last_status_ = 0;
    std::string_view last_error_;

    TokenGate gate_;
    Token token_;
    Challenge challenge_;

    // listening_ is the tag of the listening stream, or 0 while there is none.
    uint64_t last_tag_ = 0, listening_ = 0;
    std::map<uint64_t, Waiting> requests_;
    std::map<uint64_t, Exchange> exchanges_;
    std::vector<Timer> timers_;
    Exchanges pool_;  // last: its threads end first
};

}  // namespace

Result<std::unique_ptr<HttpLink>> HttpLink::start(const Launch& launch, Post post, LinkHooks hooks,
                                                  SignInHooks sign_in) {
    // An address that doesn't parse fails here, before a link exists. Nothing goes to the server
    // until send() is called.
    Url url = TRY(Url::parse(launch.url));
    return std::make_unique<HttpLinkImpl>(launch, std::move(url), std::move(post), std::move(hooks),
                                          std::move(sign_in));
}

}  // namespace zelk::extensions::mcp
