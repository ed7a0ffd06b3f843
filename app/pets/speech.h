#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "app/state/thread_state.h"

// What pets say, and how the agent's words become short enough for them.
namespace zelk::app {

struct PetRecord;

enum class PetEvent : uint8_t { done, failed, permission, question, poke, wake };
// `counter` goes up with each of them: stroking it again gets another line.
std::string pet_line(const PetRecord& pet, PetEvent event, uint64_t counter);

std::string one_line_text(std::string_view text, size_t characters);  // cut without a sign of it
std::string shortened(std::string_view text, size_t characters);      // "…" where something is gone

// The answer of the last turn in a line; empty where it says nothing, or might hold a secret.
std::string reply_summary(const std::vector<TranscriptItem>& items);

}  // namespace zelk::app
