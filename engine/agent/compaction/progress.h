#pragma once
#include <functional>
#include <set>
#include <string>
#include <string_view>

namespace zelk::agent {

// How far a model has come with its notes, told from their lines while they stream. The percentage only
// grows.
class NotesProgress {
public:
    explicit NotesProgress(std::function<void(unsigned percent)> tell) : tell_(std::move(tell)) {}

    // Of all that is to be noted in one compaction.
    void expect(uint64_t calls, bool earlier);
    // Another answer begins: to notes on these calls. The headings stand in the last one.
    void begin(uint64_t first_call, uint64_t last_call, bool last_answer);
    void take(std::string_view text);

private:
    void read_line(bool whole);

    std::function<void(unsigned)> tell_;
    uint64_t calls_{}, headings_ = 5;
    uint64_t first_{}, last_{};
    bool counts_headings_{};
    std::set<uint64_t> noted_;
    std::set<int> seen_;
    std::string line_;
    bool known_{};  // what the line is about
    unsigned percent_{};
};

}  // namespace zelk::agent
