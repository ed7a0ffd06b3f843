/*
 * Turns messages that stand in the person's place into what the transcript shows for them.
 * Subagent reports, monitor output and words of a parent agent become titled notices of tone info;
 * what fits none of these tests comes back unchanged as a prompt. The overload for steering
 * entries first rebuilds the message, may yield nothing, and then hands its content to the same
 * tests.
 */
#include "engine/tui/transcript/others_words.h"

#include "base/text/cut.h"
#include "base/text/take_start.h"
#include "engine/agent/conversation/injected_frames.h"

namespace zelk::tui {

namespace {

// Without what tells the model how to answer.
std::string_view for_people(std::string_view text) {
    constexpr std::string_view kFrom = "zelk: ", kHow = "Answer with the subagent tool";
    take_start(text, kFrom);
    return trim(text.substr(0, text.find(kHow)));
}

// Nobody named it: it goes by its own beginning. What commands print lies in a file as well.
bool is_reminder(const UserContent& content, const agent::SubagentWords& words) {
    // A name cut short with dots is compared without them: an agent "Check the bu..." fits a text
    // that begins with "Check the build".
    std::string_view name = words.agent;
    if (name.ends_with("...")) name.remove_suffix(3);
    return content.text.starts_with("Monitor") && !content.text.contains("\"output_file\":") &&
           words.text.starts_with(name);
}

}  // namespace

Block::Content words_of(const UserContent& content) {
    constexpr size_t kMost = 2000;
    if (auto words = agent::subagent_words(content.text)) {
        if (is_reminder(content, *words)) words->agent = "reminder";
        std::string text = words->outcome;
        if (!words->text.empty())
            text += (text.empty() ? "" : ": ") + cut_end(for_people(words->text), kMost);
        return Notice{.tone = Notice::Tone::info,
                      .title = std::move(words->agent),
                      .text = std::move(text),
                      .extra = {}};
    }
    // The first line is left out. Without a line break find gives npos, npos + 1 wraps to 0, and
    // the whole text stays.
    if (agent::is_untrusted_output(content.text))
        return Notice{
            .tone = Notice::Tone::info,
            .title = "monitor",
            .text = cut_end(trim(std::string_view(content.text).substr(content.text.find('\n') + 1)), kMost),
            .extra = {}};
    if (content.by == UserContent::By::parent)
        return Notice{.tone = Notice::Tone::info,
                      .title = "main",
                      .text = cut_end(trim(content.text), kMost),
                      .extra = {}};
    return content;
}

std::optional<Block::Content> words_of(const SteeringEntry& stored) {
    UserMessage message = agent::steering_message(stored);
    if (message.kind != UserMessage::Kind::steering) return std::nullopt;
    if (message.content.text == agent::resuming_message().content.text)
        return Notice{.title = "session", .text = "Resuming the interrupted request", .extra = {}};
    // The mark leads to the branch titled "main", unless one of the tests before it claims the
    // text.
    if (message.source == SteeringSource::parent_agent) message.content.by = UserContent::By::parent;
    return words_of(message.content);
}

}  // namespace zelk::tui
