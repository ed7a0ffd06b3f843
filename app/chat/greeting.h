#pragma once
#include <cstdint>
#include <string>

namespace zelk::app {

// What the words over an empty task depend on.
struct GreetingFacts {
    uint64_t turn = 0;    // grows with each new task, so that the words change
    std::string role;     // "founder", "designer", "researcher" or anything else
    std::string person;   // the name of the account; empty: not to be used
    std::string project;  // as it is shown; empty: none that could be named
};
std::string greeting(const GreetingFacts& facts);

// The account's name as it greets somebody: "élodie" is "Élodie". Empty unless it looks like a first name.
std::string first_name(std::string_view account);

// Whether a project's name reads well in a sentence.
bool can_be_named(std::string_view project);

}  // namespace zelk::app
