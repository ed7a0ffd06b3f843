#include "base/net/tls.h"

#include <arpa/inet.h>
#include <dirent.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstdlib>
#include <map>
#include <mutex>

#include "base/files/file_kind.h"
#include "base/free_with.h"
#include "base/text/hex.h"
#include "base/trace/trace.h"

namespace zelk {
namespace {

// Where Linux systems keep the authorities that they trust.
constexpr const char* kBundles[] = {
    "/etc/ssl/certs/ca-certificates.crt",                 // Debian, Ubuntu, Arch, Gentoo
    "/etc/pki/tls/certs/ca-bundle.crt",                   // Fedora
    "/etc/ssl/ca-bundle.pem",                             // SUSE
    "/etc/pki/tls/cacert.pem",                            // OpenELEC
    "/etc/pki/ca-trust/extracted/pem/tls-ca-bundle.pem",  // CentOS
    "/etc/ssl/cert.pem",                                  // Alpine
};

// Our own socket BIO, since OpenSSL's lets a write to a closed connection raise SIGPIPE.
int bio_write(BIO* bio, const char* bytes, int size) {
    auto sent = ::send(static_cast<int>(reinterpret_cast<intptr_t>(BIO_get_data(bio))), bytes,
                       static_cast<size_t>(size), MSG_NOSIGNAL);
    BIO_clear_retry_flags(bio);
    if (sent < 0 && (errno == EAGAIN || errno == EINTR)) BIO_set_retry_write(bio);
    return static_cast<int>(sent);
}
int bio_read(BIO* bio, char* into, int room) {
    auto got = ::recv(static_cast<int>(reinterpret_cast<intptr_t>(BIO_get_data(bio))), into,
                      static_cast<size_t>(room), 0);
    BIO_clear_retry_flags(bio);
    if (got < 0 && (errno == EAGAIN || errno == EINTR)) BIO_set_retry_read(bio);
    if (got == 0) BIO_set_flags(bio, BIO_FLAGS_IN_EOF);
    return static_cast<int>(got);
}
long bio_control(BIO* bio, int command, long, void*) {
    if (command == BIO_CTRL_EOF) return BIO_test_flags(bio, BIO_FLAGS_IN_EOF) != 0;
    return command == BIO_CTRL_FLUSH;
}
const BIO_METHOD* bio_method() {
    static const BIO_METHOD* method = [] {
        BIO_METHOD* made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "socket");
        BIO_meth_set_write(made, bio_write);
        BIO_meth_set_read(made, bio_read);
        BIO_meth_set_ctrl(made, bio_control);
        return made;
    }();
    return method;
}

// Folders whose certificates can be found by the hash of their subject hold links like "5ed36f99.0".
bool has_hashed_names(const std::string& folder) {
    std::unique_ptr<DIR, FreeWith<closedir>> open(opendir(folder.c_str()));
    while (const dirent* entry = open ? readdir(open.get()) : nullptr) {
        std::string_view name = entry->d_name;
        if (name.ends_with(".0") && is_hex(name.substr(0, name.size() - 2), 8)) return true;
    }
    return false;
}

}  // namespace

struct TlsContext::State {
    std::unique_ptr<SSL_CTX, FreeWith<SSL_CTX_free>> context;
    std::mutex mutex;
    std::string bundle;  // not read yet; empty: none is left to read
    std::map<std::string, std::unique_ptr<SSL_SESSION, FreeWith<SSL_SESSION_free>>, std::less<>> sessions;

    bool read_bundle() {
        std::lock_guard lock(mutex);
        if (bundle.empty()) return false;
        std::string path = std::exchange(bundle, {});
        return SSL_CTX_load_verify_file(context.get(), path.c_str()) == 1;
    }

    Result<void> trust_system(bool needed);
    Result<void> trust_file(const char* path);

    // Reading a whole bundle takes 25 ms, finding one certificate in a hashed folder nothing. The
    // bundle is read only when the folder didn't do, since some systems have authorities that
    // stand in the bundle alone.
    static int verify(X509_STORE_CTX* check, void* self) {
        if (X509_verify_cert(check) == 1) return 1;
        if (!static_cast<State*>(self)->read_bundle()) return 0;
        std::unique_ptr<X509_STORE_CTX, FreeWith<X509_STORE_CTX_free>> again(X509_STORE_CTX_new());
        if (!again || !X509_STORE_CTX_init(
                          again.get(), SSL_CTX_get_cert_store(static_cast<State*>(self)->context.get()),
                          X509_STORE_CTX_get0_cert(check), X509_STORE_CTX_get0_untrusted(check)))
            return 0;
        X509_VERIFY_PARAM_set1(X509_STORE_CTX_get0_param(again.get()), X509_STORE_CTX_get0_param(check));
        int good = X509_verify_cert(again.get());
        X509_STORE_CTX_set_error(check, X509_STORE_CTX_get_error(again.get()));
        return good == 1;
    }

    static int keep_session(SSL* connection, SSL_SESSION* session) {
        auto* state = static_cast<State*>(SSL_CTX_get_app_data(SSL_get_SSL_CTX(connection)));
        const char* host = SSL_get_servername(connection, TLSEXT_NAMETYPE_host_name);
        if (!host) return 0;
        std::lock_guard lock(state->mutex);
        state->sessions[host].reset(session);
        return 1;  // it is ours now
    }
};

Result<void> TlsContext::State::trust_system(bool needed) {
    for (const char* path : kBundles) {
        if (!is_file(path)) continue;
        bundle = path;
        std::string folder = bundle.substr(0, bundle.rfind('/'));
        if (has_hashed_names(folder) && SSL_CTX_load_verify_dir(context.get(), folder.c_str()) == 1)
            return {};
        if (read_bundle()) return {};
        break;
    }
    if (!needed) return {};
    return fail("CertificateBundleLoadFailure", "No trusted certificates were found on this system.");
}

Result<void> TlsContext::State::trust_file(const char* path) {
    auto unusable = [&] {
        trace("tls", "SSL_CERT_FILE {}: {}", path, tls_failure());
        return fail("SslCertFileUnusable");
    };
    if (!is_file(path)) return unusable();
    std::unique_ptr<BIO, FreeWith<BIO_free>> file(BIO_new_file(path, "r"));
    if (!file) return unusable();
    X509_STORE* store = SSL_CTX_get_cert_store(context.get());
    int count = 0;
    for (;; ++count) {
        std::unique_ptr<X509, FreeWith<X509_free>> certificate(
            PEM_read_bio_X509(file.get(), nullptr, nullptr, nullptr));
        if (!certificate) break;
        if (X509_STORE_add_cert(store, certificate.get()) != 1) return unusable();
    }
    // The end of the file shows as a missing start line; anything else is a damaged certificate.
    bool at_end = ERR_GET_REASON(ERR_peek_last_error()) == PEM_R_NO_START_LINE;
    if (!count || !at_end) return unusable();
    ERR_clear_error();
    return {};
}

TlsContext::TlsContext(std::unique_ptr<State> state) : state_(std::move(state)) {}
TlsContext::~TlsContext() = default;

Result<std::shared_ptr<TlsContext>> TlsContext::make() {
    // Threads that were left behind may still speak TLS while the process ends: nothing is torn down then.
    OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
    ERR_clear_error();
    auto state = std::make_unique<State>();
    state->context.reset(SSL_CTX_new(TLS_client_method()));
    SSL_CTX* context = state->context.get();
    if (!context) return fail("TlsInitializationFailed", tls_failure());

    const char* own_file = std::getenv("SSL_CERT_FILE");
    if (own_file && *own_file) TRY(state->trust_file(own_file));
    TRY(state->trust_system(!own_file || !*own_file));

    SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION);
    SSL_CTX_set_verify(context, SSL_VERIFY_PEER, nullptr);
    SSL_CTX_set_cert_verify_callback(context, State::verify, state.get());
    SSL_CTX_set_mode(context, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
    SSL_CTX_set_read_ahead(context, 1);  // one read from the socket for several records
    SSL_CTX_set_default_read_buffer_len(context, 64 << 10);
    SSL_CTX_set_alpn_protos(context, reinterpret_cast<const unsigned char*>("\x08http/1.1"), 9);
    SSL_CTX_set_app_data(context, state.get());
    SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_CLIENT | SSL_SESS_CACHE_NO_INTERNAL_STORE);
    SSL_CTX_sess_set_new_cb(context, State::keep_session);
    return std::make_shared<TlsContext>(std::move(state));
}

Result<TlsSession> TlsContext::start(int socket, const std::string& host) {
    TlsSession session(SSL_new(state_->context.get()));
    BIO* bio = session ? BIO_new(bio_method()) : nullptr;
    if (!bio) return fail("TlsInitializationFailed", tls_failure());
    BIO_set_data(bio, reinterpret_cast<void*>(static_cast<intptr_t>(socket)));
    BIO_set_init(bio, 1);
    SSL_set_bio(session.get(), bio, bio);

    in6_addr address;
    bool numeric =
        inet_pton(AF_INET, host.c_str(), &address) == 1 || inet_pton(AF_INET6, host.c_str(), &address) == 1;
    bool set = numeric ? X509_VERIFY_PARAM_set1_ip_asc(SSL_get0_param(session.get()), host.c_str()) == 1
                       : SSL_set1_host(session.get(), host.c_str()) == 1 &&
                             SSL_set_tlsext_host_name(session.get(), host.c_str()) == 1;
    if (!set) return fail("TlsInitializationFailed", tls_failure());
    SSL_set_connect_state(session.get());

    std::lock_guard lock(state_->mutex);
    auto known = state_->sessions.find(host);
    if (known != state_->sessions.end()) SSL_set_session(session.get(), known->second.get());
    return session;
}

void TlsFree::operator()(ssl_st* session) const { SSL_free(session); }

std::string tls_failure(const ssl_st* session) {
    long verdict = session ? SSL_get_verify_result(session) : X509_V_OK;
    if (verdict != X509_V_OK) return X509_verify_cert_error_string(verdict);
    unsigned long code = ERR_peek_last_error();
    const char* reason = code ? ERR_reason_error_string(code) : nullptr;
    return reason ? reason : "";
}

}  // namespace zelk
