/*
 * Keeps the last usage figures of a few accounts in one JSON file. Reading picks out a single
 * account and turns it into a KeptUsage; writing puts the given account first and copies the
 * others as they stand. The parts that services report go through the readers and writers of
 * documents.h, so file and answers share one form.
 */
#include "engine/providers/account/usage_cache.h"

#include "base/files/home.h"
#include "base/files/shared_file.h"
#include "engine/providers/account/documents.h"

namespace zelk::providers {
namespace {

constexpr std::string_view kName = "usage.json";
constexpr size_t kMostFileBytes = 16 << 20, kMostKept = 8;

// Missing numbers become 0 and missing lists stay empty. A fetched_at_ms of 0 is what the report
// takes for never fetched.
KeptUsage read_kept(json::Value value) {
    auto number = [](json::Value from) { return from.integer().value_or(0); };
    KeptUsage usage{.fetched_at_ms = number(value["fetched_at_ms"]),
                    .today = number(value["today"]["day"]),
                    .so_far = read_model_usage(value["today"]["models"]),
                    .budget = read_budget(value["budget"])};
    // Only an object counts. A missing part thus stays nullopt, which differs from a part that is
    // there but empty.
    if (json::Value days = value["finished"]; days.is(json::Kind::object))
        usage.finished = {number(days["until"]), read_model_usage(days["days_7"]),
                          read_model_usage(days["month"])};
    if (json::Value plan = value["chatgpt"]; plan.is(json::Kind::object))
        usage.chatgpt = read_chatgpt_usage(plan);
    if (json::Value plan = value["grok"]; plan.is(json::Kind::object)) usage.grok = read_grok_usage(plan);
    return usage;
}

// The names must match those in read_kept(): a member renamed on one side only is lost at the next
// reading, without an error. Absent parts are left out.
void write_kept(json::Writer& out, const KeptUsage& usage) {
    out.begin_object().member("fetched_at_ms", usage.fetched_at_ms);
    out.key("today").begin_object().member("day", usage.today).key("models");
    write_model_usage(out, usage.so_far);
    out.end_object();
    if (usage.finished) {
        out.key("finished").begin_object().member("until", usage.finished->until).key("days_7");
        write_model_usage(out, usage.finished->week);
        out.key("month");
        write_model_usage(out, usage.finished->month);
        out.end_object();
    }
    if (usage.budget) write_budget(out.key("budget"), *usage.budget);
    if (usage.chatgpt) write_chatgpt_usage(out.key("chatgpt"), *usage.chatgpt);
    if (usage.grok) write_grok_usage(out.key("grok"), *usage.grok);
    out.end_object();
}

}  // namespace

std::optional<KeptUsage> read_kept_usage(const std::string& account) {
    const auto state = open_state_folder(StateUse::read);
    if (!state || !*state) return {};
    auto text = read_file(*state, kName, kMostFileBytes, true);
    if (!text) return {};
    const auto file = json::Document::parse(std::move(*text));
    const json::Value kept = file ? (*file)["accounts"][account] : json::Value();
    // A file that doesn't parse and an account that isn't in it both end here, since neither gives
    // an object.
    if (!kept.is(json::Kind::object)) return {};
    return read_kept(kept);
}

// The newest stands first, so that the oldest account is the one that goes.
Result<void> keep_usage(const std::string& account, const KeptUsage& usage, const Cancel& cancel) {
    const Folder state = TRY(open_state_folder(StateUse::write));
    SharedFile file = TRY(SharedFile::open(state, kName, kMostFileBytes, cancel));
    const auto old = json::Document::parse(file.text());
    std::string text;
    json::Writer out(text);
    out.begin_object().key("accounts").begin_object();
    write_kept(out.key(account), usage);
    // Counts the account just written. With eight others in the file, seven are copied and the
    // last one goes. They are copied raw, without passing through KeptUsage.
    size_t kept = 1;
    if (old)
        for (json::Member member : (*old)["accounts"].members())
            if (member.key != account && kept++ < kMostKept) out.key(member.key).raw(member.value.raw());
    out.end_object().end_object();
    return file.replace(text + "\n");
}

}  // namespace zelk::providers
