#pragma once
#include <string>
#include <string_view>

namespace zelk::tui {

struct Face;

// /trust lists what the folder brings along and would start; "/trust yes" lets exactly that run.
void run_trust(Face& face, std::string_view word);
std::string trust_news(Face& face);  // what it does right now, for the last row

}  // namespace zelk::tui
