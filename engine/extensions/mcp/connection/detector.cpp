/*
 * A state machine for agreeing on a protocol version: each event method checks phase_, moves it on
 * and returns the actions the caller has to carry out, or an empty list when the event doesn't fit
 * the phase. Probing leads to a settled newer version, to the older handshake or to failure; a
 * failed handshake can lead back to probing. version_ is an index into the newer or the older list
 * depending on phase_, so the two have to change together. tries_ counts the uses of each newer
 * version and keeps the back and forth finite.
 */
#include "engine/extensions/mcp/connection/detector.h"

#include <algorithm>

namespace zelk::extensions::mcp {
namespace {

using Next = Detector::Action::Kind;
constexpr int64_t kUnsupportedVersion = -32022, kOtherCapabilities = -32021, kBadHeaders = -32020,
                  kMethodUnknown = -32601;

Offer read_versions(json::Value list) {
    Offer offer;
    for (json::Value item : list.items()) {
        // Bit i stands for kNewerVersions[i], so "2026-07-28" gives newer == 1. The uint8_t has
        // room for eight versions.
        for (size_t i = 0; i < kNewerVersions.size(); ++i)
            if (item.text() == kNewerVersions[i]) offer.newer |= static_cast<uint8_t>(1u << i);
        offer.older |= std::ranges::find(kOlderVersions, item.text()) != kOlderVersions.end();
    }
    return offer;
}

bool names_newer(const Message& error) {
    const auto code = error.body["code"].integer();
    // The code alone is enough; failing that, a newer version in the supported list, or one quoted
    // anywhere in the message text.
    if (code == kUnsupportedVersion || code == kOtherCapabilities || code == kBadHeaders) return true;
    if (read_versions(error.body["data"]["supported"]).newer) return true;
    return std::ranges::any_of(kNewerVersions, [&](std::string_view version) {
        return error.body["message"].text().find(version) != std::string_view::npos;
    });
}

}  // namespace

std::string_view Detector::version() const {
    // While initializing, version_ is 0 and this already gives the first older version, before the
    // server has agreed to it. Idle, probing and failed give an empty text.
    return phase_ == Phase::newer ? kNewerVersions[version_] : older() ? kOlderVersions[version_] : "";
}

Detector::Actions Detector::probe(size_t version) {
    phase_ = Phase::probing;
    version_ = version;
    ++tries_[version];
    return {{Next::discover, kNewerVersions[version]}};
}

Detector::Actions Detector::fall_back() {
    phase_ = Phase::initializing;
    version_ = 0;
    return {{Next::initialize, {}}};
}

Detector::Actions Detector::fail(std::string_view label) {
    phase_ = Phase::failed;
    return {{Next::failed, label}};
}

// One not tried yet, or once more the only one there is.
std::optional<size_t> Detector::pick(Offer offer) const {
    // Untried versions come first, in list order. With one version probed once, tries_[0] is 1:
    // the loop finds nothing, the check below allows it again, and the second use makes it 2,
    // after which the same offer yields nullopt.
    for (size_t i = 0; i < tries_.size(); ++i)
        if ((offer.newer >> i & 1) && tries_[i] == 0) return i;
    if ((offer.newer >> version_ & 1) && phase_ != Phase::initializing && tries_[version_] == 1)
        return version_;
    return std::nullopt;
}

Detector::Actions Detector::begin(bool older_first) { return older_first ? fall_back() : probe(0); }

Detector::Actions Detector::discovered(const Message& answer, int status) {
    if (phase_ != Phase::probing) return {};
    if (answer.kind == Message::Kind::result) {
        const json::Value versions = answer.body["supportedVersions"];
        // A result without a version array tells nothing, so it is handled like a refusal and
        // answered_ stays as it was.
        if (!versions.is(json::Kind::array)) return discover_refused();
        offer_ = read_versions(versions);
        answered_ = true;
        if (offer_.newer) {
            // The lowest set bit is the earliest entry in kNewerVersions. __builtin_ctz is
            // undefined for 0, so the check above has to come first.
            version_ = static_cast<size_t>(__builtin_ctz(offer_.newer));
            phase_ = Phase::newer;
            return {{Next::settled, version()}};
        }
        return offer_.older ? fall_back() : fail("no_shared_version");
    }
    const auto code = answer.body["code"].integer();
    if (status == 404 && code == kMethodUnknown) {  // it speaks the version, and has no need to be asked
        phase_ = Phase::newer;
        return {{Next::settled, version()}};
    }
    if (code == kOtherCapabilities || code == kBadHeaders) return fail("rejected");
    if (code != kUnsupportedVersion) return discover_refused();
    offer_ = read_versions(answer.body["data"]["supported"]);
    answered_ = true;
    if (auto next = pick(offer_)) return probe(*next);
    return offer_.older ? fall_back() : fail("no_shared_version");
}

Detector::Actions Detector::discover_refused() {
    if (phase_ != Phase::probing) return {};
    // Without a telling answer so far, "initialize" is still worth trying. Once there was one that
    // named no older version, or "initialize" itself was refused in favour of a newer one, falling
    // back would only go in circles.
    return answered_ && !offer_.older ? fail("went_quiet") : fall_back();
}

Detector::Actions Detector::discover_quiet() { return discover_refused(); }

Detector::Actions Detector::initialized(const Message& answer) {
    if (phase_ != Phase::initializing) return {};
    if (answer.kind == Message::Kind::error) {
        // The bound on tries_[0] ends the loop between the two questions: after two probes, an
        // error that names a newer version is final.
        if (names_newer(answer) && tries_[0] <= 1) {
            answered_ = true;
            return probe(0);
        }
        return fail("initialize_failed");
    }
    const auto* chosen = std::ranges::find(kOlderVersions, answer.body["protocolVersion"].text());
    if (chosen == kOlderVersions.end()) return fail("unsupported_version");
    // Both fields are set before version() is called below, since it picks its list by phase_. The
    // caller gets initialized ahead of settled.
    phase_ = Phase::older;
    version_ = static_cast<size_t>(chosen - kOlderVersions.begin());
    return {{Next::initialized, {}}, {Next::settled, version()}};
}

Detector::Actions Detector::initialize_failed() {
    return phase_ == Phase::initializing ? fail("initialize_failed") : Actions{};
}

Detector::Actions Detector::version_refused(const Message& error) {
    if (phase_ != Phase::newer) return {};
    auto next = pick(read_versions(error.body["data"]["supported"]));
    if (!next) return fail("no_shared_version");
    // The switch counts as a try although no new probe is sent. A version settled on its first
    // probe can therefore be named again once; the next refusal fails. An older version in the
    // offer doesn't lead to a fallback here.
    ++tries_[*next];
    version_ = *next;
    return {{Next::settled, version()}};
}

}  // namespace zelk::extensions::mcp
