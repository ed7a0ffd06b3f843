#include "engine/agent/turn/small_talk.h"

#include <algorithm>
#include <string>

#include "base/contains.h"
#include "base/text/cut.h"

namespace zelk::agent {
namespace {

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
constexpr std::string_view kWorkWords[] = {
    "fix",       "bug",     "code",    "file",     "files",  "run",        "build",    "test",    "tests",
    "edit",      "create",  "make",    "write",    "delete", "remove",     "check",    "search",  "read",
    "open",      "install", "deploy",  "git",      "commit", "push",       "pull",     "sql",     "api",
    "app",       "repo",    "project", "src",      "crew",   "folio",      "browser",  "screen",  "click",
    "summarize", "analyze", "explain", "refactor", "debug",  "implement",  "upgrade",  "update",  "add",
    "change",    "help",    "http",    "https",    "www",    "server",     "database", "error",   "crash",
    "compile",   "rust",    "zig",     "python",   "react",  "typescript", "script",   "command", "terminal",
    "shell",     "docker"};

// Lowercase words with one blank between them; other signs count for nothing.
std::string plain_words(std::string_view text) {
    std::string words;
    for (char c : lower_ascii(text)) {
        if ((c >= 'a' && c <= 'z') || (c >= '0' && c <= '9')) {
            words += c;
        } else if ((c == '-' || c == ' ' || (c >= '\t' && c <= '\r')) && !words.empty() &&
                   words.back() != ' ') {
            words += ' ';
        }
    }
    if (words.ends_with(' ')) words.pop_back();
    return words;
}

bool is_work(std::string_view words) {
    while (!words.empty()) {
        const size_t end = std::min(words.find(' '), words.size());
        if (contains(kWorkWords, words.substr(0, end))) return true;
        words.remove_prefix(std::min(end + 1, words.size()));
    }
    return false;
}

}  // namespace

bool is_small_talk(std::string_view prompt) {
    prompt = trim(prompt);
    if (prompt.size() > 80 || prompt.find_first_of("\n#$()/;<=>@[\\]`{|}") != std::string_view::npos)
        return false;
    const std::string words = plain_words(prompt);
    if (contains(kPhrases, words)) return true;
    const bool greets = words.starts_with("hi ") || words.starts_with("hey ") || words.starts_with("hello ");
    return greets && words.size() <= 48 && !is_work(words);
}

}  // namespace zelk::agent
