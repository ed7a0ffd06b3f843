#include "app/sidebar/conversation_search.h"

#include <unistd.h>

#include <algorithm>

#include "app/state/thread_title.h"
#include "base/json/json.h"
#include "base/text/letters.h"
#include "engine/sessions/store/store.h"

namespace zelk::app {
namespace {

constexpr size_t kPiece = 1 << 20;

bool says(std::string_view line, std::string_view words, json::Document& record) {
    const bool asks = line.contains(R"("type":"user")");
    if ((!asks && !line.contains(R"("type":"assistant")")) || !record.read(line)) return false;
    std::string_view text = record["data"]["text"].text();
    return lower_letters(asks ? strip_context_blocks(text) : text).contains(words);
}

bool log_says(const sessions::StoredLog& log, std::string_view words, const Cancel& stop) {
    json::Document record;
    std::string read;  // from the start of a line
    for (uint64_t at = 0; at < log.end && !stop.requested();) {
        const size_t known = read.size(), more = std::min<uint64_t>(kPiece, log.end - at);
        read.resize(known + more);
        const ssize_t got = ::pread(log.file.get(), read.data() + known, more, static_cast<off_t>(at));
        if (got <= 0) return false;
        at += static_cast<uint64_t>(got);
        read.resize(known + static_cast<size_t>(got));
        size_t begin = 0;
        for (size_t end; (end = read.find('\n', std::max(begin, known))) != std::string::npos;
             begin = end + 1)
            if (says(std::string_view(read).substr(begin, end - begin), words, record)) return true;
        read.erase(0, begin);
    }
    return false;
}

}  // namespace

std::set<std::string> search_conversations(const std::vector<std::string>& sessions, std::string_view words,
                                           const Cancel& stop) {
    std::set<std::string> found;
    const std::string wanted = lower_letters(words);
    auto store = sessions::SessionStore::of_home();
    for (const std::string& id : sessions) {
        if (stop.requested()) break;
        if (auto log = sessions::open_log(*store, id); log && log_says(*log, wanted, stop)) found.insert(id);
    }
    return found;
}

}  // namespace zelk::app
