/*
 * Builds the sentences people read when installed mods or their providers can't be used; names of
 * mods and providers pass through printable first, while a reason goes in as the caller gives it.
 */
#include "engine/extensions/mods/notices.h"

#include <fmt/format.h>

#include "base/text/display.h"

namespace zelk::extensions {

std::string mods_folder_notice(std::string_view reason) {
    return fmt::format("mods folder could not be read: {}.", reason);
}
std::string too_many_mods_notice() {
    // The limit comes from kMostMods, so the sentence follows that constant.
    return fmt::format("more than {} mods are installed; extra mods were skipped.", kMostMods);
}
std::string mod_providers_notice(std::string_view mod, std::string_view reason) {
    return fmt::format("mod {}: providers: {}.", printable(mod), reason);
}
std::string mod_provider_notice(std::string_view mod, std::string_view provider, std::string_view reason) {
    return fmt::format("mod {}: providers.{}: {}.", printable(mod), printable(provider), reason);
}

}  // namespace zelk::extensions
