/*
 * Installs a Slack bot with the help of a browser, renews its tokens, and finds the servers for
 * both. install asks the relay for the app's configuration, listens on a local port, sends the
 * browser to the relay and exchanges the code that comes back for a token; refresh sends the
 * stored refresh token instead. Both pass the answer through read_token, which compares it with
 * the configuration and, at a refresh, with the installation before. ask_who_we_are then checks
 * the bot, in install before the file is written and in refresh after it.
 */
#include "engine/cli/slack/setup.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "base/net/browser_call.h"
#include "base/net/http_client.h"
#include "base/net/loopback_url.h"
#include "base/net/oauth.h"
#include "base/process/opener.h"
#include "base/test_switches.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/plain_run.h"
#include "engine/cli/console.h"
#include "engine/config/service.h"

namespace zelk::cli::slack {
namespace {

constexpr size_t kMostAnswer = 64 << 10, kMostField = 4096, kMostCode = 2048;
// An answer gets 15 seconds and the browser five minutes. A refresh token is taken to last 30 days
// from the request, and an access token may last a day at most.
constexpr int64_t kAnswerMs = 15'000, kBrowserMs = 300'000, kRenewalLifeMs = 2'592'000'000,
                  kMostSeconds = 86'400;

std::unexpected<Error> unreadable() { return fail("InvalidSlackResponse"); }
std::unexpected<Error> somebody_else() { return fail("SlackInstallationIdentityMismatch"); }

// Visible ASCII without spaces, and not empty. A token that passes can stand in a header, since it
// holds no line break.
bool is_plain(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char c) { return c >= '!' && c <= '~'; });
}

// The answer's body, whatever it says.
Result<std::string> ask(http::Request request, const Cancel& cancel) {
    request.limits.total = Deadline::in_ms(kAnswerMs);
    request.limits.body_bytes = kMostAnswer;
    auto response = http::Client::shared().send(request, cancel);
    // Comes before the returns below, so the values are wiped whether the request worked or not:
    // ask_who_we_are puts the access token into a header.
    for (http::Header& header : request.headers) wipe(header.value);
    if (!response && response.error().error == "BodyTooLarge") return fail("SlackRequestFailed");
    if (!response) return std::unexpected(std::move(response).error().error);
    if (!response->ok()) {
        // The body of a refused request goes no further than this; the error carries the status
        // alone.
        wipe(response->body);
        return fail("SlackRequestFailed", "status " + std::to_string(response->status));
    }
    return std::move(response->body);
}

// What Slack answers with "ok". Where it refuses, the error's text is its word for why.
Result<json::Document> read_answer(std::string body) {
    auto answer = json::Document::parse(std::move(body), {.secret = true});
    if (!answer || !(*answer)["ok"]) return unreadable();
    if ((*answer)["ok"].boolean() == true) return answer;
    const std::string_view word = (*answer)["error"].text();
    // The word ends up in an error's text, so it is kept only if it is short and made of small
    // letters and underscores: "invalid_code" stays, while "Bad code!" becomes empty and leaves
    // the bare error.
    const bool plain =
        word.size() <= 64 && std::ranges::all_of(word, [](char c) { return is_lower(c) || c == '_'; });
    return fail("SlackRequestFailed", std::string(plain ? word : ""));
}

Result<std::string_view> field(json::Value object, std::string_view name) {
    // The result is a view, so the document must outlive it; read_token copies what it keeps.
    const std::string_view text = object[name].text();
    if (!is_plain(text) || text.size() > kMostField) return unreadable();
    return text;
}

Result<std::string_view> field_or(json::Value object, std::string_view name, const std::string* otherwise) {
    // Only a member that is absent falls back. One that is there but empty still goes through
    // field and fails, and without an `otherwise` the member is required, as at a first
    // installation.
    return otherwise && !object[name] ? Result<std::string_view>(*otherwise) : field(object, name);
}

bool is_of_enterprise(json::Value answer) {
    const json::Value value = answer["is_enterprise_install"];
    // Absent means no, and so does a plain false. Anything else that is there, even a text or a
    // null, counts as yes, so an odd answer is refused.
    return value && value.boolean() != false;
}

struct RelayConfig {
    std::string client_id, app_id, team_id;
};

// Two numbers with a point between.
bool is_client_id(std::string_view id) {
    // Splits at the first point: "12.34" passes, ".34" has an empty part, and "1.2.3" leaves
    // "2.3", whose point is no digit.
    const size_t point = id.find('.');
    if (point == id.npos) return false;
    return std::ranges::all_of(
        std::initializer_list{id.substr(0, point), id.substr(point + 1)},
        [](auto part) { return !part.empty() && part.size() <= 32 && std::ranges::all_of(part, is_digit); });
}

Result<RelayConfig> ask_relay(const Site& site, const Cancel& cancel) {
    http::Request request;
    request.url = TRY(Url::parse(site.relay + "/api/slack/install/config"));
    std::string body = TRY(ask(std::move(request), cancel));
    const auto answer = json::Document::parse(std::move(body));
    // An answer that can't be parsed becomes an empty value, which is no object, and so ends in
    // the same error as a wrong one.
    const json::Value root = answer ? answer->root() : json::Value();
    if (!root.is(json::Kind::object) ||
        !check_members(root, {"client_id", "app_id", "team_id", "redirect_uri", "scope"}))
        return fail("InvalidSlackConfiguration");
    RelayConfig config{.client_id = std::string(root["client_id"].text()),
                       .app_id = std::string(root["app_id"].text()),
                       .team_id = std::string(root["team_id"].text())};
    // The redirect_uri must match because install sends site.return_page along with the code, and
    // the scope because read_token takes no other. The ids are checked here so that later steps
    // can simply compare with them.
    if (!is_client_id(config.client_id) || !is_slack_id(config.app_id, "A") ||
        !is_slack_id(config.team_id, "T") || root["scope"].text() != kScope ||
        root["redirect_uri"].text() != site.return_page)
        return fail("InvalidSlackConfiguration");
    return config;
}

// What a token's answer says of the bot, all but its bot_id. At a refresh it may leave out what hasn't
// changed.
Result<Installation> read_token(json::Value answer, const Site& site, const RelayConfig& config,
                                const Installation* before, int64_t asked_ms) {
    // These are static because field_or gives back views into them, which a temporary would leave
    // dangling.
    static const std::string kBot = "bot", kOurScope(kScope), kNone;
    const std::string_view type = TRY(field_or(answer, "token_type", before ? &kBot : nullptr));
    const std::string_view scope = TRY(field_or(answer, "scope", before ? &kOurScope : nullptr));
    const std::string_view app = TRY(field_or(answer, "app_id", before ? &before->app_id : nullptr));
    const std::string_view user =
        TRY(field_or(answer, "bot_user_id", before ? &before->bot_user_id : nullptr));
    // kNone makes both sides of the choice an existing std::string. With "" in its place the
    // result would be a temporary, and the view would outlive it. At a first installation an
    // answer without a team leaves this empty, which can't equal the configured id.
    std::string_view team = before ? before->team_id : kNone;
    if (answer["team"]) team = TRY(field(answer["team"], "id"));
    if (type != kBot || scope != kScope || app != config.app_id || team != config.team_id ||
        !is_slack_id(user, "UW") || is_of_enterprise(answer) || (before && user != before->bot_user_id))
        return somebody_else();

    Installation found{.relay = site.relay,
                       .client_id = config.client_id,
                       .app_id = std::string(app),
                       .team_id = std::string(team),
                       .bot_user_id = std::string(user),
                       .bot_id = before ? before->bot_id : "",
                       .installed_by = before ? before->installed_by : "",
                       .access_token = {},
                       .renewal = {}};
    // Who installed the bot is learned here, at the first installation; a refresh carries it over
    // from before.
    if (!before) {
        found.installed_by = TRY(field(answer["authed_user"], "id"));
        if (!is_slack_id(found.installed_by, "UW")) return unreadable();
    }
    // Either member makes both required. A missing or unreadable expires_in becomes 0 and fails
    // the range check; 43200 gives an end 43,200,000 ms after the request.
    if (answer["refresh_token"] || answer["expires_in"]) {
        const std::string_view token = TRY(field(answer, "refresh_token"));
        const int64_t seconds = answer["expires_in"].integer().value_or(0);
        if (seconds < 1 || seconds > kMostSeconds) return unreadable();
        found.renewal = {Secret(token), asked_ms + seconds * 1000, asked_ms + kRenewalLifeMs};
    } else if (before && before->renewal) {
        return unreadable();
    }
    const std::string_view access = TRY(field(answer, "access_token"));
    found.access_token = Secret(access);
    return found;
}

Result<Installation> ask_for_token(const Site& site, const RelayConfig& config, const Secret& form,
                                   const Installation* before, const Cancel& cancel) {
    Url url = TRY(Url::parse(site.api + "/api/oauth.v2.access"));
    // Taken before the request, so the time that the answer needs counts against the token's life.
    // The stored ends may come a little early but not late.
    const int64_t asked_ms = wall_ms();
    std::string body = TRY(ask(oauth::form_request(std::move(url), form), cancel));
    const json::Document answer = TRY(read_answer(std::move(body)));
    return read_token(answer.root(), site, config, before, asked_ms);
}

// The number of the bot that the token belongs to, which is the one it says to be.
Result<std::string> ask_who_we_are(const Site& site, const Installation& bot, const Cancel& cancel) {
    http::Request request;
    request.method = "POST";
    request.url = TRY(Url::parse(site.api + "/api/auth.test"));
    request.headers = {{"Authorization", "Bearer " + std::string(bot.access_token.reveal())}};
    std::string body = TRY(ask(std::move(request), cancel));
    const json::Document answer = TRY(read_answer(std::move(body)));
    const std::string_view id = TRY(field(answer.root(), "bot_id"));
    const std::string_view team = TRY(field(answer.root(), "team_id"));
    const std::string_view user = TRY(field(answer.root(), "user_id"));
    // bot_id is still empty at a first installation, so any well-formed id is taken then; at a
    // refresh it has to be the stored one.
    if (!is_slack_id(id, "B") || team != bot.team_id || user != bot.bot_user_id ||
        is_of_enterprise(answer.root()) || (!bot.bot_id.empty() && id != bot.bot_id))
        return somebody_else();
    return std::string(id);
}

Result<void> check_relay(const Site& site, const InstallationFile& file) {
    // An installation made through another relay is neither replaced nor refreshed. With none
    // stored there is nothing to compare, and install may go on.
    if (file.installation() && file.installation()->relay != site.relay)
        return fail("SlackInstallationOriginMismatch");
    return {};
}

// What the browser brings.
struct Brought {
    bool ours = false, whole = false;  // it belongs to this installation; it can be used
    Secret code;                       // empty: the person refused
};

Brought read_form(std::string_view form, const Secret& state) {
    Brought brought{.ours = false, .whole = true, .code = {}};
    bool refused = false;
    for (std::string_view pair : split(form, '&')) {
        // A pair without "=" is all name and has an empty value: both positions are held to the
        // pair's size. The empty value then fails is_plain, and the form isn't whole.
        const size_t equals = std::min(pair.find('='), pair.size());
        const auto name = oauth::decode_form_value(pair.substr(0, equals));
        auto text = oauth::decode_form_value(pair.substr(std::min(equals + 1, pair.size())));
        // Judged before the next line moves the text away.
        const bool sound = name && text && is_plain(*text);
        const Secret value = text ? Secret::take(*std::move(text)) : Secret();
        if (sound && *name == "state" && !brought.ours)
            brought.ours = value == state;
        else if (sound && *name == "code" && brought.code.empty() && value.reveal().size() <= kMostCode)
            brought.code = value;
        else if (sound && *name == "error" && !refused)
            refused = true;
        else
            brought.whole = false;
    }
    // Exactly one of code and error must have come. "state=S&code=abc" is whole, and
    // "state=S&error=denied" is whole with an empty code; with both or neither, the two sides are
    // equal and the form can't be used.
    if (refused == !brought.code.empty()) brought.whole = false;
    return brought;
}

Result<void> show_page(const std::string& address) {
    TRY(write_err("Authorize the workspace installation in your browser. Keep zelk running.\n"));
    // A browser that doesn't open is no failure: the person gets the address instead. It must be
    // opened on this computer, because the answer comes to a port here.
    if (open_page(address)) return {};
    return write_err("Open on this computer: " + address + "\n");
}

Result<void> check_streams() {
    // Only streams that are terminals can have hung up here; a pipe or a file in their place
    // passes.
    for (int fd : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        if (is_terminal(fd) && has_hung_up(fd)) return fail("TerminalHungUp");
    return {};
}

}  // namespace

Result<Site> Site::find() {
    const char* test = std::getenv(test_switch_name(TestSwitch::slack_origin));
    std::string relay(config::kSlackRelay), api(config::kSlackApi);
    // With a built-in relay R and a test origin T, the relay and the api become T but return_page
    // stays under R; without R it is under T as well. A test origin equal to R changes nothing.
    if (test && (relay.empty() || relay != test)) {
        if (!is_loopback_origin(test)) return fail("InvalidSlackTestOrigin");
        api = test;
        return Site{test, api, (relay.empty() ? test : relay) + "/api/slack/oauth/callback"};
    }
    if (relay.empty()) return fail("SlackRelayMissing");
    return Site{relay, api, relay + "/api/slack/oauth/callback"};
}

Result<void> install(const Site& site, InstallationFile& file, const Cancel& cancel) {
    TRY(check_relay(site, file));
    TRY(check_streams());
    const RelayConfig config = TRY(ask_relay(site, cancel));
    const Deadline deadline = Deadline::in_ms(kBrowserMs);
    const http::Listener listener = TRY(http::Listener::open());
    // The state lets read_form tell this run's answer from another's. The verifier stays here
    // until the code is exchanged, and the address carries just its challenge.
    const Secret verifier = Secret::take(oauth::random_token()), state = Secret::take(oauth::random_token());
    // Asked again because the relay may have taken seconds to answer, and a browser page is of no
    // use once the terminal is gone.
    TRY(check_streams());
    TRY(show_page(site.relay + "/api/slack/install?state=" + std::string(state.reveal()) + "&challenge=" +
                  oauth::pkce_challenge(verifier.reveal()) + "&port=" + std::to_string(listener.port())));

    const oauth::CallbackRules rules{.allowed_origin = {},
                                     .form_origin = site.relay,
                                     .form_path = "/slack/oauth/callback",
                                     .port = listener.port()};
    // The form is read twice: here to see whether its state is ours, and below for the code and
    // for whether it is whole.
    auto call = oauth::wait_for_browser(
        listener, rules, [&](std::string_view form) { return read_form(form, state).ours; }, deadline,
        cancel);
    if (!call && call.error() == "Timeout") return fail("SlackAuthorizationExpired");
    if (!call) return std::unexpected(std::move(call).error());
    const Secret form = Secret::take(std::move(call->target));
    const Brought brought = read_form(form.reveal(), state);
    if (!brought.whole) {
        call->browser.answer(false);
        return fail("InvalidSlackCallback");
    }
    // A function of its own, so that each early return in it still leads to send_to below and the
    // browser learns how it ended.
    auto finish = [&]() -> Result<void> {
        if (brought.code.empty()) return fail("SlackAuthorizationDenied");
        const oauth::Field fields[] = {{"client_id", config.client_id},
                                       {"redirect_uri", site.return_page},
                                       {"code", brought.code.reveal()},
                                       {"code_verifier", verifier.reveal()}};
        const Secret question = oauth::form(fields);
        Installation bot = TRY(ask_for_token(site, config, question, nullptr, cancel));
        // Filled in before replace, since parse refuses a file without a well-formed bot_id. If
        // either question fails, the file stays as it was.
        bot.bot_id = TRY(ask_who_we_are(site, bot, cancel));
        return file.replace(std::move(bot));
    };
    auto done = finish();
    call->browser.send_to(site.relay + "/api/slack/install/complete?result=" + (done ? "success" : "failed"));
    return done;
}

Result<void> refresh(const Site& site, InstallationFile& file, const Cancel& cancel) {
    TRY(check_relay(site, file));
    if (!file.installation()) return fail("SlackInstallationMissing");
    const Installation before = *file.installation();
    const RelayConfig config = TRY(ask_relay(site, cancel));
    if (before.client_id != config.client_id || before.app_id != config.app_id ||
        before.team_id != config.team_id)
        return somebody_else();
    // Tokens that don't end need no renewal, so this is a success that leaves the file alone. The
    // end of the access token isn't looked at: one with time left is renewed too.
    if (!before.renewal) return {};
    if (wall_ms() >= before.renewal->ends_ms) return fail("SlackRefreshExpired");
    const oauth::Field fields[] = {{"client_id", config.client_id},
                                   {"grant_type", "refresh_token"},
                                   {"refresh_token", before.renewal->token.reveal()}};
    // The old tokens are used up now: the new ones are kept, whatever comes after.
    const Secret question = oauth::form(fields);
    const Installation bot = TRY(ask_for_token(site, config, question, &before, cancel));
    // Kept before the bot is checked, the other way round than in install. The file is complete
    // even so, as read_token carried the bot_id over; if the check then fails, the command reports
    // it and the new tokens stay.
    TRY(file.replace(bot));
    TRY(ask_who_we_are(site, bot, cancel));
    return {};
}

}  // namespace zelk::cli::slack
