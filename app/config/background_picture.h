#pragma once
#include <string>

#include "background/store/app_store.h"
#include "base/error.h"

namespace zelk::app {

// A copy of the file becomes the picture behind the pages. On a worker; the error's text is a sentence for
// people.
Result<void> use_background_picture(background::AppStore& store, const std::string& file);

}  // namespace zelk::app
