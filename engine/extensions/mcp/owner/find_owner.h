#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/net/connection.h"
#include "engine/extensions/mcp/owner/messages.h"

// The owner's place: one for each state folder and build, so that engines of different builds never meet.
namespace zelk::extensions::mcp {

constexpr std::string_view kOwnerForm = "--zelk-internal-mcp-owner";  // the program starts itself so
// What it writes then; nothing when another one listens, or is about to.
constexpr char kListens = 1, kCannotListen = 2;

struct OwnerNames {  // in the folder `run` of the state folder
    std::string socket, lock;
};
const OwnerNames& owner_names();

// Connected, greeted and welcomed. Starts one when none runs, if it may. SharingUnavailable, Cancelled.
Result<Connection> find_owner(const std::string& state_folder, bool may_start, Deadline deadline,
                              const Cancel& cancel);

// How those are that an owner runs now, by the keys of their launches; nothing when there is none.
std::vector<Peeked> peek_at_owner(const std::string& state_folder, std::vector<std::string> servers);

}  // namespace zelk::extensions::mcp
