#pragma once
#include <memory>
#include <string>

#include "base/error.h"

struct ssl_st;

namespace zelk {

struct TlsFree {
    void operator()(ssl_st* session) const;
};
using TlsSession = std::unique_ptr<ssl_st, TlsFree>;

// What the TLS connections of one client share: the trusted certificates (the system's, and those of
// SSL_CERT_FILE beside them) and the sessions that servers let us resume. Making it takes milliseconds: only
// when the first https address comes.
class TlsContext {
public:
    // SslCertFileUnusable, CertificateBundleLoadFailure.
    static Result<std::shared_ptr<TlsContext>> make();

    // On the connected socket, ready for the handshake, which fails unless the peer proves to be `host`.
    Result<TlsSession> start(int socket, const std::string& host);

    struct State;
    explicit TlsContext(std::unique_ptr<State> state);
    ~TlsContext();

private:
    std::unique_ptr<State> state_;
};

// What OpenSSL has to say about the last failure on this thread.
std::string tls_failure(const ssl_st* session = nullptr);

}  // namespace zelk
