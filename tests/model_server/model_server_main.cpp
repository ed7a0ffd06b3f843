/*
 * Runs the model server as a program of its own, so that the agent can be tried by hand. The
 * options are read first; then one callback answers the model requests, and it decides in a fixed
 * order: busy, then a review of an action, then notes on a conversation, then an ordinary answer
 * of tiny_model. Requests are answered on their own threads, so the counters that pick the next
 * scripted failure are atomic. Sign-in and the delayed lists of models hang on the same server.
 * After the setup the main thread only sleeps.
 */
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <string_view>
#include <thread>
#include <vector>

#include "base/text/cut.h"
#include "tests/model_server/model_server.h"
#include "tests/model_server/protocols.h"
#include "tests/sign_in_server/sign_in_server.h"

namespace {

// The defaults named here repeat those of Options and have to be changed together with them.
constexpr const char* kHelp =
    R"end(A model to try the program with, without an account:

    model_server --port 8123 &
    ZELK_GATEWAY_BASE_URL=http://127.0.0.1:8123 SORVANE_API_KEY=any zelk

  --port N           where it listens: 8123
  --delay-ms N       between the pieces of an answer: 15
  --window TOKENS    refuses longer requests, in the words of real providers
  --busy-every N     each Nth request finds it busy, and so does every other for a second
  --busy-notes       it gets busy for a second whenever it is asked for compaction notes
  --notes WAY,WAY    how it answers such requests, in turn: well, late, cut, broken, empty, call, 429, 500,
                     never, lies, flood
  --reviews WAY,WAY  how it judges risky calls, in turn: well, clear, caution, lies, text, two, other, broken,
                     401, 503, slow, never
  --list-delay-ms N  before it lists its models
  --token-life S     seconds until a sign-in's token has to be renewed: 3600

It signs people in as well, in the place of Brantel, ChatGPT, Grok and Google:

    eval "$(model_server --port 8123 --environment)"   # zelk login, and login codex, grok or google, go there
    curl "http://127.0.0.1:8123/misbehave?at=token&how=hotel"   # the next token request gets a login page

More ways to misbehave stand in tests/sign_in_server/sign_in_server.h. Without a browser, ask for the address
that zelk shows with "as=alex" added: curl -L "ADDRESS&as=alex".

In a prompt:
  run COMMAND              read FILE
  write FILE TEXT          edit FILE OLD => NEW
  repeat N COMMAND         runs it N times, one after the other
  spend SECONDS            the plan or the credits are used up, for so long
  delegate NAME TASK       gives it to a subagent, on each line one
  team status              also wait, stop NAME, close NAME
  ask QUESTION             yes or no
  call TOOL {ARGUMENTS}    any tool, by its name
)end";

// With 0, busy_every and list_delay_ms are off. Both lists start with one word because main takes
// an index modulo their size.
struct Options {
    uint16_t port = 8123;
    int delay_ms = 15, busy_every = 0, list_delay_ms = 0;
    uint64_t window = 0;
    bool busy_notes = false, environment = false;
    std::vector<std::string> notes = {"well"}, reviews = {"well"};
    long token_life = 3600;
};

// False for an unknown option or one that lacks its value; main then prints the help. Two options
// are mere switches, all others take the next word.
bool read_options(int count, char** words, Options& options) {
    for (int i = 1; i < count; ++i) {
        const std::string_view option = words[i];
        if (option == "--busy-notes" || option == "--environment") {
            (option == "--busy-notes" ? options.busy_notes : options.environment) = true;
            continue;
        }
        if (++i == count) return false;
        if (option == "--notes" || option == "--reviews") {
            std::vector<std::string>& ways = option == "--notes" ? options.notes : options.reviews;
            // Drops the default "well", which would otherwise take a turn before the words given.
            ways.clear();
            for (std::string_view way : zelk::split(words[i], ',')) ways.emplace_back(way);
            continue;
        }
        // A word that does not begin with a number counts as 0.
        const long value = std::atol(words[i]);
        if (option == "--port")
            options.port = static_cast<uint16_t>(value);
        else if (option == "--delay-ms")
            options.delay_ms = static_cast<int>(value);
        else if (option == "--window")
            options.window = static_cast<uint64_t>(value);
        else if (option == "--busy-every")
            options.busy_every = static_cast<int>(value);
        else if (option == "--list-delay-ms")
            options.list_delay_ms = static_cast<int>(value);
        else if (option == "--token-life")
            options.token_life = value;
        else
            return false;
    }
    return true;
}

}  // namespace

int main(int count, char** words) {
    using namespace zelk::test;
    using std::chrono::milliseconds;
    Options options;
    // There is no option for help: "--help" is unknown like any other word and so ends here, with
    // exit status 2.
    if (!read_options(count, words, options)) {
        std::fputs(kHelp, stdout);
        return 2;
    }
    // The output is meant for the shell's eval, so it holds nothing but export lines, and no
    // server is started. The port must be that of the server already running.
    if (options.environment) {
        const std::string address = "http://127.0.0.1:" + std::to_string(options.port);
        for (const std::string& variable : sign_in_environment(address))
            std::printf("export %s\n", variable.c_str());
        return 0;
    }
    // The callback is handed to the constructor of the very server it has to make busy, so it
    // reaches it through a pointer set afterwards.
    ModelServer* self = nullptr;
    std::atomic<int> asked = 0, notes_asked = 0, reviews_asked = 0;
    std::atomic<bool> noted = false;
    ModelServer server(
        [&](const ModelRequest& request) {
            // The view has no terminating zero, hence the length passed to printf.
            const std::string_view last = std::string_view(request.prompt).substr(0, 200);
            std::printf("%s %s, %zu bytes: %.*s\n", request.http.method.c_str(), request.http.target.c_str(),
                        request.http.body.size(), static_cast<int>(last.size()), last.data());
            // Into a pipe or a file stdout is buffered in blocks; without the flush the log would
            // lag behind the requests.
            std::fflush(stdout);
            const bool notes = asks_for_notes(request);
            const int number = ++asked;
            // The exchange lets only the first request for notes find it busy. The next one is
            // answered, and that sets noted back, so refusals and answers alternate.
            const bool busy = (options.busy_every > 0 && number % options.busy_every == 0) ||
                              (options.busy_notes && notes && !noted.exchange(true));
            if (busy) {
                // With --busy-every 3, request 3 gets 429 and request 6 gets 503; an even N gives
                // 503 each time.
                const int status = number % 2 ? 429 : 503;
                std::printf("busy for a second: %d\n", status);
                // This covers the requests that follow; the present one is refused by the answer
                // returned below.
                self->be_busy(milliseconds(1000), status);
                return ModelAnswer{.status = status, .error_code = "overloaded_error"};
            }
            if (asks_for_review(request)) {
                // The words are used in turn and then from the start: with "clear,lies" the third
                // review is clear again.
                const std::string& way =
                    options.reviews[static_cast<size_t>(reviews_asked++) % options.reviews.size()];
                std::printf("review: %s\n", way.c_str());
                std::fflush(stdout);
                return way == "well" ? tiny_model(request) : review(request, way);
            }
            ModelAnswer answer = tiny_model(request);
            if (notes) {
                noted = false;
                const std::string& way =
                    options.notes[static_cast<size_t>(notes_asked++) % options.notes.size()];
                std::printf("notes: %s\n", way.c_str());
                std::fflush(stdout);
                if (auto wrong = notes_gone_wrong(way)) {
                    // Saved before the answer is replaced: "late" still delivers the proper notes,
                    // only with the timing of the failure. It returns here because the delay set
                    // below would overwrite that timing.
                    const std::string well = std::move(answer.text);
                    answer = std::move(*wrong);
                    if (way != "late") return answer;
                    answer.text = well;
                    answer.piece_bytes = 6;
                    return answer;
                }
            }
            // Six bytes each 15 ms make about 400 bytes a second, slow enough to watch a text
            // grow.
            answer.piece_bytes = 6;
            answer.delay = milliseconds(options.delay_ms);
            return answer;
        },
        options.port);
    self = &server;
    server.set_window(options.window);
    SignInServer sign_in(server);
    sign_in.set_token_life(std::chrono::seconds(options.token_life));
    // Without a delay these paths keep the server's own answer. The handler copies the path, since
    // the loop's variable is gone by the time it runs.
    for (std::string path : {"/models", "/v1/models", "/coding-agent/v1/models"})
        if (options.list_delay_ms)
            server.serve(path, [&, path](const zelk::http::ServerRequest&, zelk::http::Responder& responder) {
                responder.wait(milliseconds(options.list_delay_ms));
                responder.reply(200, {{"Content-Type", "application/json"}}, model_list(path));
            });
    std::printf("listening on %s\n", server.url().c_str());
    std::fflush(stdout);
    // Returning would destroy the server, so the program runs until it is killed.
    for (;;) std::this_thread::sleep_for(std::chrono::hours(24));
}
