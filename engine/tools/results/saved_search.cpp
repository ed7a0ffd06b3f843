/*
 * Finds saved turns, tool calls, compactions and archive parts that fit a few phrases, and shows
 * the best with excerpts. The phrases are first broken into a list of distinct words; each stored
 * text is then read once, cut into sections, and its listed words are counted. Only when all
 * sections are known can the words be weighed and the sections ranked, and the answer is written
 * last, reading the chosen files again. Query and text go through the same word splitter, so
 * whatever it drops or joins, it does so on both sides.
 */
#include "engine/tools/results/saved_search.h"

#include <emmintrin.h>
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <bit>
#include <charconv>
#include <cmath>
#include <tuple>

#include "base/json/writer.h"
#include "base/text/counted.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"

namespace zelk::tools {
namespace {

constexpr size_t kMostWords = 32, kMostHits = 5, kMostRead = 8 << 20;
// All in bytes. A cluster of under 2250 in the middle of an excerpt of 3000 leaves some 375 on
// either side, unless the text ends sooner.
constexpr size_t kExcerpt = 3000, kCluster = 2250, kLineSearch = 750;
constexpr int kInLabel = 3;  // what an occurrence there counts
constexpr std::string_view kRecord = "compacted-", kArchive = "result-source-", kEnding = ".txt";

// Runs of digits, and runs of letters; what isn't ASCII is a letter. Found 64 bytes at a time: most of a
// search is the reading of words.
class Words {
public:
    explicit Words(std::string_view text) : text_(text) {}

    // Without the s of a plural. Empty at the end.
    std::string_view next() {
        // Every start is paired with an end before the next block is read, so overwriting both
        // masks there loses nothing.
        while (!starts_)
            if (!read_block()) return {};
        // Absolute, and kept in a member, because the word may end in a later block, when block_
        // has moved on.
        start_ = take(starts_);
        while (!ends_) read_block();  // no word is open behind the text
        std::string_view word = text_.substr(start_, take(ends_) - start_);
        // "parsers" becomes "parser", while "class" and the short "gas" stay. A word that isn't a
        // plural, such as "this", loses its s as well, in the query and the text alike, so it
        // still matches.
        if (word.size() >= 4 && (word.back() | 0x20) == 's' && (word[word.size() - 2] | 0x20) != 's')
            word.remove_suffix(1);
        return word;
    }
    size_t start() const { return start_; }

private:
    static constexpr size_t kBlock = 64;

    // Takes the lowest set bit out of the mask and gives its place in the text.
    size_t take(uint64_t& places) const {
        const auto place = static_cast<size_t>(std::countr_zero(places));
        places &= places - 1;
        return block_ + place;
    }

    // Where the next block's words start and end. A last one, of nothing, ends what is open.
    bool read_block() {
        // Not >=: a text of exactly 64 bytes needs a second, empty block, in which a word that
        // reaches byte 64 gets its end. A text of 65 bytes has its end within the second block
        // already.
        if (next_block_ > text_.size()) return false;
        block_ = std::exchange(next_block_, next_block_ + kBlock);
        const char* bytes = text_.data() + block_;
        char rest[kBlock] = {};
        // Reading 64 bytes straight from here would go past the text. The zeros behind the copy
        // are neither letters nor digits, so they close an open word.
        if (text_.size() - block_ < kBlock) {
            std::copy(bytes, text_.data() + text_.size(), rest);
            bytes = rest;
        }
        uint64_t letters = 0, digits = 0, slashes = 0, escapes = 0;  // a bit for each byte
        for (size_t at = 0; at < kBlock; at += 16) {
            const __m128i c = _mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes + at));
            auto is = [&](char wanted) { return _mm_cmpeq_epi8(c, _mm_set1_epi8(wanted)); };
            // Tests a range with one unsigned minimum: bytes below `first` wrap around to large
            // values. For digits, '5' gives 5, which is not above 9, while '/' gives 255 and
            // fails.
            auto is_within = [](__m128i all, char first, char count) {
                const __m128i above = _mm_sub_epi8(all, _mm_set1_epi8(first));
                return _mm_cmpeq_epi8(_mm_min_epu8(above, _mm_set1_epi8(static_cast<char>(count - 1))),
                                      above);
            };
            auto add = [&](uint64_t& places, __m128i found) {
                places |= static_cast<uint64_t>(static_cast<unsigned>(_mm_movemask_epi8(found))) << at;
            };
            // Folds letters to lower case for the range test only. Digits are tested on the bytes
            // as they are, since 0x10 to 0x19 would turn into digits by this bit.
            const __m128i lower = _mm_or_si128(c, _mm_set1_epi8(0x20));
            // _mm_movemask_epi8 takes just the highest bit of each byte, so OR-ing in the bytes
            // themselves adds what isn't ASCII.
            add(letters, _mm_or_si128(is_within(lower, 'a', 26), c));  // or its highest bit is set
            add(digits, is_within(c, '0', 10));
            add(slashes, is('\\'));
            add(escapes, _mm_or_si128(is('n'), _mm_or_si128(is('r'), is('t'))));
        }
        // In text stored as JSON, a line break is a backslash and an n. Without this, \nthe would
        // be read as the word "nthe".
        letters &= ~(after(slashes, slash_before_) & escapes);
        // Each call also carries the block's last bit over to the next one, so it must run once
        // per block, and for letters only after the escapes are removed.
        const uint64_t behind_letter = after(letters, letter_before_),
                       behind_digit = after(digits, digit_before_);
        // A change between letters and digits both ends a word and starts one: T12 starts at 0 and
        // 1 and ends at 1 and 3.
        starts_ = (letters & ~behind_letter) | (digits & ~behind_digit);
        ends_ = (behind_letter & ~letters) | (behind_digit & ~digits);
        return true;
    }

    // The places behind these; `last` is the one before the block, and becomes the next block's.
    static uint64_t after(uint64_t places, uint64_t& last) {
        // The shift loses the bit of byte 63; it is kept in `last` and comes back as bit 0 of the
        // next block.
        return places << 1 | std::exchange(last, places >> (kBlock - 1));
    }

    std::string_view text_;
    size_t start_{}, block_{}, next_block_{};
    uint64_t starts_{}, ends_{};
    uint64_t letter_before_{}, digit_before_{}, slash_before_{};
};

// A word that occurs twice in the phrase is listed twice, as the order is needed to recognize the
// phrase.
struct Query {
    std::string text;
    std::vector<size_t> words;  // their places in the list
};

// One thing that can be found. It keeps places and counts but not the text, so memory stays small
// however much is saved.
struct Section {
    std::string file, label;
    char kind{};  // of a record: M, T or L; 0: part of an archive
    uint64_t number{};
    size_t offset{}, size{}, file_size{};  // of its text in the file
    std::vector<uint32_t> counts;          // by word
    uint64_t length{};                     // in words
    // One bit per query, so there may be at most 32 of them; the tool lets through no more than
    // three.
    uint32_t phrases{}, whole{};           // a bit for each query: as a phrase; every word
    double score{};

    std::string id() const { return fmt::format("{}{}", kind, number); }
    // Decides between equal scores: turns and archive parts first, then tool calls, then
    // compactions.
    int rank() const { return kind == 'T' ? 1 : kind == 'L' ? 2 : 0; }
};

// Tool calls stay in the section they belong to instead of starting their own.
bool starts_section(std::string_view line) {
    return line.starts_with("### ") && !line.starts_with("### Tool call");
}

class Search {
public:
    // The steps build on each other: count needs the full word list, rank needs all sections, and
    // write needs the weights and the order. The object is good for one search, as nothing is
    // reset.
    Result<std::string> run(const Texts& queries, sessions::OpenSession& session) {
        for (const std::string& text : queries) add(text);
        if (words_.empty()) return fail("EmptySearch");
        TRY(session.read_records([&](const std::string& name, const std::string& text) {
            take(name, std::string_view(text).substr(0, kMostRead));
        }));
        rank();
        return write(queries, session);
    }

private:
    // Most words aren't listed, and their length and first letter already say so.
    static uint64_t length_bit(std::string_view word) {
        // Words of 63 bytes and more share the last bit.
        return uint64_t{1} << std::min<size_t>(word.size(), 63);
    }
    static unsigned char first_letter(std::string_view word) {
        return static_cast<unsigned char>(word[0]) | 0x20;
    }

    size_t place(std::string_view word) const {
        // Spares most comparisons: with only "parser" listed, "paper" is turned away by its
        // length, and "people", as long and with the same first letter, is compared. The size of
        // the list stands for "not listed".
        if (!(lengths_[first_letter(word)] & length_bit(word))) return words_.size();
        for (size_t i = 0; i < words_.size(); ++i)
            if (words_[i].size() == word.size() && equal_ignoring_case(words_[i], word)) return i;
        return words_.size();
    }

    void add(std::string_view text) {
        Query query{.text = std::string(trim(text)), .words = {}};
        Words words(text);
        for (std::string_view word = words.next(); !word.empty(); word = words.next()) {
            const size_t at = place(word);
            // With 32 words listed, an unknown word gets place 32 and is left out, while known
            // ones are still found below it.
            if (at == kMostWords) continue;
            if (at == words_.size()) words_.push_back(lower_ascii(word));
            lengths_[first_letter(word)] |= length_bit(word);
            query.words.push_back(at);
        }
        // A phrase without words is dropped, because count reads phrase[0] and would otherwise
        // find "every word" of it everywhere.
        if (!query.words.empty()) queries_.push_back(std::move(query));
    }

    void take(const std::string& name, std::string_view text) {
        if (!name.ends_with(kEnding)) return;
        if (name.starts_with(kRecord)) {
            Section section{
                .file = name, .label = {}, .kind = name[kRecord.size()], .file_size = text.size()};
            if (!std::string_view("MTL").contains(section.kind)) return;  // parts are in their turns
            // Stops at the dot: compacted-T12.txt gives 12.
            std::from_chars(name.data() + kRecord.size() + 1, name.data() + name.size(), section.number);
            section.label = text.substr(0, text.find('\n'));
            // The text begins behind the label's line break. If there is none, the label is all
            // there is and the text is empty.
            section.offset = std::min(section.label.size() + 1, text.size());
            return count(std::move(section), text.substr(section.offset));
        }
        if (!name.starts_with(kArchive)) return;
        for (size_t from = 0, to; from < text.size(); from = to) {
            to = from;
            // Takes at least one line before it looks for a heading, so a section's own heading
            // doesn't end it. Without a further line break, find gives npos and `to` becomes the
            // text's size.
            do to = std::min(text.find('\n', to), text.size() - 1) + 1;
            while (to < text.size() && !starts_section(text.substr(to)));
            count({.file = name, .label = {}, .offset = from, .file_size = text.size()},
                  text.substr(from, to - from));
        }
    }

    void count(Section section, std::string_view text) {
        section.size = text.size();
        section.counts.resize(words_.size());
        // A word in the label counts as three in the text. The phrase state is made anew for each
        // part, so a phrase can't begin in the label and end in the text.
        for (auto [part, weight] :
             {std::pair(std::string_view(section.label), kInLabel), std::pair(text, 1)}) {
            std::vector<size_t> met(queries_.size());  // of each phrase, how many words in a row
            bool in_phrase = false;
            Words words(part);
            for (std::string_view word = words.next(); !word.empty(); word = words.next()) {
                ++section.length;
                const size_t at = place(word);
                if (at == words_.size()) {
                    // An unlisted word breaks a phrase; punctuation and line breaks don't. The
                    // flag spares clearing again what is already zero.
                    if (std::exchange(in_phrase, false)) std::ranges::fill(met, 0);
                    continue;
                }
                in_phrase = true;
                section.counts[at] += static_cast<uint32_t>(weight);
                for (size_t i = 0; i < queries_.size(); ++i) {
                    const auto& phrase = queries_[i].words;
                    // On a mismatch the word may still begin the phrase: in "flaky flaky parser"
                    // the second "flaky" sets the count back to 1, and "parser" completes it.
                    if (met[i] < phrase.size() && phrase[met[i]] == at)
                        ++met[i];
                    else
                        met[i] = phrase[0] == at;
                    // A single word is no phrase; it would earn the extra score on every
                    // occurrence.
                    if (phrase.size() > 1 && met[i] == phrase.size()) section.phrases |= 1u << i;
                }
            }
        }
        for (size_t i = 0; i < queries_.size(); ++i)
            if (std::ranges::all_of(queries_[i].words, [&](size_t word) { return section.counts[word] > 0; }))
                section.whole |= 1u << i;
        sections_.push_back(std::move(section));
    }

    // BM25: rare words weigh more, and so do those of a short text.
    void rank() {
        const double total = static_cast<double>(sections_.size());
        double length = 0;
        for (const Section& section : sections_) length += static_cast<double>(section.length);
        // Both lower bounds keep the divisions sound when nothing is saved or the sections hold no
        // words.
        const double average = std::max(1.0, length / std::max(1.0, total));
        for (size_t word = 0; word < words_.size(); ++word) {
            const auto in = static_cast<double>(std::ranges::count_if(
                sections_, [&](const Section& section) { return section.counts[word] > 0; }));
            // The 1 within the logarithm keeps every weight above 0. Of 4 sections, a word in one
            // of them weighs ln(3.33), about 1.2, and a word in all four ln(1.11), about 0.1.
            weights_.push_back(std::log((total - in + 0.5) / (in + 0.5) + 1));
        }
        for (Section& section : sections_) {
            const double size = 0.25 + 0.75 * static_cast<double>(section.length) / average;
            // Repetition counts less and less: in a section of average length, one occurrence
            // gives the word's weight once, and three give it about 1.57 times.
            for (size_t word = 0; word < words_.size(); ++word)
                if (const double times = section.counts[word]; times > 0)
                    section.score += weights_[word] * times * 2.2 / (times + 1.2 * size);
            // The words of a phrase found in one piece earn their weights once more.
            for (size_t i = 0; i < queries_.size(); ++i)
                if (section.phrases & 1u << i)
                    for (size_t word : queries_[i].words) section.score += weights_[word];
        }
        // The score is negated to put the highest first, and the number is inverted so that of
        // equals the latest comes first. Among equals of the same rank, archive parts follow
        // turns.
        std::ranges::stable_sort(sections_, {}, [](const Section& section) {
            return std::tuple(-section.score, section.rank(), section.kind == 0, ~section.number);
        });
    }

    // "Every word of "x" is in 2 turns (first M1, last M7), 1 tool call (T4)."
    std::string summary(size_t query) const {
        std::string line = "Every word of " + json::quoted(queries_[query].text);
        std::string_view joint = " is in ";
        for (auto [kind, noun] :
             {std::pair('M', "turn"), std::pair('T', "tool call"), std::pair('L', "earlier compaction"),
              std::pair('\0', "earlier archive part")}) {
            uint64_t count = 0, first = UINT64_MAX, last = 0;
            for (const Section& section : sections_) {
                if (section.kind != kind || !(section.whole & 1u << query)) continue;
                ++count;
                first = std::min(first, section.number);
                last = std::max(last, section.number);
            }
            if (count == 0) continue;
            // The first kind found takes " is in ", later ones a comma. If `joint` is still
            // unchanged at the end, no section had every word.
            line.append(std::exchange(joint, ", ")).append(counted(count, noun));
            if (kind && count == 1) line += fmt::format(" ({}{})", kind, first);
            if (kind && count > 1) line += fmt::format(" (first {0}{1}, last {0}{2})", kind, first, last);
        }
        return line + (joint == " is in " ? " is in no saved record.\n" : ".\n");
    }

    Result<std::string> write(const Texts& given, sessions::OpenSession& session) const {
        // Weights are above 0, so a score of 0 means that none of the words occurs, and after the
        // sorting the first such section ends the hits.
        size_t hits = 0;
        while (hits < std::min(sections_.size(), kMostHits) && sections_[hits].score > 0) ++hits;
        Texts quoted;
        for (const std::string& text : given) quoted.push_back(json::quoted(text));
        std::string block =
            fmt::format("<saved_search query=[{}] matches=\"{}\">\n", join(quoted, ","), hits);
        for (size_t i = 0; i < queries_.size(); ++i) block += summary(i);
        if (hits == 0) block += "(no saved turns or tool calls match)\n";
        if (std::ranges::any_of(sections_, [](const Section& section) { return section.whole != 0; }))
            block += "IDs count up in time order: a lower number came earlier.\n";
        for (size_t i = 0; i < hits; ++i) {
            const Section& hit = sections_[i];
            const Shared file = TRY(session.read_output(hit.file));
            // Bytes are given from 1 with the last one included, just as start_byte and end_byte
            // count, so they can be passed on to read the archive.
            const std::string label = hit.kind ? hit.label
                                               : fmt::format("Earlier conversation archive {}, bytes {}–{}",
                                                             hit.file, hit.offset + 1, hit.offset + hit.size);
            block += fmt::format("\n[{}] {}\n", i + 1, label);
            // The file is read anew and may be shorter by now; substr throws when it starts past
            // the end.
            add_text(block, hit,
                     std::string_view(*file).substr(std::min(hit.offset, file->size()), hit.size));
        }
        block += "</saved_search>\n";
        if (hits > 0)
            block +=
                "Open a turn, tool call or earlier compaction by its ID (like M12, T12 or L2) with "
                "read_tool_result; read an archive by its handle with start_byte and byte_count.\n";
        return block;
    }

    void add_text(std::string& block, const Section& hit, std::string_view text) const {
        const auto [from, to] = text.size() <= kExcerpt ? std::pair(size_t{0}, text.size()) : excerpt(text);
        // `from` and `to` count within the section, so its offset is added: at offset 20, 100 to
        // 200 is shown as bytes 121–220 of the file.
        if (to - from < text.size())
            block += fmt::format("(bytes {}–{} of {}; {})\n", hit.offset + from + 1, hit.offset + to,
                                 hit.file_size,
                                 hit.kind ? "open " + hit.id() + " for all of it"
                                          : "read more with its handle, start_byte and byte_count");
        text = text.substr(from, to - from);
        while (text.ends_with('\n')) text.remove_suffix(1);
        block.append(text).append("\n");
    }

    // Where the rarest words stand close together, from line to line if one ends near.
    std::pair<size_t, size_t> excerpt(std::string_view text) const {
        std::vector<std::pair<size_t, size_t>> met;  // where, which
        Words words(text);
        for (std::string_view word = words.next(); !word.empty(); word = words.next())
            if (const size_t at = place(word); at < words_.size()) met.emplace_back(words.start(), at);
        // The words were found in the label only, so the start of the text has to do.
        if (met.empty()) return {0, utf8_prefix(text, kExcerpt).size()};
        const auto [first, last] = best_cluster(met);

        // Centred on the cluster, then held within the text. In 12000 bytes, a centre of 11800
        // gives `before` 10300; `to` is cut to 12000, and `from` goes back to 9000 to use the full
        // length.
        const size_t centre = (first + last) / 2, before = centre - std::min(centre, kExcerpt / 2);
        size_t to = std::min(before + kExcerpt, text.size()), from = to - std::min(to, kExcerpt);
        if (from > 0) {
            // The start may move forward to a line's beginning, but not past the first word of the
            // cluster.
            const size_t end = std::min(from + kLineSearch, first);
            const std::string_view head = text.substr(from, end > from ? end - from : 0);
            // Line breaks come as themselves or, in JSON, as a backslash and an n, so one or two
            // bytes are skipped.
            const size_t line = head.find('\n'), escaped = head.find("\\n");
            if (const size_t at = std::min(line, escaped); at != head.npos) from += at + (at == line ? 1 : 2);
        }
        // Only when the text goes on behind the excerpt; otherwise it already ends where the text
        // does.
        if (before + kExcerpt < text.size()) {
            // The end is drawn back to just behind a line break, but never before the last word of
            // the cluster.
            const size_t start = std::max(to - kLineSearch, last);
            const std::string_view tail = text.substr(start, to > start ? to - start : 0);
            const size_t line = tail.rfind('\n'), escaped = tail.rfind("\\n");
            size_t behind = line == tail.npos ? 0 : line + 1;
            if (escaped != tail.npos) behind = std::max(behind, escaped + 2);
            if (behind > 0) to = start + behind;
        }
        // Both ends move inwards to whole characters, so the excerpt can only get shorter.
        auto amid = [&](size_t at) { return at < text.size() && (text[at] & 0xc0) == 0x80; };
        while (amid(from)) ++from;
        while (to > from && amid(to)) --to;
        return {from, to};
    }

    // Slides a window over the words met, which must be in text order, and values it by the
    // weights of the different words inside; repeats add nothing. Each word enters and leaves
    // once, so long texts stay cheap.
    std::pair<size_t, size_t> best_cluster(const std::vector<std::pair<size_t, size_t>>& met) const {
        std::vector<size_t> held(words_.size());  // how often each word is in the window
        double value = 0, best = -1;
        std::pair<size_t, size_t> cluster;
        for (size_t i = 0, end = 0; i < met.size(); ++i) {
            // The word at i is at distance 0 from itself, so the window is never empty and met[end
            // - 1] exists.
            for (; end < met.size() && met[end].first - met[i].first < kCluster; ++end)
                if (held[met[end].second]++ == 0) value += weights_[met[end].second];
            // Adding and subtracting weights leaves tiny rounding errors; the margin keeps the
            // earliest of equally good places.
            if (value > best + 1e-9) {
                best = value;
                cluster = {met[i].first, met[end - 1].first};
            }
            if (--held[met[i].second] == 0) value -= weights_[met[i].second];
        }
        return cluster;
    }

    // Lower case, without plural s, each once. A word's place here is its index in `counts`,
    // `weights_` and the queries.
    std::vector<std::string> words_;
    std::array<uint64_t, 256> lengths_{};  // a bit for each, by first letter
    std::vector<Query> queries_;
    std::vector<Section> sections_;
    std::vector<double> weights_;  // by word
};

}  // namespace

Result<std::string> search_saved(const Texts& queries, sessions::OpenSession& session) {
    return Search().run(queries, session);
}

}  // namespace zelk::tools
