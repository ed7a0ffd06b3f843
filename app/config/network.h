#pragma once
#include <string>

#include "base/error.h"

namespace zelk::app {

// How the window and its engines reach the network: a part of desktop.json, which other parts share.
struct Network {
    std::string proxy;       // an address; empty: none
    std::string exceptions;  // hosts that are reached without it, as the person wrote them
};
Network load_network();
void use_network(const Network& network);  // this process does; engines read the file when they start
// The error's text is a sentence for people.
Result<void> save_network(const Network& network);

}  // namespace zelk::app
