/*
 * Chooses the words over an empty task and decides which names may appear in them. The greeting
 * follows a cycle of ten turns, takes the facts that are filled in and falls back to a general
 * sentence where one is empty. It puts a person or project in just as given, so first_name and
 * can_be_named have to filter them beforehand.
 */
#include "app/chat/greeting.h"

#include <algorithm>

#include "app/config/letters.h"
#include "background/notes/secret_text.h"
#include "base/text/characters.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"

namespace zelk::app {
namespace {

std::string_view role_greeting(std::string_view role) {
    if (role == "founder") return "What should we ship today?";
    if (role == "researcher") return "What should we explore today?";
    if (role == "designer") return "What should we design today?";
    return "What should we build today?";
}

std::string next_for(const std::string& whom) { return "What’s next for " + whom + "?"; }

}  // namespace

std::string greeting(const GreetingFacts& facts) {
    if (interface_language() != "en") return translate("What shall we work on?");
    const uint64_t turn = facts.turn % 10;
    // Turns 0, 4 and 8 of the ten greet by name. Without a name they go on to the switch: 0 asks
    // the role's question, 4 gives the default and 8 counts as 3, the project.
    if (turn % 4 == 0 && !facts.person.empty()) return "What’s next, " + facts.person + "?";
    const bool named = !facts.project.empty();
    switch (turn % 5) {
        case 0: return std::string(role_greeting(facts.role));
        case 1: return named ? next_for(facts.project) : "Where should we start?";
        case 2: return "What needs a closer look?";
        case 3: return named ? "Back to " + facts.project + "?" : "What’s on your mind?";
        default: return "What can we make better?";
    }
}

std::string first_name(std::string_view account) {
    const size_t size = count_characters(account);
    if (size < 2 || size > 16) return {};
    for (std::string_view no : {"admin", "root", "user", "test"})
        if (account == no) return {};
    if (!is_all_letters(account)) return {};
    // The first character may take several bytes, as "é" takes two in UTF-8, so the rest starts at
    // first.size() and not at 1.
    std::string_view first = first_characters(account, 1);
    return upper_letters(first).append(account.substr(first.size()));
}

bool can_be_named(std::string_view project) {
    if (project.empty() || count_characters(project) > 22) return false;
    if (project.find_first_of("\n/\\") != std::string_view::npos) return false;
    const std::string lower = lower_letters(project);
    return lower != "untitled" && lower != "project" && lower != "dynamic" &&
           !background::looks_like_secret(project);
}

}  // namespace zelk::app
