#include <cstdlib>

#include "background/sign_ins/sealed_answer.h"

using zelk::background::SealedAnswer;

// What the browser brings opens only if it was sealed for us, and isn't changed.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const SealedAnswer answer, unused;  // the fuzzer learns what was sealed for the first
    const std::string_view bytes(reinterpret_cast<const char*>(data), size);
    if (!unused.open(bytes).empty()) std::abort();
    (void)SealedAnswer::seal("a", bytes);
    static const std::string sealed = SealedAnswer::seal("token", answer.public_key());
    std::string changed = sealed;
    for (size_t i = 0; i < size && i < changed.size(); ++i) changed[i] ^= bytes[i];
    changed[31] &= 0x7f;  // no bit of the sender's key
    if ((answer.open(changed).reveal() == "token") != (changed == sealed)) std::abort();
    return 0;
}
