#pragma once
#include <cstdint>
#include <list>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "engine/sessions/open_session.h"

namespace zelk::tools {

// A body that is no text, kept with the session for other programs to open.
struct SavedBody {
    std::string session, digest, handle, path;
};

// A page as a model gets it.
struct ShownPage {
    enum class Kind { text, html, binary } kind{};
    std::string url, media_type, content;  // of a binary one no content
    int status{};
    uint64_t bytes{};  // of the body, for a binary one
    std::optional<SavedBody> saved;
};

// What agents of this process have fetched in the last quarter of an hour, and what their sessions keep of
// it. Any thread.
class WebPages {
public:
    // A binary page only for the session that has its body.
    std::optional<ShownPage> find(const std::string& url, const sessions::OpenSession* session);
    void keep(const std::string& url, ShownPage page);

    // ArtifactQuotaExceeded, ArtifactFileCapExceeded, and what the session says.
    Result<SavedBody> save(sessions::OpenSession& session, std::string_view body,
                           std::string_view media_type);

private:
    struct Entry {
        std::string url;
        ShownPage page;
        int64_t until{};
        size_t size() const {
            return url.size() + page.url.size() + page.media_type.size() + page.content.size();
        }
    };
    struct Kept {
        uint64_t bytes = 0, files = 0;
    };
    using Entries = std::list<Entry>;
    void drop(Entries::iterator entry);
    void drop_old();

    std::mutex mutex_;
    Entries entries_;  // the last used first
    size_t size_ = 0;
    std::map<std::string, Kept, std::less<>> kept_;  // by session
};

}  // namespace zelk::tools
