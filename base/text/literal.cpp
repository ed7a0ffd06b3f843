/*
 * Finds a text by two of its bytes that are likely to be rare, and compares the whole only where
 * they fit. The constructor chooses these probes once; `find_in` checks the bounds, then hands
 * over to a loop over vectors or over single bytes, and both confirm a hit with `is_at`. In all of
 * them `from`, `at` and `last` are places where the wanted text may begin, not places of the
 * probed byte.
 */
#include "base/text/literal.h"

#ifdef __x86_64__
#include <immintrin.h>
#endif

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>

#include "base/text/ascii.h"
#include "base/text/cut.h"

namespace zelk {
namespace {

// How often a byte stands in source code and prose, roughly: 0 is hardly ever.
size_t commonness(char c) {
    static constexpr std::string_view kRareFirst =
        "QZXJKVYW~^`@$%!?&|UHGBMPRDLFNOIACTSE+\\#<>[]{}'*jqzxkwvby9876543=2:;10\"-/mghfupd)(.,_clnrsoiate\n ";
    // A byte that isn't listed gives npos, and adding 1 wraps it to 0: control bytes and those
    // beyond ASCII count as the rarest.
    return kRareFirst.find(c) + 1;
}

}  // namespace

Literal::Literal(std::string text, bool ignore_case)
    : text_(ignore_case ? lower_ascii(text) : std::move(text)), ignore_case_(ignore_case) {
    // The probes stay unset for the empty text, so find_in must answer for it before it uses them.
    if (text_.empty()) return;
    auto rarer = [&](size_t a, size_t b) { return commonness(text_[a]) < commonness(text_[b]); };
    // Both probes are the leftmost of equals unless the starting place is as rare. For "the
    // needle" they are the "h" at 1 and the "d" at 7. In a text of one byte both fall on 0, which
    // only checks it twice.
    size_t first = 0, second = text_.size() - 1;
    for (size_t i = 0; i < text_.size(); ++i)
        if (rarer(i, first)) first = i;
    if (second == first) second = 0;
    for (size_t i = 0; i < text_.size(); ++i)
        if (i != first && rarer(i, second)) second = i;
    rarest_ = probe(first);
    next_ = probe(second);
}

Literal::Probe Literal::probe(size_t offset) const {
    char byte = text_[offset];
    // Setting 0x20 turns an upper case letter into its lower case. Only letters may get it, or "@"
    // would pass for "`".
    return {offset, byte, static_cast<char>(ignore_case_ && is_lower(byte) ? 0x20 : 0)};
}

bool Literal::is_at(const char* place) const {
    if (!ignore_case_) return std::memcmp(place, text_.data(), text_.size()) == 0;
    return equal_ignoring_case({place, text_.size()}, text_);
}

size_t Literal::find_in(std::string_view text, size_t from) const {
    // The sizes are compared first, since the subtraction would wrap for a text that is too short.
    if (text.size() < text_.size() || from > text.size() - text_.size()) return text.npos;
    if (text_.empty()) return from;
    size_t last = text.size() - text_.size();
#ifdef __x86_64__
    static const bool vectors = __builtin_cpu_supports("avx2");
    // At least 32 places must be left, as each step loads 32 bytes for either probe. The furthest
    // load then ends at `last` plus the offset, still within the text.
    if (vectors && last - from >= 31) return find_by_vectors(text, from, last);
#endif
    return find_by_bytes(text, from, last);
}

size_t Literal::find_by_bytes(std::string_view text, size_t from, size_t last) const {
    const char* rarest = text.data() + rarest_.offset;
    for (size_t at = from; at <= last; ++at) {
        if (!rarest_.case_bit) {  // most of the way goes fast
            // The range ends where the probed byte would stand for a match at `last`, so a hit
            // never moves `at` beyond it. With a case bit two bytes would fit, and memchr can look
            // for one only.
            const void* next = std::memchr(rarest + at, rarest_.byte, last - at + 1);
            if (!next) break;
            at = static_cast<size_t>(static_cast<const char*>(next) - rarest);
        }
        if ((rarest[at] | rarest_.case_bit) == rarest_.byte && is_at(text.data() + at)) return at;
    }
    return text.npos;
}

#ifdef __x86_64__
// 32 places at a time: where both bytes fit, the whole text is compared.
__attribute__((target("avx2"))) size_t Literal::find_by_vectors(std::string_view text, size_t from,
                                                                size_t last) const {
    const __m256i first = _mm256_set1_epi8(rarest_.byte), first_case = _mm256_set1_epi8(rarest_.case_bit);
    const __m256i second = _mm256_set1_epi8(next_.byte), second_case = _mm256_set1_epi8(next_.case_bit);
    for (size_t at = from;;) {
        __m256i a, b;
        std::memcpy(&a, text.data() + at + rarest_.offset, sizeof a);
        std::memcpy(&b, text.data() + at + next_.offset, sizeof b);
        a = _mm256_cmpeq_epi8(_mm256_or_si256(a, first_case), first);
        b = _mm256_cmpeq_epi8(_mm256_or_si256(b, second_case), second);
        auto hits = static_cast<uint32_t>(_mm256_movemask_epi8(_mm256_and_si256(a, b)));
        // The lowest bit is the earliest place, and each round clears it, so the first match that
        // is confirmed is the leftmost.
        for (; hits; hits &= hits - 1) {
            size_t hit = at + static_cast<size_t>(std::countr_zero(hits));
            if (is_at(text.data() + hit)) return hit;
        }
        if (at + 31 >= last) return text.npos;
        // With `last` at 40, the steps cover places 0 to 31 and then 9 to 40. What is covered
        // twice has already failed, so the result stays the leftmost.
        at = std::min(at + 32, last - 31);  // the last step goes over some places twice
    }
}
#endif

}  // namespace zelk
