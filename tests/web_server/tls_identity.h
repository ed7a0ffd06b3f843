#pragma once
#include <memory>
#include <string>
#include <vector>

struct ssl_ctx_st;

namespace zelk::test {

// A key and a certificate for these hosts, which vouches for itself: who is to believe it gets its pem().
class TlsIdentity {
public:
    explicit TlsIdentity(const std::vector<std::string>& hosts);
    ~TlsIdentity();
    std::string pem() const;
    std::shared_ptr<ssl_ctx_st> server() const;  // what a server's connections begin with

private:
    struct Pair;
    std::unique_ptr<Pair> pair_;
};

}  // namespace zelk::test
