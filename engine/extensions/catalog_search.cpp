/*
 * Ranks candidates against a query and hands them out in pages. search_catalog first hashes the
 * candidates and the search, so that a cursor can be checked before any counting. It then goes
 * over the candidates twice, to count and to score, since rarity and usual lengths are known only
 * after the first pass. Query and texts are split by the same each_word, and the sort leaves no
 * ties, so pages of one search fit together.
 */
#include "engine/extensions/catalog_search.h"

#include <fmt/core.h>

#include <algorithm>
#include <bit>
#include <cmath>

#include "base/crypto/hash.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/number.h"

namespace zelk::extensions {
namespace {

constexpr size_t kMostQueryBytes = 4096, kMostCursorBytes = 160;

bool is_word(char c) { return is_letter_or_digit(static_cast<unsigned char>(c)); }

// Calls `use` with each run of letters and digits.
template <typename Use>
void each_word(std::string_view text, const Use& use) {
    for (size_t at = 0; at < text.size();) {
        if (!is_word(text[at])) {
            ++at;
            continue;
        }
        const size_t start = at;
        while (at < text.size() && is_word(text[at])) ++at;
        use(text.substr(start, at - start));
    }
}

// The words that are looked for, each once.
class Query {
public:
    explicit Query(std::string_view text) : words_(distinct_words(text)) {
        for (const std::string& word : words_) starts_[static_cast<unsigned char>(word[0])] = true;
    }
    const std::vector<std::string>& words() const { return words_; }

    // Adds what the text has of them, and answers how many words it has in all.
    uint32_t count(std::string_view text, std::vector<uint32_t>& hits) const {
        // `hits` must be as long as words() and is added to, not reset, so that several names of
        // one candidate sum up. The length takes in words nobody asked for, as the score needs it.
        uint32_t length = 0;
        each_word(text, [&](std::string_view word) {
            ++length;
            // Spares comparing with every word asked for when none begins with this letter; it is
            // made small because words_ are.
            if (!starts_[static_cast<unsigned char>(small_letter(word[0]))]) return;
            for (size_t i = 0; i < words_.size(); ++i)
                if (equal_ignoring_case(words_[i], word)) ++hits[i];
        });
        return length;
    }

private:
    std::vector<std::string> words_;
    bool starts_[256] = {};
};

struct Counted {
    std::vector<uint32_t> in_names, in_texts;  // by word
    uint32_t name_length{}, text_length{};
};

struct Hit {
    size_t place{};
    double score{};
    bool named{};
    unsigned words_in_name{};
};

uint64_t hash_of(const SearchCandidate& candidate) {
    uint64_t all = 0;
    auto add = [&](std::string_view text) {
        all = std::rotl(all, 5) * 0x9e3779b97f4a7c15 + stable_hash(text);
    };
    for (std::string_view text : {candidate.sort_key, candidate.name, candidate.other_name}) add(text);
    for (std::string_view text : candidate.names) add(text);
    for (std::string_view text : candidate.texts) add(text);
    return all;
}

uint64_t hash_of(const std::vector<SearchCandidate>& candidates) {  // in whatever order
    uint64_t sum = candidates.size(), mixed = 0;
    for (const SearchCandidate& candidate : candidates) {
        const uint64_t hash = hash_of(candidate);
        // Both come out the same in any order. Two equal candidates cancel out in the xor, but not
        // in the sum.
        mixed ^= hash;
        sum += hash * 0x9e3779b97f4a7c15;
    }
    return mixed ^ std::rotl(sum, 17);
}

bool comes_first(std::string_view a, std::string_view b) {
    return std::ranges::lexicographical_compare(a, b, {}, small_letter, small_letter);
}

Result<size_t> read_cursor(std::string_view cursor, const SearchPage& page) {
    const std::vector<std::string_view> parts = split(cursor, ':');
    if (cursor.size() > kMostCursorBytes || parts.size() != 5 || parts[0] != "c1" ||
        parts[1] != std::string_view(&page.kind, 1))
        return fail("InvalidCursor");
    const auto candidates = read_number<uint64_t>(parts[2], 16), words = read_number<uint64_t>(parts[3], 16),
               offset = read_number<uint64_t>(parts[4]);
    // Words that aren't a number differ from of_words too, being nullopt. This stands before the
    // next check, so another search is InvalidCursor even if the candidates have changed as well.
    if (!candidates || !offset || words != page.of_words) return fail("InvalidCursor");
    if (candidates != page.of_candidates) return fail("StaleCursor");
    return *offset;
}

}  // namespace

std::vector<std::string> distinct_words(std::string_view text) {
    std::vector<std::string> words;
    each_word(text, [&](std::string_view word) {
        std::string small = lower_ascii(word);
        if (std::ranges::find(words, small) == words.end()) words.push_back(std::move(small));
    });
    return words;
}

bool mentions(std::string_view query, std::string_view name) {
    if (name.empty() || name.size() > query.size()) return false;
    // '_' and '-' hold a name together here, though each_word splits at them: "read" in
    // "read_file" ends before a '_' and is no mention.
    auto joins = [](char c) { return is_word(c) || c == '_' || c == '-'; };
    for (size_t at = 0; at + name.size() <= query.size(); ++at) {
        const size_t end = at + name.size();
        if ((at == 0 || !joins(query[at - 1])) && (end == query.size() || !joins(query[end])) &&
            equal_ignoring_case(query.substr(at, name.size()), name))
            return true;
    }
    return false;
}

std::string SearchPage::cursor(size_t shown) const {
    if (offset + shown >= total) return {};
    return fmt::format("c1:{}:{:x}:{:x}:{}", kind, of_candidates, of_words, offset + shown);
}

Result<SearchPage> search_catalog(const std::vector<SearchCandidate>& candidates, const SearchWords& words) {
    if (words.text.size() > kMostQueryBytes) return fail("QueryTooLong");
    SearchPage page{.kind = words.kind};
    page.of_candidates = hash_of(candidates);
    // The length in front keeps the text from running into what follows it. The limit is left out,
    // so the next page may have another size.
    page.of_words = stable_hash(fmt::format("{}:{}{}{}{}", words.text.size(), words.text, words.kind,
                                            words.strict ? 1 : 0, words.server));
    if (!words.cursor.empty()) page.offset = TRY(read_cursor(words.cursor, page));

    const Query query(words.text);
    const size_t asked = query.words().size();
    const auto all = static_cast<double>(candidates.size());
    std::vector<Counted> counted;
    std::vector<uint32_t> having(asked);  // candidates, by word
    double name_words = 0, text_words = 0;
    for (const SearchCandidate& candidate : candidates) {
        // With no words `counted` stays empty; the loops over `asked` below then never touch it.
        if (asked == 0) break;
        Counted& count =
            counted.emplace_back(Counted{std::vector<uint32_t>(asked), std::vector<uint32_t>(asked)});
        for (std::string_view name : candidate.names) count.name_length += query.count(name, count.in_names);
        for (std::string_view text : candidate.texts) count.text_length += query.count(text, count.in_texts);
        for (size_t i = 0; i < asked; ++i) having[i] += count.in_names[i] || count.in_texts[i];
        name_words += count.name_length;
        text_words += count.text_length;
    }
    // At least 1, since they are divisors below and names or texts may be empty.
    const double usual_name = std::max(1.0, name_words / std::max(all, 1.0)),
                 usual_text = std::max(1.0, text_words / std::max(all, 1.0));

    std::vector<Hit> hits;
    for (size_t place = 0; place < candidates.size(); ++place) {
        const SearchCandidate& candidate = candidates[place];
        Hit hit{.place = place};
        const std::string_view first = candidate.names.empty() ? "" : candidate.names.front();
        for (std::string_view name : {candidate.name, candidate.other_name, first})
            hit.named = hit.named || mentions(words.text, name);
        unsigned strong = 0;
        for (size_t i = 0; i < asked; ++i) {
            const Counted& count = counted[place];
            const double in_name = count.in_names[i], in_text = count.in_texts[i], df = having[i];
            if (in_name == 0 && in_text == 0) continue;
            // Whether a word found in a text tells anything. A short one must be rare: at most 2
            // of 64 candidates may have it, and below 32 candidates the quotient is 0, so it never
            // counts. A longer one fails only when all have it in a strict search with no server
            // named.
            const bool tells = query.words()[i].size() > 3
                                   ? df < all || !words.server.empty() || !words.strict
                                   : having[i] <= candidates.size() / 32;
            // A word in both a name and a text counts twice towards the two that are needed below.
            strong += in_text > 0 && tells;
            hit.words_in_name += in_name > 0;
            // The 1 keeps it above zero: of 4 candidates, a word that one has weighs ln(3.33) =
            // 1.20, one that all have ln(1.11) = 0.11.
            const double rare = std::log((all - df + 0.5) / (df + 0.5) + 1);
            const double long_name = 1.2 * (0.25 + 0.75 * count.name_length / usual_name),
                         long_text = 1.2 * (0.25 + 0.75 * count.text_length / usual_text);
            // At the usual length the first hit in the names gives 3 * 2.2 / (1 + 1.2) = 3 and the
            // first in the texts 1, times `rare`. More hits add less and less, and a longer field
            // lowers them.
            hit.score +=
                rare * (3 * in_name * 2.2 / (in_name + long_name) + in_text * 2.2 / (in_text + long_text));
        }
        // A single asked word that is only in a text isn't enough by itself; with several, two
        // signs must come together.
        if (hit.named || words.text.empty() || (asked == 1 && hit.words_in_name > 0) ||
            hit.words_in_name + strong >= 2)
            hits.push_back(hit);
    }
    std::ranges::sort(hits, [&](const Hit& a, const Hit& b) {
        if (a.named != b.named) return a.named;
        if (a.score != b.score) return a.score > b.score;
        if (a.words_in_name != b.words_in_name) return a.words_in_name > b.words_in_name;
        const std::string_view left = candidates[a.place].sort_key, right = candidates[b.place].sort_key;
        if (comes_first(left, right) || comes_first(right, left)) return comes_first(left, right);
        return a.place < b.place;
    });
    page.total = hits.size();
    // Before the subtraction, which would wrap around. An offset equal to the total passes and
    // gives an empty page.
    if (page.offset > hits.size()) return fail("InvalidCursor");
    const size_t size = std::min(words.limit, hits.size() - page.offset);
    for (size_t i = 0; i < size; ++i) page.found.push_back(hits[page.offset + i].place);
    return page;
}

}  // namespace zelk::extensions
