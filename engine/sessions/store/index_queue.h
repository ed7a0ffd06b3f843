#pragma once
#include <condition_variable>
#include <mutex>
#include <vector>

#include "base/sync/cancel.h"
#include "base/sync/thread.h"
#include "engine/sessions/store/index_line.h"

namespace zelk::sessions {

class SessionStore;

// What this process has to tell the session index. A thread of its own writes it, and ends with the last
// line: whoever holds the index's lock may have been stopped. One deadline covers all tries; what can't be
// written is left to the lists, which compare the index with the logs.
class IndexQueue {
public:
    explicit IndexQueue(SessionStore& store) : store_(store) {}
    ~IndexQueue();

    void add(std::vector<IndexRecord> records);
    void repair();  // lines that can't be read are to go

    std::vector<IndexRecord> unwritten();
    // Until all is written or given up: for a process that ends now.
    void settle();

private:
    void start();
    void work();

    SessionStore& store_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<IndexRecord> waiting_;  // those that are being written are the first
    bool repair_ = false, working_ = false;
    Deadline patience_;  // runs from the first try that failed
    Cancel cancel_;
    Thread thread_;
};

}  // namespace zelk::sessions
