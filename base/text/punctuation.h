#pragma once

namespace zelk {

// Whether words end at the character: blanks, punctuation, symbols and emoji of any script. The underscore is
// part of a word.
bool ends_word(char32_t character);

}  // namespace zelk
