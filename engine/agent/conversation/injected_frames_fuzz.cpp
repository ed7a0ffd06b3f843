/*
 * Feeds arbitrary bytes to the conversation frames, the reader of image evidence or the retry
 * machine, and requires what must hold whatever the bytes say. The first byte, modulo 3, picks one
 * of them and the rest is its input. Calls whose result is cast to void have nothing to compare;
 * they only have to return.
 */
#include <zlib.h>

#include <cstring>

#include "base/text/utf8.h"
#include "engine/agent/context/vision_evidence.h"
#include "engine/agent/conversation/injected_frames.h"
#include "engine/agent/retry/machine.h"
#include "tests/require.h"

using namespace zelk;
using namespace zelk::agent;

// A subagent's words are never anybody else's, whatever they say.
static void frame_words(const std::string& text) {
    for (const std::string& frame :
         {framed(SubagentMessage{.agent = "a", .child_id = "c", .text = text}, 64 << 10),
          framed(SubagentReport{.agent = "a", .child_id = "c", .output = text, .outcome = "completed"},
                 64 << 10)}) {
        // The first line break ends the header, and the second must be the frame's last byte. A
        // line break from the subagent's text that got through unescaped would fail this.
        require(is_untrusted_output(frame) && frame.find('\n', frame.find('\n') + 1) == frame.size() - 1);
        const auto words = subagent_words(frame);
        require(words && words->agent == "a");
    }
    (void)subagent_words(text);
    (void)typed_words(text);
    (void)injected_text(text);
    // Hook context must be recognized again by its frame, even when arbitrary text stands in both
    // its attributes and its body.
    for (const UserMessage& message :
         {steering_message({.text = text}), hook_context("event", text, text), resuming_message()})
        if (const auto stored = stored_steering(message))
            require(steering_message({.text = *stored}).kind == message.kind ||
                    message.kind == UserMessage::Kind::steering);
}

// What a model says of images that it was asked about. Both can be read again.
static void see(const std::string& text) {
    const uint64_t asked[] = {1, 2, 3};
    const auto evidence = read_evidence(text, asked);
    if (!evidence) return;
    // Evidence about an image that wasn't asked for must not be accepted.
    for (const ImageEvidence& image : *evidence) require(image.image_id >= 1 && image.image_id <= 3);
    (void)evidence_json(*evidence);
    (void)failure_summary(*evidence);
}

// A request's retries as an earlier process left them, with the sum that they need.
static void go_on(std::string_view bytes) {
    RetryCheckpoint checkpoint{};
    // Short input leaves the rest of the checkpoint zero. The sum covers the first 28 bytes and
    // replaces whatever the input had in the next four, so that changed bytes still reach the code
    // behind the check.
    std::copy_n(bytes.begin(), std::min(bytes.size(), checkpoint.size()), checkpoint.begin());
    const auto sum = static_cast<uint32_t>(::crc32(0, checkpoint.data(), 28));
    std::memcpy(&checkpoint[28], &sum, sizeof sum);
    RetryMachine machine;
    uint64_t now = 1;
    RetryStep step = machine.start({.checkpoint = checkpoint}, now);
    // Bytes beyond the checkpoint are events, one for each byte, with the clock moving on by 1000
    // each time.
    for (const char what : bytes.substr(std::min(bytes.size(), checkpoint.size()))) {
        if (step.checkpoint) require(step.checkpoint->size() == checkpoint.size());
        now += 1000;
        const auto kind = static_cast<TurnFailureKind>(1 + static_cast<uint8_t>(what) % 12);
        // The highest of the three bits wins: 97 is 64 + 32 + 1 and so a tick. With none of them
        // set it is a failure; byte 5 gives kind 6.
        step = what & 64   ? machine.tick(now)
               : what & 32 ? machine.user_continue(now)
               : what & 16 ? machine.sign_in_closed(now)
                           : machine.failed({.kind = kind}, now);
    }
}

// The first byte chooses whose words these are.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    const std::string_view bytes(reinterpret_cast<const char*>(data) + 1, size - 1);
    switch (data[0] % 3) {
        // Only the frames get repaired text; the other two take the bytes as they come.
        case 0: frame_words(to_valid_utf8(bytes)); break;
        case 1: see(std::string(bytes)); break;
        default: go_on(bytes);
    }
    return 0;
}
