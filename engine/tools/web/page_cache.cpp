/*
 * Holds fetched pages in a list ordered by last use and books what each session has stored of
 * binary bodies. One mutex guards the list, its size and the books; calls into a session are made
 * without it. A binary body goes through save first, so that its place in the session can go into
 * the page given to keep.
 */
#include "engine/tools/web/page_cache.h"

#include <algorithm>

#include "base/sync/deadline.h"

namespace zelk::tools {
namespace {

constexpr int64_t kGoodForMs = 15 * 60 * 1000;
constexpr size_t kMostPages = 1024, kMostCached = 50 << 20;
constexpr uint64_t kMostKept = 256 << 20, kMostFiles = 500;  // of one session

std::string_view body_ending(std::string_view media_type) {
    constexpr std::pair<std::string_view, std::string_view> kEndings[] = {
        {"image/png", "png"},      {"image/gif", "gif"},     {"image/jpeg", "jpg"},
        {"image/webp", "webp"},    {"image/svg+xml", "svg"}, {"application/pdf", "pdf"},
        {"application/zip", "zip"}};
    for (const auto& [type, ending] : kEndings)
        if (type == media_type) return ending;
    return "bin";
}

}  // namespace

std::optional<ShownPage> WebPages::find(const std::string& url, const sessions::OpenSession* session) {
    std::optional<ShownPage> page;
    {
        std::lock_guard lock(mutex_);
        drop_old();
        const auto found = std::ranges::find(entries_, url, &Entry::url);
        if (found == entries_.end()) return std::nullopt;
        entries_.splice(entries_.begin(), entries_, found);
        page = found->page;
    }
    const auto& saved = page->saved;
    if (!saved || (session && session->id() == saved->session && session->blob_path(saved->digest)))
        return page;
    std::lock_guard lock(mutex_);
    // Looked up again since the list may have changed meanwhile; with another handle it is a newer
    // page and stays.
    const auto gone = std::ranges::find(entries_, url, &Entry::url);
    if (gone != entries_.end() && gone->page.saved && gone->page.saved->handle == saved->handle) drop(gone);
    return std::nullopt;
}

void WebPages::keep(const std::string& url, ShownPage page) {
    std::lock_guard lock(mutex_);
    drop_old();
    if (const auto old = std::ranges::find(entries_, url, &Entry::url); old != entries_.end()) drop(old);
    entries_.push_front({url, std::move(page), monotonic_ms() + kGoodForMs});
    // An entry too large by itself goes too: the list is then empty and size_ is 0, which ends the
    // loop.
    size_ += entries_.front().size();
    while (entries_.size() > kMostPages || size_ > kMostCached) drop(std::prev(entries_.end()));
}

void WebPages::drop(Entries::iterator entry) {
    size_ -= entry->size();
    entries_.erase(entry);
}

void WebPages::drop_old() {
    const int64_t now = monotonic_ms();
    // The whole list is walked, as its order tells use and not age: find moves an entry forward
    // but leaves its until.
    for (auto entry = entries_.begin(); entry != entries_.end();)
        if (const auto here = entry++; here->until <= now) drop(here);
}

Result<SavedBody> WebPages::save(sessions::OpenSession& session, std::string_view body,
                                 std::string_view media_type) {
    {
        std::lock_guard lock(mutex_);
        Kept& kept = kept_[session.id()];
        if (kept.bytes + body.size() > kMostKept) return fail("ArtifactQuotaExceeded");
        if (kept.files >= kMostFiles) return fail("ArtifactFileCapExceeded");
        // Booked before the write, so that two saves can't both take the last room: with 250 MiB
        // kept, of two bodies of 5 MiB the second finds 255 and is refused.
        kept.bytes += body.size();
        ++kept.files;
    }
    // TRY leaves only this lambda, so a failed write still reaches the lines that take the booking
    // back.
    auto store = [&]() -> Result<SavedBody> {
        SavedBody saved;
        saved.session = session.id();
        saved.digest = TRY(session.put_blob(body));
        saved.path = TRY(session.blob_path(saved.digest));
        saved.handle = "artifact-" + saved.digest + "." + std::string(body_ending(media_type));
        return saved;
    };
    auto saved = store();
    if (saved) return saved;
    std::lock_guard lock(mutex_);
    Kept& kept = kept_[session.id()];
    kept.bytes -= body.size();
    --kept.files;
    return saved;
}

}  // namespace zelk::tools
