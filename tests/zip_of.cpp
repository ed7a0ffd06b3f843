/*
 * Builds small ZIP archives in memory as test input. Each member's header and bytes go into one
 * string while its directory record goes into another; the two are joined at the end and followed
 * by the end record, so every offset is a plain position in the first string.
 */
#include "tests/zip_of.h"

#include <zlib.h>

#include <cstdint>

namespace zelk::test {
namespace {

// Appends the number with its lowest byte first, as ZIP wants it: the uint16_t 0x0102 becomes 02
// 01. The width comes from the type, so callers name it.
template <typename Number>
void put(std::string& out, Number number) {
    for (size_t i = 0; i < sizeof number; ++i) out += static_cast<char>(number >> 8 * i);
}

std::string deflated(const std::string& content) {
    z_stream stream{};
    // Negative window bits give raw deflate data without zlib's header and checksum, which is what
    // ZIP method 8 holds.
    deflateInit2(&stream, 1, Z_DEFLATED, -15, 9, Z_DEFAULT_STRATEGY);
    std::string packed(deflateBound(&stream, content.size()), '\0');
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(content.data()));
    stream.avail_in = static_cast<uInt>(content.size());
    stream.next_out = reinterpret_cast<Bytef*>(packed.data());
    stream.avail_out = static_cast<uInt>(packed.size());
    // One call finishes because the output has deflateBound's size.
    deflate(&stream, Z_FINISH);
    packed.resize(stream.total_out);
    deflateEnd(&stream);
    return packed;
}

}  // namespace

std::string zip_of(const std::vector<ZipMember>& members, bool same) {
    std::string archive, directory;
    uint32_t offset = 0, size = 0;
    for (const ZipMember& member : members) {
        // With `same`, only the first member writes bytes; later records repeat its offset and
        // size.
        if (!same || directory.empty()) {
            const std::string data = member.deflated ? deflated(member.content) : member.content;
            offset = static_cast<uint32_t>(archive.size());
            size = static_cast<uint32_t>(data.size());
            archive += std::string("PK\3\4") + std::string(22, '\0');
            put<uint16_t>(archive, static_cast<uint16_t>(member.name.size()));
            put<uint16_t>(archive, 0);
            archive += member.name + data;
        }
        directory += std::string("PK\1\2") + std::string(6, '\0');
        put<uint16_t>(directory, member.deflated ? 8 : 0);
        directory += std::string(8, '\0');
        put<uint32_t>(directory, size);
        directory += std::string(4, '\0');
        put<uint16_t>(directory, static_cast<uint16_t>(member.name.size()));
        directory += std::string(12, '\0');
        put<uint32_t>(directory, offset);
        directory += member.name;
    }
    std::string end = std::string("PK\5\6") + std::string(6, '\0');
    put<uint16_t>(end, static_cast<uint16_t>(members.size()));
    put<uint32_t>(end, static_cast<uint32_t>(directory.size()));
    put<uint32_t>(end, static_cast<uint32_t>(archive.size()));
    return archive + directory + end + std::string(2, '\0');
}

}  // namespace zelk::test
