#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace zelk::background {

class Database;

struct ThreadRow {
    std::string id, folder, title;
    int64_t updated = 0;
    bool operator==(const ThreadRow&) const = default;
};

struct ProjectStyle {
    std::string icon;     // by its name; empty: the folder's
    uint32_t colour = 0;  // 0xRRGGBB; 0: none of its own
    bool pinned = false;
    bool operator==(const ProjectStyle&) const = default;
};

// What is on disk now, to be changed as a whole: nobody else writes until `save`, in this process or another.
// Dropped without it, nothing has changed. For a moment only, and the store itself takes no writes meanwhile.
class StoreEdit {
public:
    StoreEdit(StoreEdit&&) noexcept;
    ~StoreEdit();

    std::string pref(std::string_view key) const;
    std::vector<std::string> list(std::string_view key) const;
    ProjectStyle project_style(std::string_view folder) const;
    void set_pref(std::string_view key, std::string_view json);  // an empty text takes it out
    void set_list(std::string_view key, const std::vector<std::string>& values);
    void set_project_style(std::string_view folder, const ProjectStyle& style);
    Result<void> save();  // also tells what went wrong before

private:
    friend class AppStore;
    struct State;
    explicit StoreEdit(std::unique_ptr<State> state);
    std::unique_ptr<State> state_;
};

// zelk.db in the state folder: preferences, the threads that the sidebar last showed, projects and unsent
// texts. Reading takes no look at the disk; any thread may call. Other processes may have the same file open.
class AppStore {
public:
    // Never fails: what can't be opened is replaced by a store in memory, and `problem` says so. On a full
    // disk that one knows what is stored, and `refresh` goes over to the file as soon as there is room.
    static std::unique_ptr<AppStore> open(const std::string& folder);
    ~AppStore();
    std::string problem() const;  // empty: all is kept on disk

    // What changes with every write to the store, also from other processes. Empty: nobody else can.
    const std::string& changing_file() const;
    // Takes over what other processes have changed, but for texts that aren't sent yet: those are the
    // window's own. False: nothing did, which costs next to nothing to find out.
    bool refresh();
    // For what is read, changed and written back, as lists are.
    Result<StoreEdit> edit();
    Result<void> change(const std::function<void(StoreEdit&)>& act);  // the same at one go

    // What `act` does with the file's other tables, such as the notes: the store itself writes nothing
    // meanwhile.
    template <typename Act>
    auto in_database(Act act) const {
        Database* database = nullptr;
        const std::unique_lock held = hold(database);
        return act(*database);
    }

    // A preference as JSON text; empty: not set.
    std::string pref(std::string_view key) const;
    Result<void> set_pref(std::string_view key, std::string_view json);

    // The usual readings: where none is set, or one of another kind, what preferences() says counts.
    bool flag(std::string_view key) const;
    std::string text(std::string_view key) const;
    uint64_t number(std::string_view key) const;
    std::vector<std::string> list(std::string_view key) const;  // empty unless all are texts
    Result<void> set_flag(std::string_view key, bool value);
    Result<void> set_text(std::string_view key, std::string_view value);

    std::vector<ThreadRow> threads() const;  // the newest first
    Result<void> save_threads(std::vector<ThreadRow> rows);
    ProjectStyle project_style(std::string_view folder) const;

    std::string draft(std::string_view folder) const;
    // Written within a moment, so that a burst of keys costs one write; an empty text removes the draft.
    void save_draft(std::string folder, std::string text);

private:
    friend class StoreEdit;
    struct State;
    explicit AppStore(std::unique_ptr<State> state);
    std::unique_lock<std::mutex> hold(Database*& database) const;
    std::unique_ptr<State> state_;
};

}  // namespace zelk::background
