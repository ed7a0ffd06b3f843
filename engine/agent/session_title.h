#pragma once
#include <string>
#include <string_view>

#include "engine/conversation/turn.h"
#include "engine/providers/provider.h"

namespace zelk::sessions {
class OpenSession;
}

namespace zelk::agent {

struct AgentSession;

// A greeting, or pictures without a word: the next prompt may name the session.
bool names_nothing(std::string_view prompt);
// Whether a model is to name the session after this prompt: one of its first, which says something.
bool wants_title(const AgentSession& session, std::string_view prompt);
// The one that the session began with: `prompt`, when none came before.
std::string opening_prompt(const AgentSession& session, std::string_view prompt);

// A title of a few words for a conversation, by a model: from the message that begins it, or from its latest
// ones. Takes fifteen seconds at the most. The errors of the provider; NoTitle when the answer holds none.
struct TitleRequest {
    ModelChoice model;  // of the session: its provider has a small model for this, or it is asked itself
    std::string text;
    bool latest{};
};
Result<std::string> suggest_title(providers::Provider& provider, const config::Settings& settings,
                                  const TitleRequest& request, const Cancel& cancel);

// What of a first prompt names its wish: without the blocks that editors put before it, and no more than a
// model needs. Empty: nothing does.
std::string_view title_source(std::string_view prompt);

// What a model's answer says as one plain line; empty when it says nothing.
std::string clean_title(std::string_view answer);

// What a person typed as a title, without the quotes around it. EmptyTitle, TitleTooLong (240 bytes are the
// most), InvalidTitle, MultilineTitle.
Result<std::string> checked_title(std::string_view typed);

// The latest messages, for a model that looks for a title; empty when there is nothing to name.
std::string title_excerpt(const History& history);

// Stores a model's title, unless the session has another one by now than its first prompt alone gives it.
Result<bool> store_suggested_title(sessions::OpenSession& session, std::string_view first_prompt,
                                   std::string_view title);

// Why suggest_title() failed, as the end of a sentence.
std::string_view why_no_title(const Error& error);
std::string_view title_failure(const Error& error);  // the same in a word, for reports: "transport_error"

}  // namespace zelk::agent
