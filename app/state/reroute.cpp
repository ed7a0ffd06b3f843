/*
 * Moves a stuck turn to another model of the route. reroute checks a recovery report, adds a
 * notice to the transcript and asks the engine to change the task's model option. The reply
 * arrives later in a callback, which either takes over the engine's new options or turns that same
 * notice into a warning. The flag thread.rerouted keeps later reports from switching again.
 */
#include "app/state/reroute.h"

#include <algorithm>
#include <iterator>
#include <ranges>
#include <utility>

#include "app/state/backstage.h"
#include "app/state/engine_events.h"
#include "app/state/model_route.h"
#include "app/state/option_values.h"
#include "app/state/transcript.h"
#include "base/text/interface_language.h"

namespace zelk::app {
namespace {

// The pointer leads into thread.config_options and is good only until that list is replaced, as
// the reply in reroute does.
const ConfigOption* model_option(const ThreadState& thread) {
    const auto option = std::ranges::find(thread.config_options, "model", &ConfigOption::category);
    return option == thread.config_options.end() ? nullptr : &*option;
}

// The choices of the option are what the engine offers, and the route is matched against them. An
// empty string means that there is no model to go to.
std::string next_model(const App& app, const ConfigOption& option) {
    std::vector<std::string> offered;
    for (const ConfigChoice& choice : option.choices) offered.push_back(choice.value);
    return next_route_model(model_route(app.backstage->store), offered, {option.current_value});
}

// A value that is not among the choices is shown as it is.
std::string label_of(const ConfigOption& option, const std::string& value) {
    const auto choice = std::ranges::find(option.choices, value, &ConfigChoice::value);
    return choice == option.choices.end() ? value : choice->name;
}

// The trouble by its cause, in a word or two.
Phrase trouble(std::string_view cause) {
    constexpr std::pair<std::string_view, Phrase> kCauses[] = {
        {"offline", "it could not be reached"_t},
        {"dropped", "the connection broke off"_t},
        {"server", "the provider is unavailable"_t},
        {"rate_limited", "its rate limit is reached"_t},
        {"too_long", "the conversation is too long for it"_t},
        {"rejected", "the provider refused the request"_t},
        {"sign_in", "the sign-in has ended"_t},
        {"quota", "the credits are used up"_t},
        {"daily_limit", "its daily limit is reached"_t},
        {"content_filter", "its content filter stopped the answer"_t},
        {"unreadable", "its answer ended early"_t},
        {"refused", "the key was refused"_t},
        {"", "it does not answer"_t}};
    // An unknown cause takes the last row, because std::prev of the end is the row with the empty
    // cause. That row has to stay last.
    const auto found = std::ranges::find(kCauses, cause, &std::pair<std::string_view, Phrase>::first);
    return (found == std::end(kCauses) ? std::prev(found) : found)->second;
}

}  // namespace

bool has_other_model(const App& app, const ThreadState& thread) {
    const ConfigOption* option = model_option(thread);
    return option && app.backstage->store.flag("route_on") && !next_model(app, *option).empty();
}

void reroute(App& app, ThreadState& thread, json::Value recovery) {
    const std::string_view state = recovery["state"].text();
    // A second try may do where the first one failed. What a person would have to settle, none will.
    const bool is_stuck =
        state == "need_user" || (state == "waiting" && recovery["attempt"].unsigned_().value_or(0) > 1);
    const bool is_its_own = recovery["subagent"].text().empty();  // those keep their models
    // has_other_model stands last because it reads the store and works out the route. Its success
    // is also what allows model_option to be dereferenced below without another check.
    if (!thread.running || thread.rerouted || !is_stuck || !is_its_own || !has_other_model(app, thread))
        return;
    // Set before the engine is asked, so that a further report arriving before the reply can't
    // start a second switch. A failed request doesn't clear it.
    thread.rerouted = true;
    const ConfigOption& option = *model_option(thread);
    const std::string before = option.current_value, next = next_model(app, option);
    const std::string words =
        translate("{from} failed: {error}. Route switched to {to} and is trying again.",
                  {{"from", label_of(option, before)},
                   {"error", error_summary(translate(trouble(recovery["cause"].text())))},
                   {"to", label_of(option, next)}});
    // At once: the next model may have answered before the engine says that it has changed to it.
    add_item(thread, Notice{.severity = "info", .title = words, .detail = {}});
    // The words are captured by value, since the callback runs after this function has returned.
    // They also serve as the key by which it finds its notice again.
    ask_engine(app, thread, "session/set_config_option", set_option_params(thread.id, option.id, next),
               [words](App& state_now, ThreadState& asked, background::EngineConnection::Reply reply) {
                   if (!reply) {
                       // Items may have been added since, so the notice is searched by its title
                       // from the end, where the newest one is met first.
                       for (TranscriptItem& item : asked.items | std::views::reverse)
                           if (auto* notice = std::get_if<Notice>(&item); notice && notice->title == words) {
                               *notice = {.severity = "warning",
                                          .title = translate_if_known(reply.error().text),
                                          .detail = {}};
                               return;
                           }
                       return;
                   }
                   auto options = read_config_options((*reply)["result"]["configOptions"]);
                   // A reply without options keeps the list that the task had. The app's own copy
                   // follows only if this task is still the one on show.
                   if (!options.empty()) asked.config_options = std::move(options);
                   if (asked.id == state_now.current_thread_id)
                       state_now.config_options = asked.config_options;
               });
}

}  // namespace zelk::app
