#pragma once
#include <string>

#include "base/json/json.h"
#include "base/json/writer.h"
#include "engine/providers/account/usage.h"

// What the services tell, and what is kept of it, in the same form. Every member may be missing, and one that
// can't be meant counts as missing: a negative or endless number, a text of a kilobyte.
//
//   gateway    {"models":[{"model":"anthropic/claude-opus-5","requests":12,"input_tokens":…,
//              "output_tokens":…,"cache_read_tokens":…,"cache_write_tokens":…,"reasoning_tokens":…,
//              "errors":0,"spend":1.25,"timed_requests":12,"first_token_ms":…,"tokens_per_second":…}]}
//              The last two are sums of the requests' p90.
//   platform   {"budget":{"limit":100,"spent":12.5,"period":"monthly","resets_at_ms":…}}
//   chatgpt    {"plan":"plus","limits":[{"name":"all models","primary":{"seconds":18000,"used_percent":40,
//              "resets_at_ms":…},"secondary":{…}}],"credits":{"unlimited":false,"has_credits":true,
//              "balance":"5"},"spend_limit_reached":false,"activity":{"user":…,"as_of_day":20820,
//              "days":[{"day":20820,"tokens":…}],"lifetime_tokens":…,"peak_day_tokens":…,
//              "longest_chat_seconds":…,"streak_days":…,"best_streak_days":…,"chats":…,
//              "fast_mode_percent":…,"effort":"high","effort_percent":…},"breakdown":[{"day":20820,
//              "models":[{"name":…,"detail":…,"amount":…}],"surfaces":[…]}]}
//   grok       {"used_percent":42.5,"period":"weekly","resets_at_ms":…,"products":[{"name":…,
//              "used_percent":…}],"prepaid_cents":…,"on_demand_used_cents":…,"on_demand_cap_cents":…,
//              "settings":{"plan":…,"usage_page":…,"on_demand":true}}
//
// Days are counted from 1970, in UTC.
namespace zelk::providers {

std::string_view budget_word(Budget::Period period);

std::vector<ModelUsage> read_model_usage(json::Value models);
std::optional<Budget> read_budget(json::Value budget);
ChatGptUsage read_chatgpt_usage(json::Value document);
GrokUsage read_grok_usage(json::Value document);

void write_model_usage(json::Writer& out, const std::vector<ModelUsage>& models);
void write_budget(json::Writer& out, const Budget& budget);
void write_chatgpt_usage(json::Writer& out, const ChatGptUsage& usage);
void write_grok_usage(json::Writer& out, const GrokUsage& usage);

}  // namespace zelk::providers
