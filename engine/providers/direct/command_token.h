#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/crypto/hash.h"
#include "base/crypto/secret.h"
#include "base/net/http_client.h"
#include "base/sync/cancel.h"

// Tokens that a program of the user's prints, for connections that name one in their settings. One run serves
// all who need a token at the same time; the token is kept until it expires or is refused.
namespace zelk::providers {

struct CommandToken {
    Secret token;
    http::Headers headers;  // to be sent along
    uint64_t generation{};  // names it when it is refused
};

// `connection` is its fingerprint. The program starts in `folder`, or in the home folder. HelperFailed
// (command_token_failure says why), TooManyConnections beyond 32 of them, Cancelled, Timeout.
Result<CommandToken> get_command_token(const Digest& connection, const std::vector<std::string>& command,
                                       const Cancel& cancel, Deadline deadline,
                                       const std::string& folder = {});

// The server did not take it: the next request runs the program again.
void refuse_command_token(const Digest& connection, uint64_t generation);

// What went wrong in the connection's last run, for people; empty when nothing did.
std::string command_token_failure(const Digest& connection);

}  // namespace zelk::providers
