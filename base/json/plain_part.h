#pragma once
#include <emmintrin.h>

namespace zelk::json {

// The first quote, backslash, control character or end of text: what stands before it is the same in a string
// and in its JSON. Sets `wide` when it passed a byte above 0x7f.
inline const char* plain_part(const char* at, const char* end, bool& wide) {
    const __m128i quote = _mm_set1_epi8('"'), slash = _mm_set1_epi8('\\'), control = _mm_set1_epi8(0x1f);
    for (; end - at >= 16; at += 16) {
        __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(at));
        __m128i stops = _mm_or_si128(_mm_or_si128(_mm_cmpeq_epi8(bytes, quote), _mm_cmpeq_epi8(bytes, slash)),
                                     _mm_cmpeq_epi8(_mm_min_epu8(bytes, control), bytes));
        unsigned stop = static_cast<unsigned>(_mm_movemask_epi8(stops));
        unsigned high = static_cast<unsigned>(_mm_movemask_epi8(bytes));
        if (stop) {
            unsigned length = static_cast<unsigned>(__builtin_ctz(stop));
            wide |= (high & ((1u << length) - 1)) != 0;
            return at + length;
        }
        wide |= high != 0;
    }
    for (; at != end; ++at) {
        unsigned char c = static_cast<unsigned char>(*at);
        if (c == '"' || c == '\\' || c < 0x20) break;
        wide |= c >= 0x80;
    }
    return at;
}

}  // namespace zelk::json
