#include "engine/policy/review/review_log.h"

#include <algorithm>
#include <atomic>

#include "base/sync/ring.h"
#include "base/text/cut.h"
#include "base/text/redaction/secrets.h"
#include "base/text/utf8.h"

namespace zelk::policy {
namespace {

constexpr size_t kRecent = 64, kHeld = 32, kMostAttempts = 16;

struct Log {
    Ring<ReviewNote> recent{kRecent}, held{kHeld};
    std::atomic<uint64_t> reviews{}, reused{};
    std::array<std::atomic<uint64_t>, 5> outcomes{};
};
Log& review_log() {
    static Log log;
    return log;
}

void keep_start(std::string& text, size_t bytes) { text = utf8_prefix(text, bytes); }

// Without secrets; of a longer text whole words.
void keep_words(std::string& text, size_t bytes) {
    text = redact_secrets(text);
    if (text.size() <= bytes) return;
    std::string_view kept = utf8_prefix(text, bytes);
    if (const size_t blank = kept.find_last_of(" \t\r\n"); blank != kept.npos) kept = kept.substr(0, blank);
    text = kept;
}

}  // namespace

void note_review(ReviewNote note) {
    note.action_bytes = note.action.size();
    note.rationale_bytes = note.rationale.size();
    keep_start(note.call_id, 96);
    keep_start(note.tool, 64);
    keep_start(note.reason, 48);
    // What a text of megabytes holds behind its start isn't kept, and needn't be looked through.
    keep_start(note.action, 4096);
    keep_words(note.action, 240);
    keep_words(note.rationale, 1024);
    ReviewAttempts& attempts = note.attempts;
    if (attempts.last.size() > kMostAttempts) {
        attempts.omitted += static_cast<unsigned>(attempts.last.size() - kMostAttempts);
        attempts.last.resize(kMostAttempts);
    }
    for (ReviewAttempt& attempt : attempts.last) keep_start(attempt.error, 40);

    Log& log = review_log();
    if (note.reused) {
        ++log.reused;
    } else {
        ++log.reviews;
        ++log.outcomes[static_cast<size_t>(note.outcome)];
    }
    if (note.outcome != ReviewNote::Outcome::clear) log.held.add(note);
    log.recent.add(std::move(note));
}

ReviewHistory review_history() {
    const Log& log = review_log();
    auto recent = log.recent.read();
    auto held = log.held.read();
    ReviewHistory history{.recent_is_all = recent.count == recent.entries.size(),
                          .held_is_all = held.count == held.entries.size()};
    history.recent = std::move(recent.entries);
    history.held = std::move(held.entries);
    history.reviews = log.reviews;
    history.reused = log.reused;
    for (size_t i = 0; i < history.outcomes.size(); ++i) history.outcomes[i] = log.outcomes[i];
    return history;
}

}  // namespace zelk::policy
