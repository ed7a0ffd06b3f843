#pragma once
#include <functional>
#include <set>
#include <string>

#include "engine/sessions/open_session.h"
#include "engine/sessions/store/store.h"

namespace zelk::test {

ToolStep step_of(std::string text, std::string id, std::string output);  // one call to read_file
Turn plain_turn(std::string prompt, size_t steps);
Turn rich_turn();  // everything that a completed turn can hold
Turn interrupted_turn();

// What a person would miss of a session: each prompt, picture, call, output, message and answer by its text
// or id, pictures and outputs by their SHA-256.
using Pieces = std::set<std::string>;
Pieces pieces_of(const Turn& turn);
Pieces pieces_of(const sessions::LoadedSession& session);

// Writes a session with every kind of record, picture and output. Its last turn still runs when this returns.
// `promise` hears what must be there from then on, whatever happens.
std::unique_ptr<sessions::OpenSession> write_sample_session(
    const std::function<void(const std::string& id, const Pieces& pieces)>& promise = {});

// Until the index's file holds all that this process told it. A process that ends waits a moment only.
void settle_index(sessions::SessionStore& store);

}  // namespace zelk::test
