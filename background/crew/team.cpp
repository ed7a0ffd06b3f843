/*
 * Puts one question to several configured models at once and returns their answers as a single
 * JSON text. ask_team turns away prompts not worth a call, find_targets chooses from the engine
 * settings, and exchange makes one HTTP request per target. address_of, body_of, the headers in
 * exchange and answer_in each depend on the protocol, so a new protocol needs a place in all four.
 * A failed call becomes an error entry beside the other answers instead of failing the whole.
 */
#include "background/crew/team.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>
#include <vector>

#include "background/engine/engine_files.h"
#include "base/error_words.h"
#include "base/json/writer.h"
#include "base/net/http_client.h"
#include "base/process/environment.h"
#include "base/sync/at_once.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/letters.h"
#include "base/text/utf8.h"
#include "engine/config/provider_keys.h"

namespace zelk::background {
namespace {

using Protocol = ModelCallTarget::Protocol;

constexpr std::string_view kInstruction =
    "Be concise, accurate, and direct. Focus on the highest-leverage insight.";
constexpr int kMostTokens = 700;
constexpr std::chrono::seconds kLongest{35};
// The character limit is also written out in the sentence ask_team returns for a long prompt, so
// both change together. The byte limit, 4,194,304, is for a reply.
constexpr size_t kMostModels = 12, kMostCharacters = 8000, kMostBytes = 4 << 20;

// The base may be a root or the full endpoint, and what is there already isn't added twice: a base
// ending in "/v1" gets "/messages", a bare host gets "/v1/messages". The tests look at the end of
// the text, so they rely on find_targets having removed trailing slashes.
std::string address_of(const ModelCallTarget& target) {
    const std::string& base = target.base_url;
    switch (target.protocol) {
        case Protocol::chat_completions:
            return base.ends_with("/chat/completions") ? base : base + "/chat/completions";
        case Protocol::messages:
            if (base.ends_with("/messages")) return base;
            return base + (base.ends_with("/v1") ? "/messages" : "/v1/messages");
        case Protocol::generate_content: break;
    }
    // Here the model and the key travel in the address, which is why body_of writes no model for
    // this protocol and exchange sets no key header.
    return fmt::format("{}/models/{}:generateContent?key={}", base, target.model, percent_encode(target.key));
}

std::string body_of(const ModelCallTarget& target, std::string_view prompt) {
    std::string text;
    json::Writer out(text);
    out.begin_object();
    if (target.protocol == Protocol::generate_content) {
        out.key("contents").begin_array().begin_object().key("parts").begin_array().begin_object();
        // This body has no separate system text, so the instruction is put in front of the
        // question.
        out.member("text", fmt::format("Be concise and direct.\n\n{}", prompt));
        out.end_object().end_array().end_object().end_array();
        out.key("generationConfig").begin_object().member("maxOutputTokens", kMostTokens).end_object();
        out.end_object();
        return text;
    }
    const bool chat = target.protocol == Protocol::chat_completions;
    out.member("model", target.model);
    // The messages protocol takes the system text as a field of its own, while chat completions
    // takes it as the first message. Both get the same token limit, written at different places.
    if (!chat) out.member("max_tokens", kMostTokens).member("system", kInstruction);
    out.key("messages").begin_array();
    if (chat) out.begin_object().member("role", "system").member("content", kInstruction).end_object();
    out.begin_object().member("role", "user").member("content", prompt).end_object().end_array();
    if (chat) out.member("max_tokens", kMostTokens);
    out.end_object();
    return text;
}

std::string answer_in(json::Value reply, Protocol protocol) {
    if (protocol == Protocol::chat_completions)
        return std::string(reply["choices"][0]["message"]["content"].text());
    if (protocol == Protocol::generate_content)
        return std::string(reply["candidates"][0]["content"]["parts"][0]["text"].text());
    // A reply may consist of several blocks, and some carry no text. Those are skipped and the
    // rest joined by line breaks. If nothing is left, exchange reports it as an error.
    std::vector<std::string> texts;
    for (json::Value block : reply["content"].items())
        if (block["text"].string()) texts.emplace_back(block["text"].text());
    return join(texts, "\n");
}

struct Reply {
    // exchange fills one of the two. ask_model_once reads an empty error as success, so each
    // failure must put words there.
    std::string answer, error;
};
Reply exchange(const ModelCallTarget& target, std::string_view prompt, const Cancel& stop) {
    auto url = Url::parse(address_of(target));
    if (!url) return {{}, error_notice(url.error().name)};
    const std::string body = body_of(target, prompt);
    http::Request request;
    request.method = "POST";
    request.url = *std::move(url);
    request.headers = {{"Content-Type", "application/json"}};
    // Without a key no header is sent at all. That is the case of a server on this machine, which
    // find_targets admits without one.
    if (!target.key.empty() && target.protocol == Protocol::chat_completions)
        request.headers.push_back({"Authorization", "Bearer " + target.key});
    if (!target.key.empty() && target.protocol == Protocol::messages) {
        request.headers.push_back({"x-api-key", target.key});
        request.headers.push_back({"anthropic-version", "2023-06-01"});
    }
    request.body = body;
    request.limits.total = Deadline::in(kLongest);
    request.limits.body_bytes = kMostBytes;
    auto response = http::Client::shared().send(request, stop);
    if (!response) return {{}, error_notice(response.error().error.name)};
    auto reply = json::Document::parse(std::move(response->body));
    if (!reply) return {{}, error_notice(reply.error().name)};
    // Looked for before the answer, so that the provider's own explanation is passed on instead of
    // the general words for an empty text.
    if (auto message = (*reply)["error"]["message"].string()) return {{}, std::string(*message)};
    std::string answer(trim_white_space(answer_in(reply->root(), target.protocol)));
    if (answer.empty()) return {{}, "Provider returned no text"};
    return {std::move(answer), {}};
}

// Whom to ask

Protocol protocol_of(std::string_view provider, std::string_view protocol, std::string_view base_url) {
    // What the settings say about the protocol goes first, then the provider's id and address. An
    // entry named "gemini" whose protocol says "anthropic" is thus called with messages. Whatever
    // is not recognised is taken for chat completions.
    const std::string said = lower_ascii(protocol), id = lower_ascii(provider), base = lower_ascii(base_url);
    if (said.contains("anthropic")) return Protocol::messages;
    if (said.contains("gemini") || said.contains("google")) return Protocol::generate_content;
    if (id == "anthropic" || base.contains("api.anthropic.com")) return Protocol::messages;
    if (id == "gemini" || id == "google" || base.contains("generativelanguage.googleapis.com"))
        return Protocol::generate_content;
    return Protocol::chat_completions;
}

std::string key_for(std::string_view provider, json::Value connection) {
    // A stored key goes before the environment. The mark for a signed-in account is no key that
    // could be sent, so it gives an empty one, and the environment is not asked then.
    if (const Secret key = config::stored_provider_key(provider); !key.reveal().empty())
        return key.reveal() == config::kSignedIn ? std::string() : std::string(key.reveal());
    const std::string variable(connection["auth"]["env"].text());
    return variable.empty() ? "" : std::string(environment_variable(variable.c_str()));
}

// Decides who may be asked without a key. An address that can't be parsed counts as elsewhere.
bool is_here(std::string_view base_url) {
    const auto url = Url::parse(base_url);
    return url && is_loopback_host(url->host);
}

// Goes through the providers in the order of the settings, each with the one model set for it, and
// stops at most. Entries without an address, a model or a needed key are passed over and don't use
// up a place.
std::vector<ModelCallTarget> find_targets(const std::vector<std::string>& wanted, size_t most) {
    std::vector<ModelCallTarget> found;
    const json::Document settings = read_engine_settings();
    for (auto [id, connection] : settings["providers"].members()) {
        if (found.size() == most) break;
        std::string base(connection["base_url"].text());
        const std::string model(settings["models"][id].text());
        if (base.empty() || model.empty()) continue;
        const std::string label = fmt::format("{}/{}", id, model);
        // A name may be the provider, the model or both as "provider/model". With no names every
        // provider qualifies.
        const bool is_wanted = wanted.empty() || std::ranges::any_of(wanted, [&](const std::string& name) {
                                   return equal_ignoring_case(name, id) || equal_ignoring_case(name, model) ||
                                          equal_ignoring_case(name, label);
                               });
        if (!is_wanted) continue;
        std::string key = key_for(id, connection);
        if (key.empty() && !is_here(base)) continue;
        while (base.ends_with('/')) base.pop_back();
        // Two entries with the same address and model would give the same voice twice, so the
        // first one stands. The slashes are removed before this, or "host/" and "host" would count
        // as two.
        if (std::ranges::any_of(found, [&](const ModelCallTarget& other) {
                return other.base_url == base && other.model == model;
            }))
            continue;
        const Protocol protocol = protocol_of(id, connection["protocol"].text(), base);
        found.push_back({label, std::move(base), model, std::move(key), protocol});
    }
    return found;
}

// Keeps word characters and white space, so "Hi!!" becomes "hi" and is caught. The whole text must
// match: "hi, fix this" is a real question.
bool is_small_talk(std::string_view prompt) {
    std::string words;
    for (size_t at = 0; at < prompt.size();) {
        const Utf8Step step = utf8_step(prompt, at);
        const std::string_view letter = prompt.substr(at, step.size);
        if (is_word_character(step.character) || trim_white_space(letter).empty()) words += letter;
        at += step.size;
    }
    return is_one_of(trim_white_space(lower_ascii(words)),
                     {"hi", "yo", "ok", "hey", "sup", "okay", "hello", "thanks", "hi there", "thank you",
                      "hey there", "hello there", "good morning", "good evening"});
}

// {"model":…,"ok":true,"answer":…}, or why there is none.
std::string ask_model_once(const ModelCallTarget& target, std::string_view prompt, const Cancel& stop) {
    const Reply reply = exchange(target, prompt, stop);
    std::string text;
    json::Writer out(text);
    out.begin_object().member("model", target.label).member("ok", reply.error.empty());
    reply.error.empty() ? out.member("answer", reply.answer) : out.member("error", reply.error);
    out.end_object();
    return text;
}

}  // namespace

std::string ask_team(json::Value input, const AppStore& store, const Cancel& stop) {
    if (!store.flag("agent_team")) return "Agent Team is turned off in Settings -> Agent & Runtime.";
    const std::string_view prompt = input["prompt"].text();
    if (trim_white_space(prompt).empty() || is_small_talk(prompt))
        return "No consultation needed. Reply directly.";
    if (count_characters(prompt) > kMostCharacters)
        return "Send a focused question under 8,000 characters with only the relevant evidence.";
    std::vector<std::string> wanted;
    std::set<std::string> distinct;
    for (json::Value name : input["models"].items()) {
        if (!name.string()) continue;
        wanted.emplace_back(name.text());
        // Counts names without regard to case or outer blanks, so that a repeated name doesn't
        // make room for another model.
        if (const auto bare = trim_white_space(name.text()); !bare.empty())
            distinct.insert(lower_ascii(bare));
    }
    // Without a usable name the limit is 1, so one model is asked and not all. The names "a", "A"
    // and "b" allow two, and twenty different ones allow twelve.
    const std::vector<ModelCallTarget> targets =
        find_targets(wanted, std::clamp<size_t>(distinct.size(), 1, kMostModels));
    if (targets.empty())
        return "No configured AI models are available for Agent Team. Add providers in Settings -> "
               "Providers.";
    // Sized before the calls start, so that each writes to its own place without a lock and the
    // answers keep the order of the targets. The join below relies on at_once returning after all
    // calls have ended.
    std::vector<std::string> answers(targets.size());
    at_once(targets.size(), "team", [&](size_t i) { answers[i] = ask_model_once(targets[i], prompt, stop); });
    // Each answer is a finished JSON object already, so they are joined as they are; writing them
    // as strings would escape them a second time.
    return fmt::format(R"({{"consulted":{},"responses":[{}]}})", answers.size(), join(answers, ","));
}

}  // namespace zelk::background
