/*
 * Checks what a model that sees answers about images and writes the results as JSON for the model
 * that asked. An answer goes through read_evidence, which takes it whole or returns the first
 * error it meets, never a part. evidence_json writes records of any outcome, and failure_summary
 * condenses a list in which nothing was seen. Both take their words for failures from one table,
 * whose rows follow the order of the Outcome enumerators.
 */
#include "engine/agent/context/vision_evidence.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/contains.h"
#include "base/json/json.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/text/cut.h"

namespace zelk::agent {
namespace {

using Outcome = ImageEvidence::Outcome;

// The count is checked before any entry is read, so nine records fail as too many whatever their
// ids are.
constexpr size_t kMostEvidence = 8;

// code, message and suggestion go into the JSON, summary is what failure_summary returns. The
// views point at literals, so they may be handed out without a copy.
struct FailureWords {
    std::string_view code, message, suggestion, summary;
    bool retryable;
};
// By outcome, the first for `image_unavailable`.
constexpr FailureWords kFailures[] = {
    {"image_unavailable", "Vision could not safely load or verify this image.",
     "Explain the local image failure; do not retry the same snapshot unchanged.",
     "requested images were unavailable or failed verification", false},
    {"provider_response_invalid", "Vision received an invalid provider response after one retry.",
     "Try a later explicit Vision call if useful, or continue without visual claims.",
     "provider response stayed invalid after one retry", true},
    {"output_limit_exceeded", "", "Call Vision again with a narrower focus or fewer images.",
     "response exceeded the configured output budget", true},
    {"vision_unavailable", "Vision could not obtain a usable provider response.",
     "Retry later, change model or strategy, or continue without visual claims.",
     "Vision is unavailable right now", true},
    {"missing_provider_record", "Vision returned no record for this image.",
     "Call Vision again for only this image if its evidence is still needed.",
     "provider omitted every requested image", true}};
// seen is 0 and has no row, hence the minus one: image_unavailable is 1 and takes row 0,
// missing_provider_record is 5 and takes row 4. A new outcome needs its row at the same place, and
// seen must not be passed.
const FailureWords& words_of(Outcome outcome) { return kFailures[static_cast<size_t>(outcome) - 1]; }

// Some models put JSON into a fence all the same.
std::string_view without_fence(std::string_view answer) {
    constexpr std::string_view kOpen = "```json", kClose = "```";
    const std::string_view text = trim(answer);
    // The size is compared before the character after the opening is read. With a line break there
    // and the closing behind it, the text has at least 7 + 1 + 3 = 11 characters, so the length
    // computed below can't wrap.
    if (!text.starts_with(kOpen) || text.size() <= kOpen.size() || !text.ends_with(kClose) ||
        (text[kOpen.size()] != '\n' && text[kOpen.size()] != '\r'))
        return answer;
    return trim(text.substr(kOpen.size(), text.size() - kOpen.size() - kClose.size()));
}

// Texts read before a bad one stay in the vector; read_entry then drops the whole record. An empty
// array is fine.
bool read_texts(json::Value list, std::vector<std::string>& texts) {
    if (!list.is(json::Kind::array)) return false;
    for (json::Value text : list.items()) {
        if (!text.string()) return false;
        texts.emplace_back(text.text());
    }
    return true;
}

Result<ImageEvidence> read_entry(json::Value entry) {
    ImageEvidence evidence;
    const std::string_view status = entry["status"].text();
    if (status == "ok") {
        // The outcome keeps its zero value, seen. Exactly five members are wanted, so an extra one
        // is refused like a missing one, and so is a blank summary.
        evidence.summary = entry["summary"].text();
        if (entry.size() != 5 || trim(evidence.summary).empty() ||
            !read_texts(entry["visible_text"], evidence.visible_text) ||
            !read_texts(entry["details"], evidence.details))
            return fail("InvalidVisionResult");
    } else if (status == "failed" && entry.size() == 3 && entry["error"].text() == "vision_unavailable") {
        // The one failure a provider may report itself; another error text makes the answer
        // invalid.
        evidence.outcome = Outcome::vision_unavailable;
    } else {
        return fail("InvalidVisionResult");
    }
    // A missing id becomes 0 and is refused with zero and the negative ones. This has to come
    // before the cast, which would turn -1 into a huge valid-looking id.
    const int64_t id = entry["image_id"].integer().value_or(0);
    if (id < 1) return fail("InvalidImageId");
    evidence.image_id = static_cast<uint64_t>(id);
    return evidence;
}

}  // namespace

// Doubled braces are single ones after formatting. The count fills both limits: 2 gives
// "minItems":2,"maxItems":2. read_evidence is less strict and accepts fewer records than were
// asked for.
std::string evidence_schema(size_t images) {
    return fmt::format(
        R"({{"type":"object","properties":{{"images":{{"type":"array","minItems":{0},"maxItems":{0},"items":)"
        R"({{"anyOf":[{{"type":"object","properties":{{"image_id":{{"type":"integer"}},"status":)"
        R"({{"type":"string","enum":["ok"]}},"summary":{{"type":"string"}},"visible_text":{{"type":"array",)"
        R"("items":{{"type":"string"}}}},"details":{{"type":"array","items":{{"type":"string"}}}}}},"required":)"
        R"(["image_id","status","summary","visible_text","details"],"additionalProperties":false}},)"
        R"({{"type":"object","properties":{{"image_id":{{"type":"integer"}},"status":{{"type":"string","enum":)"
        R"(["failed"]}},"error":{{"type":"string","enum":["vision_unavailable"]}}}},"required":["image_id",)"
        R"("status","error"],"additionalProperties":false}}]}}}}}},"required":["images"],)"
        R"("additionalProperties":false}})",
        images);
}

Result<std::vector<ImageEvidence>> read_evidence(std::string_view answer, std::span<const uint64_t> asked) {
    const auto document = json::Document::parse(std::string(without_fence(answer)), {.max_depth = 64});
    if (!document) return fail("InvalidVisionJson");
    const json::Value images = (*document)["images"];
    if (document->root().size() != 1 || !images.is(json::Kind::array) || images.size() == 0)
        return fail("InvalidVisionResult");
    if (images.size() > kMostEvidence) return fail("TooManyProviderImages");
    std::vector<ImageEvidence> all;
    for (json::Value entry : images.items()) {
        ImageEvidence evidence = TRY(read_entry(entry));
        // Looked for before the id is compared with those asked, so an unasked id given twice
        // would already have failed the first time.
        if (contains(all, evidence.image_id, &ImageEvidence::image_id)) return fail("DuplicateImageId");
        if (!contains(asked, evidence.image_id)) return fail("unauthorized_image_id");
        all.push_back(std::move(evidence));
    }
    // In the order of the answer, which needn't be that of the ids asked.
    return all;
}

// The error is an object here but a plain string in a provider's answer, so failed records written
// by this can't be read back with read_evidence.
std::string evidence_json(const std::vector<ImageEvidence>& evidence) {
    std::string text;
    json::Writer out(text);
    out.begin_object().key("images").begin_array();
    for (const ImageEvidence& image : evidence) {
        const bool seen = image.outcome == Outcome::seen;
        out.begin_object().member("image_id", image.image_id).member("status", seen ? "ok" : "failed");
        if (seen) {
            out.member("summary", image.summary);
            write_texts(out, "visible_text", image.visible_text);
            write_texts(out, "details", image.details);
        } else {
            const FailureWords& words = words_of(image.outcome);
            out.key("error").begin_object().member("code", words.code);
            // This outcome has an empty message in the table because its text needs the numbers:
            // 900 observed and 800 allowed give "Vision produced 900 bytes; the configured budget
            // is 800 bytes."
            out.member("message",
                       image.outcome == Outcome::output_limit_exceeded
                           ? fmt::format("Vision produced {} bytes; the configured budget is {} bytes.",
                                         image.observed_bytes, image.allowed_bytes)
                           : std::string(words.message));
            out.member("retryable", words.retryable).member("suggestion", words.suggestion).end_object();
        }
        out.end_object();
    }
    out.end_array().end_object();
    return text;
}

std::string_view failure_summary(const std::vector<ImageEvidence>& evidence) {
    const Outcome first = evidence.empty() ? Outcome::seen : evidence.front().outcome;
    // One seen image is enough for an empty result, whatever happened to the others.
    if (contains(evidence, Outcome::seen, &ImageEvidence::outcome)) return {};
    // Two records with vision_unavailable give that row's summary; one of them beside an
    // image_unavailable gives the general sentence.
    const bool alike = std::ranges::all_of(evidence, [&](auto& each) { return each.outcome == first; });
    return alike ? words_of(first).summary
                 : "some images were unavailable and the remaining Vision requests failed";
}

}  // namespace zelk::agent
