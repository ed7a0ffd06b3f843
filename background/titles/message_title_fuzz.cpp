#include <cstdlib>

#include "background/titles/message_title.h"
#include "base/text/characters.h"
#include "base/text/utf8.h"

using namespace zelk;
using namespace zelk::background;

// A message and, behind a form feed, its answer. The title is short, and on one line.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string text = to_valid_utf8({reinterpret_cast<const char*>(data), size});
    const std::string message = text.substr(0, text.find('\f'));
    const std::string reply = text.substr(std::min(message.size() + 1, text.size()));
    for (const std::string& title : {title_from_message(message), title_from_exchange(message, reply)})
        if (title.empty() || count_characters(title) > 300 || title.contains('\n') || !is_utf8(title))
            std::abort();
    return 0;
}
