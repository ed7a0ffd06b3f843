#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "engine/extensions/mcp/connection/message.h"

// Finds out which generation of the protocol a server speaks. The newer one is asked first
// ("server/discover"); one that doesn't know it gets the older one's "initialize" at once. Many of the older
// ones end at any first message but "initialize": those are begun with it.
namespace zelk::extensions::mcp {

constexpr std::array<std::string_view, 1> kNewerVersions = {"2026-07-28"};
constexpr std::array<std::string_view, 3> kOlderVersions = {"2025-11-25", "2025-06-18", "2025-03-26"};
constexpr int64_t kProbeMs = 10'000;  // a server that says nothing for so long gets the other question

// Which of our versions a server named.
struct Offer {
    uint8_t newer{};  // a bit for each
    bool older{};
};

class Detector {  // events in, what is to be done out; no clock, no wire
public:
    struct Action {
        enum class Kind : uint8_t { discover, initialize, initialized, settled, failed } kind{};
        std::string_view
            text;  // discover: the version to ask with; settled: that; failed: the reason's label
    };
    using Actions = std::vector<Action>;

    Actions begin(bool older_first);
    // To "server/discover". `status` is HTTP's; 200 where there is none.
    Actions discovered(const Message& answer, int status);
    Actions discover_refused();  // it can't even be asked so
    Actions discover_quiet();    // kProbeMs passed
    // To "initialize".
    Actions initialized(const Message& answer);
    Actions initialize_failed();
    // A later request came back because of its version: another one, or the end.
    Actions version_refused(const Message& error);

    bool ready() const { return phase_ == Phase::newer || phase_ == Phase::older; }
    bool older() const { return phase_ == Phase::older || phase_ == Phase::initializing; }
    std::string_view version() const;

private:
    enum class Phase : uint8_t { idle, probing, initializing, newer, older, failed } phase_{};
    Actions probe(size_t version);
    Actions fall_back();
    Actions fail(std::string_view label);
    std::optional<size_t> pick(Offer offer) const;

    size_t version_ = 0;
    std::array<uint8_t, kNewerVersions.size()> tries_{};
    Offer offer_;
    bool answered_ = false;  // in a way that tells something
};

}  // namespace zelk::extensions::mcp
