#include "base/net/socket_errors.h"

#include <netdb.h>

#include <cerrno>
#include <cstring>
#include <iterator>

#include "base/sync/deadline.h"
#include "base/sync/ring.h"

namespace zelk {
namespace {

constexpr size_t kKept = 16;
constexpr int kNameServer = 160, kNoData = 160, kServerFailed = 162, kNotFound = 163, kTimedOut = 171;
constexpr const char* kNameServerWords[] = {"NSRNODATA",
                                            "NSRFORMERR",
                                            "NSRSERVFAIL",
                                            "NSRNOTFOUND",
                                            "NSRNOTIMP",
                                            "NSRREFUSED",
                                            "NSRBADQUERY",
                                            "NSRBADNAME",
                                            "NSRBADFAMILY",
                                            "NSRBADRESP",
                                            "NSRCONNREFUSED",
                                            "NSRTIMEOUT",
                                            "NSROF",
                                            "NSRFILE",
                                            "NSRNOMEM",
                                            "NSRDESTRUCTION",
                                            "NSRQUERYDOMAINTOOLONG",
                                            "NSRCNAMELOOP"};

Ring<SocketError>& ring() {
    static auto& errors = *new Ring<SocketError>(kKept);  // threads may outlive main()
    return errors;
}

}  // namespace

void note_socket_error(SocketError::Call call, int code) {
    ring().add({.call = call, .code = code, .at_ms = wall_ms()});
}

void note_lookup_error(int code) {
    note_socket_error(SocketError::Call::lookup, code == EAI_SYSTEM   ? errno
                                                 : code == EAI_AGAIN  ? kTimedOut
                                                 : code == EAI_FAIL   ? kServerFailed
                                                 : code == EAI_NODATA ? kNoData
                                                                      : kNotFound);
}

SocketErrors socket_errors() {
    auto kept = ring().read();
    return {std::move(kept.entries), kept.count};
}

std::string socket_error_name(int code) {
    if (code >= kNameServer && code < kNameServer + static_cast<int>(std::size(kNameServerWords)))
        return kNameServerWords[code - kNameServer];
    const char* name = code > 0 ? ::strerrorname_np(code) : nullptr;
    return name ? name + 1 : "";  // without its E
}

}  // namespace zelk
