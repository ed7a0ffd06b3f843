#include "base/text/script.h"

#include <algorithm>
#include <array>
#include <string>

#include "base/contains.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "base/text/utf8.h"

namespace zelk {
namespace {

enum Letters {
    kLatin,
    kCyrillic,
    kArabic,
    kHebrew,
    kDevanagari,
    kThai,
    kGreek,
    kHangul,
    kKana,
    kHan,
    kKinds
};
using Counts = std::array<uint64_t, kKinds>;

struct Range {
    char32_t first, last;
    Letters kind;
};
constexpr Range kRanges[] = {
    {'A', 'Z', kLatin},        {'a', 'z', kLatin},          {0xC0, 0xD6, kLatin},
    {0xD8, 0xF6, kLatin},      {0xF8, 0x24F, kLatin},       {0x370, 0x3FF, kGreek},
    {0x400, 0x52F, kCyrillic}, {0x590, 0x5FF, kHebrew},     {0x600, 0x6FF, kArabic},
    {0x750, 0x77F, kArabic},   {0x8A0, 0x8FF, kArabic},     {0x900, 0x97F, kDevanagari},
    {0xE00, 0xE7F, kThai},     {0x1100, 0x11FF, kHangul},   {0x1E00, 0x1EFF, kLatin},
    {0x1F00, 0x1FFF, kGreek},  {0x2DE0, 0x2DFF, kCyrillic}, {0x3040, 0x30FF, kKana},
    {0x3130, 0x318F, kHangul}, {0x31F0, 0x31FF, kKana},     {0x3400, 0x4DBF, kHan},
    {0x4E00, 0x9FFF, kHan},    {0xA640, 0xA69F, kCyrillic}, {0xA8E0, 0xA8FF, kDevanagari},
    {0xA960, 0xA97F, kHangul}, {0xAC00, 0xD7FF, kHangul},   {0xF900, 0xFAFF, kHan},
    {0xFB50, 0xFDFF, kArabic}, {0xFE70, 0xFEFF, kArabic},   {0xFF66, 0xFF9F, kKana},
    {0x20000, 0x2A6DF, kHan},  {0x2A700, 0x2CEAF, kHan}};

Letters kind_of(char32_t character) {  // kKinds: none of them
    auto range = std::ranges::lower_bound(kRanges, character, {}, &Range::last);
    return range != std::end(kRanges) && range->first <= character ? range->kind : kKinds;
}

void count(Counts& counts, char32_t character) {
    if (const Letters kind = kind_of(character); kind != kKinds) ++counts[kind];
}

ScriptShare winner(const Counts& counts) {
    uint64_t all = 0;
    for (uint64_t one : counts) all += one;
    if (counts[kKana]) return {Script::japanese, counts[kKana] + counts[kHan], all, true};
    if (counts[kHangul]) return {Script::korean, counts[kHangul], all, true};
    constexpr std::pair<Letters, Script> kOthers[] = {
        {kArabic, Script::arabic}, {kHebrew, Script::hebrew},         {kCyrillic, Script::cyrillic},
        {kGreek, Script::greek},   {kDevanagari, Script::devanagari}, {kThai, Script::thai},
        {kLatin, Script::latin}};
    ScriptShare best{Script::han, counts[kHan], all, counts[kHan] > 0};
    bool tie = false;
    for (auto [letters, script] : kOthers) {
        if (counts[letters] == 0) continue;
        tie = counts[letters] == best.letters || (tie && counts[letters] < best.letters);
        if (counts[letters] > best.letters) best = {script, counts[letters], all, true};
    }
    if (tie) best.script = Script::latin, best.clear = false;
    return best;
}

// What somebody says, piece by piece: neither code nor quotes nor what stands in brackets.
class Speech {
public:
    explicit Speech(std::string_view text) : text_(text) {}

    // The next character that counts, or a blank where something was left out; 0 at the end.
    char32_t next() {
        while (at_ < text_.size()) {
            if (text_[at_] == '`' && depth_ == 0 && !quote_) {
                skip_code();
                return ' ';
            }
            const Utf8Step step = utf8_step(text_, at_);
            at_ += step.size;
            const char32_t c = step.character;
            if (quote_) {
                if (c == quote_) quote_ = 0;
                continue;
            }
            constexpr std::u32string_view kOpen = U"([{「【（", kClose = U")]}」】）";
            if (kOpen.find(c) != kOpen.npos) {
                ++depth_;
                continue;
            }
            if (depth_ > 0) {
                depth_ -= kClose.find(c) != kClose.npos;
                continue;
            }
            if (c == '"' || c == U'‘' || c == U'“') {
                quote_ = c == '"' ? c : c + 1;
                continue;
            }
            return c;
        }
        return 0;
    }

private:
    void skip_code() {
        const size_t end = std::min(text_.find_first_not_of('`', at_), text_.size());
        const std::string_view fence = text_.substr(at_, end - at_);
        for (size_t close = text_.find(fence, end); close != text_.npos;) {
            const size_t after = std::min(text_.find_first_not_of('`', close), text_.size());
            if (after - close == fence.size()) {
                at_ = after;
                return;
            }
            close = text_.find(fence, after);
        }
        at_ = text_.size();
    }

    std::string_view text_;
    size_t at_{};
    char32_t quote_{};  // that closes the open one
    int depth_{};
};

bool is_english(std::string word) {
    constexpr std::string_view kWords[] = {
        "the",   "this",   "that",  "these", "those",   "you",     "your",    "please", "what",  "why",
        "how",   "should", "would", "could", "and",     "were",    "being",   "its",    "with",  "from",
        "if",    "then",   "does",  "did",   "they",    "their",   "there",   "here",   "our",   "which",
        "who",   "whose",  "when",  "where", "about",   "into",    "after",   "before", "some",  "each",
        "every", "only",   "very",  "other", "without", "through", "because", "while",  "until", "since",
        "yes",   "she",    "him",   "out",   "up"};
    if (word == "I" || word.starts_with("I'")) return true;
    word = lower_ascii(word);
    // Contractions: "don't", "it's", "we'll"…
    const size_t cut = word.find('\'');
    if (cut != word.npos) {
        const std::string_view end = std::string_view(word).substr(cut);
        return is_one_of(end, {"'t", "'s", "'re", "'ve", "'ll", "'d"}) && cut > 1;
    }
    return contains(kWords, word);
}

bool says_english_words(std::string_view text) {
    Speech speech(text);
    std::string word;
    bool name = false;  // with digits or signs: no word
    for (;;) {
        const char32_t c = speech.next();
        if (c < 0x80 && c && (is_letter(static_cast<char>(c)) || c == '\'')) {
            word += static_cast<char>(c);
            continue;
        }
        if (c < 0x80 && c && (is_digit(static_cast<char>(c)) || c == '-' || c == '/' || c == '_')) {
            name = true;
            continue;
        }
        if (!name && is_english(std::string(trim(word, "'")))) return true;
        if (c == 0) return false;
        word.clear();
        name = false;
    }
}

struct ScriptRow {
    std::string_view name, tag;
};
constexpr auto kScripts = enum_table<Script, ScriptRow>({{Script::latin, {"latin", "und-Latn"}},
                                                         {Script::cyrillic, {"cyrillic", "und-Cyrl"}},
                                                         {Script::arabic, {"arabic", "und-Arab"}},
                                                         {Script::hebrew, {"hebrew", "und-Hebr"}},
                                                         {Script::devanagari, {"devanagari", "und-Deva"}},
                                                         {Script::thai, {"thai", "und-Thai"}},
                                                         {Script::greek, {"greek", "und-Grek"}},
                                                         {Script::korean, {"hangul", "ko"}},
                                                         {Script::japanese, {"japanese", "ja"}},
                                                         {Script::han, {"han", "und-Hani"}}});

}  // namespace

ScriptShare main_script(std::string_view text) {
    Counts counts{};
    for (size_t at = 0; at < text.size();) {
        const Utf8Step step = utf8_step(text, at);
        if (step.valid) count(counts, step.character);
        at += step.size;
    }
    return winner(counts);
}

std::optional<Script> spoken_script(std::string_view text) {
    if (!is_utf8(text)) return {};
    Counts counts{};
    Speech speech(text);
    while (const char32_t c = speech.next()) count(counts, c);
    const ScriptShare first = winner(counts);
    counts[kLatin] = 0;
    const ScriptShare other = winner(counts);
    if (other.clear && other.letters >= 8 && other.letters * 5 >= first.all && !says_english_words(text))
        return other.script;
    if (first.clear && first.script == Script::latin && first.all >= 5 && first.letters * 5 >= first.all * 3)
        return Script::latin;
    return {};
}

bool runs_on(char32_t letter) {
    if (letter < 0xe00) return false;  // Thai comes first
    const Letters kind = kind_of(letter);
    return kind == kThai || kind == kHangul || kind == kKana || kind == kHan;
}

std::string_view script_name(Script script) { return kScripts[script].name; }
std::string_view language_tag(Script script) { return kScripts[script].tag; }

}  // namespace zelk
