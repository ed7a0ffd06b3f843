#pragma once
#include <string_view>
#include <vector>

namespace zelk::tui {

struct Face;
struct PaletteWord;

void run_login(Face& face, std::string_view argument);
void run_logout(Face& face, std::string_view argument);
void run_provider(Face& face, std::string_view argument);

std::vector<PaletteWord> login_words(Face& face);
std::vector<PaletteWord> logout_words(Face& face);
std::vector<PaletteWord> provider_words(Face& face);

}  // namespace zelk::tui
