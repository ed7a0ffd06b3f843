/*
 * Takes one socket path through its life on a single thread: missing, listening, connected,
 * abandoned. The steps build on each other, so their order matters.
 */
#include "base/net/unix_socket.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "tests/temp_folder.h"

namespace zelk {
namespace {

TEST(UnixSocket, ConnectsProcessesOfOneUser) {
    test::TempFolder folder;
    std::string path = folder.path() + "/s";
    EXPECT_EQ(connect_unix(path, {}, {}).error(), "FileNotFound");
    auto listener = listen_unix(path);
    ASSERT_TRUE(listener) << listener.error().name;
    struct stat status{};
    ASSERT_EQ(::stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
    EXPECT_EQ(listen_unix(path).error(), "AddressInUse");

    // Connecting succeeds before anyone accepts, because the listener's queue holds the
    // connection.
    auto client = connect_unix(path, {}, {});
    auto server = accept_unix(*listener, {}, {});
    ASSERT_TRUE(client && server);
    EXPECT_EQ(peer_uid(*server).value(), ::getuid());
    char bytes[8];
    EXPECT_EQ(server->read(bytes, sizeof bytes, Deadline::in_ms(1), {}).error(), "Timeout");
    ASSERT_TRUE(client->write("hello", {}, {}, {}, {}));
    EXPECT_EQ(server->read(bytes, sizeof bytes, {}, {}).value(), 5u);

    // Closing the listener leaves the file at the path, hence a refusal and not FileNotFound.
    listener->reset();
    EXPECT_EQ(connect_unix(path, {}, {}).error(), "ConnectionRefused");
    // One byte more than kMaxSocketPath.
    EXPECT_EQ(listen_unix(std::string(108, 'a')).error(), "NameTooLong");
}

}  // namespace
}  // namespace zelk
