#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "engine/extensions/mcp/connection/detector.h"
#include "engine/extensions/mcp/connection/requests.h"
#include "engine/extensions/mcp/connection/tool_pages.h"
#include "engine/extensions/mcp/values.h"

// All that is said between us and one running server, from its first question to its last answer. What comes,
// and the time, go in; what is to be done comes out of take(), in order. It knows no process and no network.
namespace zelk::extensions::mcp {

struct Outgoing {
    enum class Kind : uint8_t { request, notification, answer } kind{};
    uint64_t id{};  // a request's
    std::string text;
    // For HTTP, which says some of it again in headers:
    std::string method, version;
    std::vector<NameValue> headers;
};
struct Forget {  // nobody waits for that request's answer any more
    uint64_t id{};
};
struct Settled {  // the server can be used
    std::string_view version;
};
struct Unusable {  // it can't, and this label says why
    std::string_view why;
};
struct Listed {  // null: it failed
    std::shared_ptr<const ToolList> tools;
    std::string failure;
};
struct CallEnded {
    uint32_t call{};
    CallOutcome outcome;
};
struct CallMoved {
    uint32_t call{};
    CallProgress progress;
};
struct Asked {
    Question question;
};
struct Withdrawn {  // nobody needs to answer that question any more
    uint64_t question{};
};
struct LinkDone {  // the server says that the person is through with the link
    std::string link_id;
};
using SessionStep = std::variant<Outgoing, Forget, Settled, Unusable, Listed, CallEnded, CallMoved, Asked,
                                 Withdrawn, LinkDone>;

// Why a request gets no answer, when its transport knows.
enum class Unanswered : uint8_t {
    lost,     // the stream or the process ended
    refused,  // the server doesn't take it
    too_large,
    not_sent,
    needs_sign_in,
    sign_in_unreachable,
};

class Session {
public:
    struct Options {
        bool remote{};
        bool older_first{};  // begins with "initialize"
        int64_t start_ms = 30'000;
        Requests::Limits limits;
        bool forms{}, links{};  // which questions a person can be asked here
    };
    // `question_ids` gives the numbers of questions, which are one's own in a process.
    Session(const Options& options, uint64_t& question_ids);

    void begin(int64_t now);
    void receive(Message message, std::optional<uint64_t> about, int status, int64_t now);
    // What came is no message.
    void unreadable(std::string_view text, std::string_view why, std::optional<uint64_t> about, int64_t now);
    void unanswered(uint64_t id, Unanswered why, int status, int64_t now);
    void session_renewed(int64_t now);  // the server forgot us, and the transport began anew
    void tick(int64_t now);
    int64_t due() const;

    void want_tools(int64_t now);
    void call(uint32_t number, std::string tool, std::string arguments, int64_t now);
    void cancel(uint32_t number, int64_t now);
    void lose(uint32_t number, Unanswered why, int64_t now);  // its answer will not come
    // `content` is a form's, as JSON. False: nobody waits for that answer.
    bool answer(uint64_t question, std::string_view action, std::string_view content, int64_t now);

    std::vector<SessionStep> take() { return std::exchange(steps_, {}); }

    bool ready() const { return detector_.ready(); }
    bool older() const { return detector_.older(); }  // the generation that it speaks, or is asked for
    const std::string& stray_line() const { return stray_line_; }
    std::shared_ptr<const ToolList> tools() const { return pages_.list(); }

private:
    struct Call {
        std::string tool, arguments;
        std::optional<uint64_t> request;  // while one waits
        unsigned rounds{}, retries{};
        bool sent_again{};
        int64_t retry_at = kNever;
        // Between two rounds: what the server wants to know, by its own names, and to hear back.
        std::map<std::string, std::string> inputs;  // raw key; its answer once there
        std::string state;
        std::optional<CallOutcome> failed_for_links;  // what it ends with unless the person opens them
    };
    struct Asking {  // a question that stands
        uint32_t call{};
        std::string raw_id;   // of the server's request; empty: it isn't one
        std::string input;    // or the name among the call's inputs
        std::string link_id;  // as JSON
        Question::Kind kind{};
        bool opened{}, done{};  // a link: by the person; the server says that it's over
    };

    Stamp stamp() const;
    void act(const Detector::Actions& actions, int64_t now);
    void act(ToolPages::Next next, int64_t now);
    void discover(std::string_view version, int64_t now);
    void initialize(int64_t now);
    void ask_page(int64_t now);
    void listen(int64_t now);
    void listen_lost(int64_t now);
    void put_request(uint64_t id, MessageWriter& writer, std::string_view method, std::string_view version,
                     std::vector<NameValue> headers = {});
    void notify(MessageWriter& writer);
    void give_up(uint64_t id);

    void answered(uint64_t id, Requests::Kind kind, const Message& answer, int status, int64_t now);
    void requested(const Message& request, std::optional<uint64_t> about, int64_t now);
    void notified(const Message& notification, int64_t now);

    void send_call(uint32_t number, int64_t now);
    void end_call(uint32_t number, CallOutcome outcome, int64_t now);
    void call_answered(uint32_t number, const Message& answer, int64_t now);
    void take_inputs(uint32_t number, json::Value result, int64_t now);
    bool ask_links(uint32_t number, const Message& error, int64_t now);
    void go_on_after_links(uint32_t number, int64_t now);
    uint32_t call_of(std::optional<uint64_t> request) const;  // 0: none

    void ask(Asking asking, std::string params, int64_t now);
    void close_question(uint64_t question, bool withdrawn, int64_t now);

    Options options_;
    uint64_t& question_ids_;
    std::string capabilities_;
    Detector detector_;
    Requests requests_;
    ToolPages pages_;
    std::map<uint32_t, Call> calls_;
    std::map<uint64_t, Asking> asking_;
    std::vector<SessionStep> steps_;
    std::string stray_line_;
    int64_t probe_over_at_ = kNever, start_over_at_ = kNever, listen_at_ = kNever;
    uint64_t listening_ = 0;
    unsigned listen_failures_ = 0;
    bool tools_wanted_ = false;
};

}  // namespace zelk::extensions::mcp
