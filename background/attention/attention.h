#pragma once
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "background/store/database.h"

// What needs the person: tasks, pages and small tables, kept by them and their agents together.
namespace zelk::background {

struct AttentionTask {
    int64_t id{};
    std::string title, status;  // todo, in_progress, done
    std::string priority;       // low, medium, high, urgent
    std::optional<int64_t> page_id{};
    std::string due_date{}, tags{}, notes{};
    std::string created_by;  // user, agent
    int64_t updated_ms{};
};
struct AttentionPage {
    int64_t id{};
    std::string title, icon;
    std::optional<int64_t> parent_id{};
    std::string content_md{};
    bool pinned{};
    int64_t updated_ms{};
};
struct AttentionTable {
    int64_t id{};
    std::string name;
    std::vector<std::string> columns;
    std::string view_mode;  // table, board
};
struct AttentionRow {
    int64_t id{}, table_id{};
    std::vector<std::string> cells{};  // may be fewer or more than there are columns
    std::string status;
    int64_t updated_ms{};
};

struct TaskChange {
    std::optional<std::string> title{}, status{}, priority{}, due_date{}, tags{}, notes{};
};
struct PageChange {
    std::optional<std::string> title{}, content_md{};
    std::optional<bool> pinned{};
};
struct RowChange {
    std::optional<std::vector<std::string>> cells{};
    std::optional<std::string> status{};
};

// Its tables in zelk.db, over a connection of its own that is opened when it is first asked. Any thread; it
// may wait for other processes. Errors carry a sentence for people; a change is made whole or not at all.
class Attention {
public:
    explicit Attention(std::string folder) : folder_(std::move(folder)) {}

    Result<std::vector<AttentionTask>> tasks();  // what goes on first, then what is to do; urgent ones first
    Result<std::vector<AttentionPage>> pages();  // pinned ones first, then the newest
    Result<std::vector<AttentionTable>> tables();
    Result<std::vector<AttentionRow>> rows(int64_t table);

    Result<AttentionTask> add_task(AttentionTask task);  // always one to do
    Result<AttentionPage> add_page(AttentionPage page);
    Result<AttentionTable> add_table(AttentionTable table);
    Result<AttentionRow> add_row(AttentionRow row);

    Result<void> change_task(int64_t id, const TaskChange& change);
    Result<void> change_page(int64_t id, const PageChange& change);
    Result<void> change_row(int64_t id, const RowChange& change);
    // What a person wrote into a page that read `seen` when they began. What others made of it meanwhile is
    // kept as a page of its own; so is this, when the page is gone. The id of the page that has it now.
    Result<int64_t> save_written_page(int64_t id, const PageChange& written, std::string_view seen);
    Result<std::string> toggle_task(int64_t id);  // done or to do: its new status
    Result<std::string> step_task(int64_t id);    // to do, in progress, done, and to do again

    enum class Kind { task, page, row };
    Result<void> remove(Kind kind, int64_t id);  // also one that isn't there

private:
    Result<Database*> open();
    Result<std::string> move_task(int64_t id, const char* rule);
    using Columns = std::vector<std::pair<std::string_view, std::string>>;
    Result<void> change(const char* table, int64_t id, const Columns& columns);
    static Result<void> set(Database& database, const char* table, int64_t id, const Columns& columns);
    static Result<Columns> columns_of(const PageChange& wanted);

    const std::string folder_;
    std::mutex mutex_;
    std::optional<Database> database_;
};

std::string normalize_task_status(std::string_view status);
std::string_view next_status(std::string_view status);  // of a task or a row

}  // namespace zelk::background
