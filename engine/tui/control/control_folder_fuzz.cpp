#include <fcntl.h>

#include <cstdlib>
#include <filesystem>

#include "base/crypto/hash.h"
#include "base/crypto/hmac.h"
#include "base/files/file.h"
#include "base/json/writer.h"
#include "base/text/utf8.h"
#include "engine/tui/control/control_folder.h"
#include "tests/require.h"

using namespace zelk;
using namespace zelk::tui;

// A command that another program drops into a session's folder: the file as it is, or, by the first byte,
// what is signed in it. Without a signature nothing counts, and a yes names what it is for.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    struct Place {
        std::string path = [] {
            char name[] = "/dev/shm/control_XXXXXX";
            return std::string(::mkdtemp(name));
        }();
        ~Place() { std::filesystem::remove_all(path); }
    };
    static const Place place;
    const std::string text(reinterpret_cast<const char*>(data) + 1, size - 1), key(32, 'k');
    (void)parse_control_key(text);

    ControlFolder folder(place.path, {.key = Secret(key)});
    require(folder.open("s").has_value());
    const bool is_signed = data[0] % 8 != 0;
    std::string file = text;
    if (is_signed) {
        const std::string payload = to_valid_utf8(text);
        file.clear();
        json::Writer(file)
            .begin_object()
            .member("payload", payload)
            .member("mac", hex(hmac_sha256(key, payload)))
            .end_object();
    }
    const Folder inbox = *Folder::open(folder.inbox());
    const auto written = inbox.file("a.json", O_WRONLY | O_CREAT | O_TRUNC);
    require(written && write_all_at(written->get(), file, 0));
    folder.look();
    if (const auto command = folder.next()) {
        require(is_signed && command->id == "a");
        const bool is_yes = command->op == ControlCommand::Op::answer_approval &&
                            command->decision != ControlCommand::Decision::deny;
        require(!is_yes || (command->wait_id && command->request_id));
        folder.answer(*command, {});
        require(!*inbox.exists("a.json"));
    }
    return 0;
}
