#pragma once
#include <string>

#include "base/error.h"
#include "base/files/folder.h"

namespace zelk {

// Where the user's things are. HOME when it is an absolute path, else the folder above
// ZELK_HOME, else nothing.
std::string home_folder();

// Zelk's own folder: ZELK_HOME without its trailing slashes, else ~/.zelk; empty when neither is known.
std::string state_folder();

// A path in that folder, as in state_path("logs/trace.log"); empty when the folder is not known.
std::string state_path(std::string_view rest);

// How people know that folder: "~/.zelk" or "$ZELK_HOME".
std::string_view state_folder_label();

// Whether ZELK_HOME can be used: absolute, neither the root nor HOME, not below a file. The error's text is a
// sentence for the user. Makes the folders above it; called once, early in main.
Result<void> check_state_folder();

enum class StateUse {
    read,    // nothing is made: closed when there is none; refused when others can write to it
    repair,  // the same, but that right is taken away from them
    write,   // made when missing, and private from then on
};
Result<Folder> open_state_folder(StateUse use);

}  // namespace zelk
