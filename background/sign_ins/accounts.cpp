#include "background/sign_ins/accounts.h"

#include <algorithm>

#include "background/engine/engine_files.h"
#include "background/providers/providers.h"
#include "base/json/edit.h"
#include "base/json/writer.h"
#include "base/net/loopback_url.h"
#include "base/test_switches.h"
#include "base/text/interface_language.h"
#include "base/trace/trace.h"
#include "engine/config/service.h"

namespace zelk::background {
namespace {

constexpr int kMostPolls = 180;
constexpr int64_t kSlowerS = 5, kLongestS = 60;

// In whole seconds; what is no such number is as good as nothing.
int64_t interval_of(json::Value answer) {
    const auto told = answer["interval"].unsigned_();
    return !told ? 5 : *told < 3 ? 2 : int64_t(std::min<uint64_t>(*told, kLongestS));
}

Result<void> wait(int64_t seconds, const Cancel& cancel) {
    const bool stopped = cancel.wait(Deadline::in_ms(seconds * account_places().second_ms));
    return stopped ? fail("Cancelled", "Sign-in was cancelled"_t) : Result<void>();
}

Result<http::Response> post(const std::string& address, std::span<const oauth::Field> fields,
                            const DeviceSignIn& how, const Cancel& cancel) {
    const Secret form = oauth::form(fields);
    http::Request request = oauth::form_request(TRY(Url::parse(address)), form);
    request.headers.insert(request.headers.end(), how.headers.begin(), how.headers.end());
    return ask_account(request, how.unreachable, cancel);
}

}  // namespace

AccountPlaces account_places() {
    if (const std::string test(test_switch(TestSwitch::provider_accounts)); !test.empty()) {
        if (!check_loopback_url(test)) return {};
        return {.openrouter = test + "/openrouter",
                .kimi = test + "/kimi",
                .kimi_client = "zelk-test",
                .kimi_models = test + "/v1",
                .github = test + "/github",
                .github_api = test + "/github-api",
                .copilot_client = "zelk-test",
                .copilot_models = test + "/v1",
                .mimo = test + "/mimo",
                .second_ms = 10};
    }
    return {.openrouter = std::string(config::kOpenRouterOrigin),
            .kimi = std::string(config::kKimiIssuer),
            .kimi_client = std::string(config::kKimiClientId),
            .kimi_models = std::string(config::kKimiModels),
            .github = std::string(config::kGitHubOrigin),
            .github_api = std::string(config::kGitHubApiOrigin),
            .copilot_client = std::string(config::kCopilotClientId),
            .copilot_models = std::string(config::kCopilotModels),
            .mimo = std::string(config::kMiMoOrigin),
            .second_ms = 1000};
}

Result<http::Response> ask_account(const http::Request& request, Phrase unreachable, const Cancel& cancel) {
    auto answer = http::Client::shared().send(request, cancel);
    if (answer) return *std::move(answer);
    trace("auth", "{}: {}", request.url.host, answer.error().error.name);
    if (cancel.requested()) return fail("Cancelled", "Sign-in was cancelled"_t);
    return fail("AccountUnreachable", unreachable);
}

std::string chat_connection(std::string_view base_url, std::string_view auth, std::string_view models) {
    std::string connection;
    json::Writer(connection)
        .begin_object()
        .member("protocol", "openai-chat-completions")
        .member("base_url", base_url)
        .key("auth")
        .raw(auth)
        .member("tool_choice_mode", "send")
        .key("model_metadata")
        .raw(models)
        .end_object();
    return connection;
}

Result<void> connect_provider(const ConnectedProvider& provider) {
    const json::Document settings = read_engine_settings();
    const bool has_model = bool(settings["models"][provider.id]);
    std::string connection = provider.connection;
    if (const json::Value entry = settings["providers"][provider.id]; connection.empty() && entry) {
        // As the person has it, but for where its key comes from.
        auto kept = TRY(json::Editor::open(std::string(entry.raw())));
        (void)TRY(kept.set({"auth"}, key_command_auth(provider.id)));
        if (!provider.base_url.empty()) (void)TRY(kept.set({"base_url"}, json::quoted(provider.base_url)));
        connection = kept.text();
    }
    if (connection.empty()) {
        const KnownProvider* known = known_provider(provider.id);
        if (!known) return fail("UnknownProvider", "unknown provider");
        NewProvider added;
        added.id = provider.id;
        added.base_url = provider.base_url.empty() ? known->base_url : std::string_view(provider.base_url);
        added.model = has_model ? "" : known->model;
        added.key = provider.key;
        added.protocol = known->protocol();
        TRY(add_provider(added));
        return choose_provider(added.id);
    }
    TRY(save_connection(provider.id, std::move(connection), has_model ? "" : provider.model));
    return store_provider_key(provider.id, provider.key);
}

Result<json::Document> sign_in_by_code(const DeviceSignIn& how, const ShowStep& show, const Cancel& cancel) {
    std::vector<oauth::Field> fields{{"client_id", how.client_id}};
    if (!how.scope.empty()) fields.push_back({"scope", how.scope});
    const http::Response started = TRY(post(how.device, fields, how, cancel));
    auto device = json::Document::parse(started.body, {.secret = true});
    if (!device && !how.unreadable.empty()) return fail("InvalidOAuthResponse", how.unreadable);
    if (!device || !started.ok() || !(*device)["device_code"].string())
        return fail("SignInNotStarted", how.not_started);
    const Secret code((*device)["device_code"].text());
    int64_t interval = interval_of(device->root());

    SignInStep step{.address = how.page, .code = std::string((*device)["user_code"].text())};
    for (std::string_view name : {"verification_uri", "verification_uri_complete"})
        if (auto page = (*device)[name].string(); page && Url::parse(*page)) step.address = *page;
    show(step);

    fields = {{"client_id", how.client_id},
              {"device_code", code.reveal()},
              {"grant_type", "urn:ietf:params:oauth:grant-type:device_code"}};
    for (int polls = 0; polls < kMostPolls; ++polls) {
        TRY(wait(interval, cancel));
        const http::Response answer = TRY(post(how.token, fields, how, cancel));
        auto document = json::Document::parse(answer.body, {.secret = true});
        if (!document && !how.unreadable.empty()) return fail("InvalidOAuthResponse", how.unreadable);
        if (!document) continue;
        if ((*document)["access_token"].string()) return *std::move(document);
        const std::string_view error = (*document)["error"].text();
        if (error == "expired_token") return fail("ExpiredToken", "The code expired. Try again."_t);
        if (error == "access_denied") return fail("AccessDenied", "Sign-in was cancelled"_t);
        if (error == "slow_down") interval += kSlowerS;
    }
    return fail("LoginTimedOut", "Sign-in timed out"_t);
}

}  // namespace zelk::background
