#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace zelk::tui {

struct CommandLine;
struct Face;
struct PaletteWord;

void run_login(Face& face, std::string_view argument);
void run_logout(Face& face, std::string_view argument);
void run_provider(Face& face, std::string_view argument);

// The line of a command as it may come back later: who types a key behind /login hasn't given it away.
std::string without_key(const CommandLine& command, std::string_view line);

std::vector<PaletteWord> login_words(Face& face);
std::vector<PaletteWord> logout_words(Face& face);
std::vector<PaletteWord> provider_words(Face& face);

}  // namespace zelk::tui
