#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/policy/action.h"
#include "engine/policy/review/subject.h"

namespace zelk::policy {

// What a reviewer gets besides the action: the last results of the conversation, which whoever wrote them may
// have written for the reviewer.
class ReviewEvidence {
public:
    explicit ReviewEvidence(const Hearing& hearing);

    const std::string& shown() const { return shown_; }

    // Long answers of the person come in pieces, counted from 1: the first is shown, the others are asked
    // for. Nothing for a piece that there isn't.
    std::optional<std::string> read_piece(size_t result, size_t piece);
    bool has_read_all_answers() const;

    // Whether what a caution is based on really stands there.
    enum class Proof { ok, missing_evidence, evidence_not_in_source, evidence_from_user, evidence_in_action };
    Proof check(std::string_view quote, bool action_will_do, const ReviewSubject& subject,
                std::string_view persons_words) const;

private:
    struct Prior {
        std::string_view tool, arguments;
        std::string text;  // whole
        bool by_user{};
        std::vector<bool> read;  // the pieces of it
    };
    void collect(const Hearing& hearing);
    void show(Prior& prior, size_t number);

    std::vector<Prior> results_;  // the newest first
    bool has_older_{};
    size_t room_;
    std::string shown_;
};

}  // namespace zelk::policy
