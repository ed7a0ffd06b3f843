/*
 * Signs people in to and out of remote MCP servers from the command line. Both commands take their
 * server from find_remote, which has told the reason already when it gives null, so they just
 * return 1. A login runs SignIn and waits in a poll loop until it ends, loads the config again to
 * see whether the login still belongs to a configured server, then starts that server to try it. A
 * logout builds a key from the entry and puts the outcome into words.
 */
#include <fmt/format.h>
#include <poll.h>
#include <unistd.h>

#include <cstdlib>

#include "base/files/home.h"
#include "base/process/opener.h"
#include "base/text/display.h"
#include "engine/cli/console.h"
#include "engine/cli/mcp/context.h"
#include "engine/extensions/mcp/auth/sign_in.h"
#include "engine/extensions/mcp/auth/sign_out.h"
#include "engine/extensions/mcp/runtime/status_words.h"

namespace zelk::cli::mcp {
namespace {

using namespace extensions::mcp;

constexpr int64_t kCheckMs = 15'000;
// Addresses get far more room than names, as one that was cut couldn't be opened or copied.
constexpr size_t kShownNameBytes = 240, kShownAddressBytes = 16'384, kShownWhyBytes = 600;

Result<int> refuse(const std::string& text) {
    TRY(write_err(text + "\n"));
    return 1;
}

// The server, if people can sign in to it at all.
Result<const ServerEntry*> find_remote(const Context& context, const std::string& name) {
    const ServerEntry* entry = context.find(name);
    if (!entry)
        TRY(refuse(fmt::format("No MCP server named {}. {} list shows them.",
                               short_line(name, kShownNameBytes), context.prefix())));
    else if (entry->transport == Transport::stdio)
        TRY(refuse(short_line(name, kShownNameBytes) + " runs a command, so it has no login."));
    // Null isn't an error here: the reason was written above, and TRY passed on only a failure to
    // write it.
    return entry && entry->transport != Transport::stdio ? entry : nullptr;
}

// The verb must fit before the name, as in "sign in to". The name is put in as it is, so callers
// shorten it first.
std::string unreadable_store(std::string_view verb, std::string_view name) {
    return fmt::format(
        "Can't {} {}: zelk can't read the saved MCP sign-ins in {}. A newer zelk saved them, or they're "
        "damaged; fix or delete them, then try again.",
        verb, name, state_path("mcp-credentials/credentials-v3.json"));
}

void retry_sign_outs() {
    sweep_sign_outs([](const std::string& line) { return write_err(line + "\n").has_value(); },
                    Cancel::never());
}

// Until the sign-in has ended. Whoever has no browser here pastes where his own ended.
Result<SignIn::State> wait_for_person(SignIn& sign_in, bool browser) {
    bool told = false, reads = true;
    for (;;) {
        SignIn::State state = sign_in.state();
        using Stage = SignIn::State::Stage;
        // A failed sign-in comes back as a state, so that the caller can word it. Errors are left
        // for a hung-up terminal and for calls that fail here.
        if (state.stage == Stage::signed_in || state.stage == Stage::failed) return state;
        if (state.stage == Stage::waiting && !std::exchange(told, true)) {
            const std::string address = short_line(state.address, kShownAddressBytes);
            TRY(write_out(
                browser ? fmt::format("Approve in your browser. If it didn't open, go to:\n  {}\n", address)
                        : fmt::format("Open this address in a browser and approve:\n  {}\nThen paste the "
                                      "address the browser ends on here, or wait if it comes back on its "
                                      "own.\n",
                                      address)));
            if (browser) open_with_system(state.address);
        }
        const bool pastes = told && !browser && reads;
        // poll skips a descriptor of -1 and reports a hang-up or error even where no events are
        // asked for. So stdin is watched for its end before anything may be pasted, and is taken
        // out once it has ended, as it would otherwise wake every round at once.
        pollfd all[] = {{sign_in.fd(), POLLIN, 0},
                        {reads ? STDIN_FILENO : -1, short(pastes ? POLLIN : 0), 0},
                        {is_terminal(STDOUT_FILENO) ? STDOUT_FILENO : -1, 0, 0}};
        // There is no time limit, so a change of state is noticed through the descriptor of
        // sign_in. A signal that interrupts the wait just leads to another round.
        if (::poll(all, std::size(all), -1) < 0 && errno != EINTR) return fail_errno(errno);
        if (has_hung_up(STDIN_FILENO) || has_hung_up(STDOUT_FILENO)) return fail("TerminalHungUp");
        // Input is looked at before the hang-up: a pipe that closed after its last line can report
        // both, and that line still counts.
        if (pastes && all[1].revents & POLLIN) {
            auto line = read_line();
            if (line)
                sign_in.paste(*line);
            else
                reads = false;
        } else if (all[1].revents) {
            reads = false;  // a pipe whose other end has closed
        }
    }
}

}  // namespace

// It's enough that a variable exists: an empty DISPLAY counts as a display, and an empty
// SSH_CONNECTION as a remote session.
bool may_open_browser() {
    auto is_set = [](const char* name) { return std::getenv(name) != nullptr; };
    return !is_set("ZELK_NO_OPEN_BROWSER") && !is_set("SSH_CONNECTION") &&
           (is_set("DISPLAY") || is_set("WAYLAND_DISPLAY"));
}

Result<int> run_login(const Context& context, const std::string& name, bool open_browser) {
    const ServerEntry* entry = TRY(find_remote(context, name));
    if (!entry) return 1;
    const std::string shown_name = short_line(name, kShownNameBytes);
    if (entry->held != Held::no) {
        std::string text = shown_name + " is " + status_phrase({.entry = *entry, .status = {}, .key = {}});
        if (entry->held == Held::waiting_for_approval)
            text += fmt::format(": {} approve {}", context.prefix(), shown_name);
        return refuse(text + ".");
    }
    retry_sign_outs();
    auto sign_in = SignIn::start(entry->launch);
    if (!sign_in && sign_in.error() == "CredentialStoreUnreadable")
        return refuse(unreadable_store("sign in to", shown_name));
    if (!sign_in && sign_in.error() == "CallbackPortInUse")
        return refuse(
            fmt::format("Couldn't sign in to {}: port {} is in use, maybe by another app signing in. Try "
                        "again once it's free.",
                        shown_name, entry->launch.callback_port.value_or(0)));
    if (!sign_in) return std::unexpected(std::move(sign_in).error());
    const SignIn::State state = TRY(wait_for_person(**sign_in, open_browser && may_open_browser()));
    // The login of an address that isn't configured any more is nobody's.
    const SignInKey key = sign_in_key(entry->launch);
    // The person may take minutes, and the config may change meanwhile. If it can't be loaded, the
    // entry from before stands in, so its key matches and the login is kept.
    const auto now = Context::load(context.workspace, context.in_session);
    const ServerEntry* still = now ? now->find(name) : entry;
    const bool can_again = still && still->held == Held::no;
    // Say the url was edited while the browser was open: the server is still there and not held,
    // but its key differs, so the new login is dropped and the person is told to run the command
    // again. A server that is gone or held by now gets no such advice.
    if (!can_again || !(sign_in_key(still->launch) == key)) {
        // An older one stays where no new one came: the config may change back.
        if (state.stage == SignIn::State::Stage::signed_in) (void)remove_sign_in(key);
        return refuse(fmt::format(
            "Couldn't sign in to {}: the MCP config changed before the browser came back{}.", shown_name,
            can_again ? fmt::format("; run {} login {} again", context.prefix(), shown_name) : ""));
    }
    if (state.stage == SignIn::State::Stage::failed)
        return refuse(
            fmt::format("Couldn't sign in to {}: {}.", shown_name, short_line(state.why, kShownWhyBytes)));
    if (!state.unsaved.empty())
        return refuse(
            fmt::format("Signed in to {}, but couldn't save the login: {}. Sign in again once that's fixed.",
                        shown_name, state.unsaved));

    auto servers = TRY(Servers::start({*entry}, context.options()));
    auto tools = servers->tools(name, Deadline::in_ms(kCheckMs), Cancel::never());
    if (tools && tools->needs_sign_in) {
        constexpr std::string_view kSaved = " refused the saved login";
        std::string why = tools->why;
        // The last match is taken, so the same words earlier in the text stay. Only this refusal
        // makes zelk forget the login; other reasons to sign in leave it saved.
        if (const size_t at = why.rfind(kSaved); at != why.npos) {
            why.replace(at, kSaved.size(), " refused the new login");
            forget_refused_sign_in(key);
        }
        return refuse(
            fmt::format("Couldn't sign in to {}: {}.", shown_name, short_line(why, kShownWhyBytes)));
    }
    // A check that fails or runs out of time doesn't undo the login, so the exit code stays 0.
    const bool checked = tools && tools->list;
    TRY(write_out(fmt::format("Signed in to {}{}.\n", shown_name,
                              checked ? "" : ", but zelk couldn't check the login with it")));
    retry_sign_outs();
    return 0;
}

Result<int> run_logout(const Context& context, const std::string& name) {
    const ServerEntry* entry = TRY(find_remote(context, name));
    if (!entry) return 1;
    const std::string shown_name = short_line(name, kShownNameBytes);
    // Also of a server that isn't started now.
    const SignInKey key{.name = entry->name,
                        .url = entry->target,
                        .workspace = entry->source == Source::project ? context.workspace : "",
                        .mod = entry->mod};
    // The workspace is part of the key only for project servers, so two projects with the same
    // server have logins of their own.
    auto ended = sign_out(key, Cancel::never());
    if (!ended && ended.error() == "CredentialStoreUnreadable")
        return refuse(unreadable_store("sign out of", shown_name));
    if (!ended)
        return refuse(fmt::format("Couldn't sign out of {}: {}. Try again once that's fixed.", shown_name,
                                  words_for_store_error(ended.error().name)));
    std::string_view text;
    // Each text needs exactly one {} for the name, as it's used as a format below. Every outcome
    // here ends in exit code 0, even if the server confirmed nothing.
    switch (*ended) {
        case SignedOut::was_not_signed_in: text = "{} wasn't signed in.\n"; break;
        case SignedOut::revoked: text = "Signed out of {}.\n"; break;
        case SignedOut::not_revoked:
            text =
                "Signed out of {} here, but the login wasn't revoked at its server, so its tokens stay valid "
                "until they expire.\n";
            break;
        case SignedOut::later:
            text =
                "Signed out of {} here, but its server didn't confirm the revocation, so its tokens may stay "
                "valid for now. zelk will try again later.\n";
            break;
        case SignedOut::not_confirmed:
            text =
                "Signed out of {} here, but its server didn't confirm the revocation, so its tokens may stay "
                "valid until they expire.\n";
            break;
    }
    TRY(write_out(fmt::format(fmt::runtime(text), shown_name)));
    retry_sign_outs();
    return 0;
}

}  // namespace zelk::cli::mcp
