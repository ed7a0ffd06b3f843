#pragma once
#include <string_view>

#include "background/store/app_store.h"

namespace zelk::app {

// The language that the person chose, else that of the environment, with the texts that we carry in it.
void use_chosen_language(const background::AppStore& store);

// Its preference: a code of interface_languages(); empty where none of them is chosen.
std::string_view chosen_language(const background::AppStore& store);

}  // namespace zelk::app
