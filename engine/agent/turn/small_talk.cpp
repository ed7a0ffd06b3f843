/*
 * Decides whether a prompt is nothing but a short greeting, thanks or assent. is_small_talk first
 * turns away what is too long, holds a sign common in code or paths, or has bytes beyond ASCII.
 * What is left goes through plain_words, and the result must equal one entry of kPhrases as a
 * whole. No state is kept between calls.
 */
#include "engine/agent/turn/small_talk.h"

#include <algorithm>
#include <string>

#include "base/contains.h"
#include "base/text/cut.h"

namespace zelk::agent {
namespace {

// Entries are compared with what plain_words returns, so each must be written in that form:
// lowercase, no apostrophes, single blanks. An entry "what's up" could not match, since the typed
// text arrives as "whats up".
constexpr std::string_view kPhrases[] = {"hi",
                                         "hey",
                                         "hello",
                                         "yo",
                                         "sup",
                                         "hola",
                                         "bonjour",
                                         "salut",
                                         "salam",
                                         "marhaba",
                                         "hi there",
                                         "hey there",
                                         "hello there",
                                         "hi zelk",
                                         "hey zelk",
                                         "hello zelk",
                                         "good morning",
                                         "good afternoon",
                                         "good evening",
                                         "good night",
                                         "gm",
                                         "gn",
                                         "how are you",
                                         "how are you doing",
                                         "how r u",
                                         "whats up",
                                         "what is up",
                                         "hows it going",
                                         "how is it going",
                                         "thanks",
                                         "thank you",
                                         "thank you so much",
                                         "thx",
                                         "ty",
                                         "ok",
                                         "okay",
                                         "k",
                                         "cool",
                                         "nice",
                                         "great",
                                         "awesome",
                                         "got it",
                                         "sounds good",
                                         "makes sense",
                                         "are you there",
                                         "u there",
                                         "you there",
                                         "bye",
                                         "goodbye",
                                         "see ya",
                                         "see you"};

// Lowercase words with one blank between them; other signs count for nothing.
std::string plain_words(std::string_view text) {
    std::string words;
    // "Hey -- there!" becomes "hey there": the first blank is added, the hyphens and the second
    // blank find one already there, and the exclamation mark falls away.
    for (char c : lower_ascii(text)) {
        // Digits stay, so that "ok 2" remains different from "ok".
        if ((c >= 'a' && c <= 'z') || (c >= '0' && c <= '9')) {
            words += c;
        } else if ((c == '-' || c == ' ' || (c >= '\t' && c <= '\r')) && !words.empty() &&
                   words.back() != ' ') {
            words += ' ';
        }
    }
    // At most one blank can end the text, as in "thanks !", so one removal is enough.
    if (words.ends_with(' ')) words.pop_back();
    return words;
}

}  // namespace

bool is_small_talk(std::string_view prompt) {
    prompt = trim(prompt);
    // The length is in bytes after trimming: 80 pass, 81 don't. The signs must be looked for in
    // the raw prompt, because plain_words would drop them and turn "ok #" into "ok".
    if (prompt.size() > 80 || prompt.find_first_of("\n#$()/;<=>@[\\]`{|}") != std::string_view::npos)
        return false;
    // Behind "ok" there may be a wish in another writing.
    const bool ascii =
        std::ranges::none_of(prompt, [](char c) { return static_cast<unsigned char>(c) >= 0x80; });
    // "thanks, now fix it" becomes "thanks now fix it" and fails. A prompt of mere punctuation
    // gives an empty text, which is no entry either.
    return ascii && contains(kPhrases, plain_words(prompt));
}

}  // namespace zelk::agent
