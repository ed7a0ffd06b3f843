/*
 * Serves release archives from memory on the loopback address, so that a program under test can
 * look up and fetch a new version. Publishing packs three files into an archive and stores it, its
 * checksum and the name of the latest version in one map; the server's handler answers out of that
 * map. Both hold the same mutex while they use it.
 */
#pragma once
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "base/crypto/hash.h"
#include "base/net/http_server.h"
#include "base/process/child.h"
#include "tests/temp_folder.h"

namespace zelk::test {

// Where new versions of the program lie: those that the test puts there.
class ReleaseServer {
public:
    std::string address() const { return "http://127.0.0.1:" + std::to_string(server_->port()); }

    // A program that says its version, in an archive with what else is given.
    void publish(const std::string& version, const std::string& script) {
        const TempFolder folder;
        folder.write("zelk", script);
        folder.write("zelk-window.so", "the window of " + version);
        folder.write("other", "never taken out");
        (void)run({.argv = {"chmod", "755", folder / "zelk"}}, {});
        (void)run(
            {.argv = {"tar", "-czf", "out.tar.gz", "zelk", "zelk-window.so", "other"}, .cwd = folder.path()},
            {});
        const std::string path = "/v" + version + "/zelk-linux-x86_64.tar.gz";
        std::lock_guard lock(mutex_);
        files["/latest.txt"] = "v" + version + "\n";
        files[path] = folder.read("out.tar.gz");
        // The layout of sha256sum: the digest, two spaces, the file's name without its folder.
        files[path + ".sha256"] = sha256_hex(files[path]) + "  zelk-linux-x86_64.tar.gz\n";
    }

    std::map<std::string, std::string> files;
    int asked = 0;

private:
    std::mutex mutex_;
    // Declared last, so it is destroyed first, while the map and the mutex that its handler uses
    // still stand.
    std::unique_ptr<http::Server> server_ =
        *http::Server::start([this](const http::ServerRequest& request, http::Responder& responder) {
            std::lock_guard lock(mutex_);
            ++asked;
            const auto file = files.find(request.target);
            responder.reply(file == files.end() ? 404 : 200, {}, file == files.end() ? "" : file->second);
        });
};

}  // namespace zelk::test
