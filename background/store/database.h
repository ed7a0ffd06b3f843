#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"

struct sqlite3;
struct sqlite3_stmt;

namespace zelk::background {

// One question to the database, with its answers row by row:
//     Statement rows = TRY(database.prepare("SELECT id FROM threads WHERE cwd=?1"));
//     rows.bind(1, folder);
//     while (TRY(rows.next())) use(rows.text(0));
class Statement {
public:
    Statement& bind(int place, std::string_view text);
    Statement& bind(int place, int64_t number);
    Statement& bind_null(int place);
    Result<bool> next();  // false: there are no more rows
    Result<void> run();   // for what answers nothing; it can be bound anew afterwards

    std::string text(int column) const;  // empty for null
    int64_t integer(int column) const;
    bool is_null(int column) const;

private:
    friend class Database;
    struct Finalize {
        void operator()(sqlite3_stmt* statement) const;
    };
    std::unique_ptr<sqlite3_stmt, Finalize> statement_;
};

// A file of SQLite's, or a place in memory (":memory:"). For one thread at a time.
class Database {
public:
    static Result<Database> open(const std::string& path);  // made when missing; waits 5 s for others' locks
    Result<Statement> prepare(std::string_view sql);
    Result<void> run(const char* sql);  // any number of statements

private:
    struct Close {
        void operator()(sqlite3* connection) const;
    };
    std::unique_ptr<sqlite3, Close> connection_;
};

// Everything or nothing of what happens until `commit`. Nobody else writes meanwhile: what was read still
// holds when it is written back.
class Transaction {
public:
    static Result<Transaction> begin(Database& database);
    // For what must be read as it was at one moment, while others may write.
    static Result<Transaction> begin_reading(Database& database);
    Transaction(Transaction&& other) noexcept : database_(std::exchange(other.database_, nullptr)) {}
    ~Transaction();
    Result<void> commit();

private:
    explicit Transaction(Database& database) : database_(&database) {}
    Database* database_;
};

}  // namespace zelk::background
