#include "base/process/crash_record.h"

#include <execinfo.h>
#include <fcntl.h>
#include <pthread.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <exception>
#include <string>

#include "base/files/file.h"
#include "base/files/folder.h"
#include "base/files/home.h"
#include "base/sync/deadline.h"
#include "base/version.h"

namespace zelk {
namespace {

std::terminate_handler before;
void (*first)();

std::string message() {
    try {
        if (auto thrown = std::current_exception()) std::rethrow_exception(thrown);
    } catch (const std::exception& error) {
        return error.what();
    } catch (...) {}
    return "unknown";
}

std::string thread_name() {
    if (gettid() == getpid()) return "main";
    char name[16] = "";
    pthread_getname_np(pthread_self(), name, sizeof name);
    return *name ? name : "unnamed";
}

void write_record() {
    std::string path = state_path("crashes");
    if (path.empty()) return;
    auto folder = Folder::open(path, Folder::Mode::any, true);
    if (!folder) return;
    auto file =
        folder->file("crash-" + std::to_string(wall_ms() / 1000) + ".txt", O_WRONLY | O_CREAT | O_TRUNC);
    if (!file) return;
    void* frames[64];
    int count = backtrace(frames, 64);
    utsname system{};
    uname(&system);
    // The throw's own place is lost by now; the first frames of the trace lead to it.
    std::string text = "Zelk " ZELK_WINDOW_VERSION "\nlinux " + std::string(system.machine) +
                       "\nthread: " + thread_name() + "\nat: unknown\nmessage: " + message() + "\n\n";
    if (write_all(file->get(), text)) backtrace_symbols_fd(frames, count, file->get());
}

[[noreturn]] void on_terminate() {
    if (first) first();
    write_record();
    if (before) before();
    std::abort();
}

}  // namespace

void record_crashes(void (*run_first)()) {
    first = run_first;
    before = std::set_terminate(on_terminate);
}

}  // namespace zelk
