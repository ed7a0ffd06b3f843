/*
 * Picks the line a pet says and boils the agent's answer down to a short plain text. A line comes
 * from a table by event and manner, or from the pet's own words. For a summary, the last words of
 * the turn are found, checked for secrets, stripped of markup line by line, joined and then cut.
 * Lengths are counted in characters, not bytes, so that no character is split.
 */
#include "app/pets/speech.h"

#include <algorithm>

#include "app/pets/pets.h"
#include "background/notes/secret_text.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "base/text/replace_all.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

// By event (a stroke has three lines), then by manner: cheerful, calm, cheeky, brief.
constexpr Phrase kLines[][4] = {
    {"All done!"_t, "That is finished."_t, "Done. You may clap."_t, "Done."_t},
    {"Hmm, that one got stuck."_t, "This did not work out."_t, "It broke. Not me, it."_t, "It failed."_t},
    {"Can I run this?"_t, "I need your OK first."_t, "Psst, permission please."_t, "OK to run?"_t},
    {"Quick question"_t, "Quick question"_t, "Quick question"_t, "Quick question"_t},
    {"Hehe, that tickles!"_t, "Hello."_t, "Careful with the hair."_t, "Hey."_t},
    {"Hi there!"_t, "That is nice."_t, "Again? Fine."_t, "Hm?"_t},
    {"More please!"_t, "I am here."_t, "I charge for that."_t, "Yes?"_t},
    {"I am up!"_t, "Good to see you."_t, "I was only resting my eyes."_t, "Awake."_t}};

// "[words](address)" reads "words".
std::string without_links(std::string_view line) {
    std::string plain;
    for (;;) {
        // Each search starts where the one before ended, and a miss is passed on to `close`. An
        // unfinished link therefore leaves the rest of the line as it is.
        const size_t open = line.find('['), middle = open == line.npos ? open : line.find("](", open),
                     close = middle == line.npos ? middle : line.find(')', middle);
        if (close == line.npos) return plain.append(line);
        plain.append(line.substr(0, open)).append(line.substr(open + 1, middle - open - 1));
        line.remove_prefix(close + 1);
    }
}

std::string plain_line(std::string_view line) {
    // A line of nothing but these signs gives npos; the minimum turns that into the whole length,
    // and the line becomes empty.
    line.remove_prefix(std::min(line.find_first_not_of("#> "), line.size()));
    // The blank is part of the test, so a line that begins with bold text is not taken for a list
    // item.
    if (line.starts_with("- ") || line.starts_with("* ")) line.remove_prefix(2);
    std::string plain(line);
    replace_all(plain, "**", "");
    replace_all(plain, "`", "");
    return without_links(plain);
}

// What ended the last turn: the last words of the agent, or an error.
std::string_view last_words(const std::vector<TranscriptItem>& items) {
    // Goes backwards and stops at the person's last message, so an older turn is not reported.
    // Blank messages are passed over. The result points into `items`.
    for (auto item = items.rbegin(); item != items.rend() && !std::holds_alternative<UserMessage>(*item);
         ++item) {
        if (const auto* error = std::get_if<ErrorNotice>(&*item)) return error->text;
        if (const auto* message = std::get_if<AgentMessage>(&*item);
            message && !trim_white_space(message->text).empty())
            return message->text;
    }
    return {};
}

}  // namespace

std::string pet_line(const PetRecord& pet, PetEvent event, uint64_t counter) {
    const auto line = [&](size_t row) { return translate(kLines[row][size_t(pet.tone)]); };
    // The three stroke lines fill rows 4 to 6, so the number of `wake`, 5, is not its row.
    if (event == PetEvent::wake) return line(7);
    if (event != PetEvent::poke) return line(size_t(event));
    // With an own line, the odd counters 1, 3 and 5 give rows 5, 4 and 6, so all three stroke
    // lines still get their turn.
    return counter % 2 == 0 && !pet.line.empty() ? pet.line : line(size_t(PetEvent::poke) + counter % 3);
}

std::string one_line_text(std::string_view text, size_t characters) {
    std::string line;
    size_t count = 0;
    bool blank = false;
    for (size_t at = 0; at < text.size() && count < characters;) {
        const Utf8Step step = utf8_step(text, at);
        const std::string_view piece = text.substr(at, step.size);
        at += step.size;
        // A blank is only noted here and written before the next visible character. That joins
        // runs into one and drops those at both ends of the text. It must come before the test for
        // control characters, which would swallow tabs and line breaks.
        if (step.valid && trim_white_space(piece).empty()) {
            blank = !line.empty();
            continue;
        }
        if (step.valid && (step.character < 0x20 || (step.character >= 0x7f && step.character <= 0x9f)))
            continue;
        if (std::exchange(blank, false)) {
            line += ' ';
            // The blank counts as well, so the limit has to be checked again before the character
            // is added.
            if (++count == characters) break;
        }
        line += step.valid ? piece : "\ufffd";
        ++count;
    }
    return line;
}

// The sign counts towards `characters`, which must be at least 1 when there is something to cut.
std::string shortened(std::string_view text, size_t characters) {
    if (count_characters(text) <= characters) return std::string(text);
    std::string_view kept = first_characters(text, characters - 1);  // without the blanks before the cut
    const std::string_view words = trim_white_space(kept);
    // Measured from the start of `kept`, so blanks at the front stay and those at the end go.
    kept = kept.substr(0, static_cast<size_t>(words.end() - kept.begin()));
    return std::string(kept) + "…";
}

std::string reply_summary(const std::vector<TranscriptItem>& items) {
    constexpr size_t kEnough = 240, kMost = 200;
    std::string_view text = last_words(items);
    text = text.substr(0, text.find("[[followups:"));
    // Looks at the whole answer before anything is cut, so a secret further down also keeps the
    // summary empty.
    if (background::looks_like_secret(text)) return {};
    std::string summary;
    bool in_code = false;
    for (std::string_view line : split(text, '\n')) {
        line = trim_white_space(line);
        if (line.starts_with("```")) in_code = !in_code;
        // The closing fence has already set `in_code` back to false, so fences need their own test
        // here.
        if (in_code || line.starts_with("```") || line.starts_with('|') || line.starts_with("![")) continue;
        const std::string plain = plain_line(line);
        if (plain.empty()) continue;
        summary.append(summary.empty() ? "" : " ").append(plain);
        // Stops only when there is more than the 200 that are kept, so the cut below always adds
        // its sign if lines were left out here.
        if (count_characters(summary) > kEnough) break;
    }
    return shortened(summary, kMost);
}

}  // namespace zelk::app
