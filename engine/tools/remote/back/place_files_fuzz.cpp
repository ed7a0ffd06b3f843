/*
 * Sends fuzz bytes through a TarReader into a FilePlacer whose target lies one folder below a
 * temporary one. It aborts if a second name turns up beside the target, or if anything lands in
 * its .git. The same bytes then go to Verdicts, which just has to survive them.
 */
#include <sys/stat.h>

#include <cstdint>
#include <cstdlib>

#include "engine/tools/remote/back/bring_back.h"
#include "engine/tools/remote/back/place_files.h"

using namespace zelk;
using namespace zelk::tools::remote;

// An archive as a hostile sandbox may send it: nothing gets out of the folder, nor into git's. Each block
// gets the sum that a header there would need.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const std::string outer = [] {
        char name[] = "/tmp/place_XXXXXX";
        return std::string(::mkdtemp(name));
    }();
    const Folder around = *Folder::open(outer);
    ::mkdir((outer + "/in").c_str(), 0700);
    ::mkdir((outer + "/in/.git").c_str(), 0700);

    std::string bytes(reinterpret_cast<const char*>(data), size);
    for (size_t at = 0; at + 512 <= bytes.size(); at += 512) {
        // The field of the sum, bytes 148 to 155, counts as eight spaces while the sum is taken.
        unsigned sum = 8 * ' ';
        for (size_t i = 0; i < 512; ++i)
            if (i < 148 || i >= 156) sum += static_cast<unsigned char>(bytes[at + i]);
        // Octal, the lowest digit at 153. The most it can be, 504 * 255 + 256 = 128776, fits six
        // digits.
        for (size_t i = 0; i < 6; ++i, sum /= 8) bytes[at + 153 - i] = static_cast<char>('0' + sum % 8);
        bytes[at + 154] = '\0', bytes[at + 155] = ' ';
    }
    {
        const Folder target = *around.folder("in");
        Manifest manifest;
        const Texts roots{"a"};
        FilePlacer placer({.target = target, .manifest = manifest, .roots = roots});
        TarReader reader(placer.receiver());
        // Pieces of 1 to 1786 bytes, so headers get split at odd places.
        const size_t piece = size ? data[0] * 7u + 1 : 1;
        for (std::string_view rest = bytes; !rest.empty(); rest.remove_prefix(std::min(piece, rest.size())))
            if (!reader.add(rest.substr(0, piece))) break;
        if (around.names()->size() != 1 || !target.folder(".git")->names()->empty()) std::abort();
    }
    if (!around.remove_tree("in")) std::abort();
    Verdicts verdicts;
    verdicts.read(bytes);
    return 0;
}
