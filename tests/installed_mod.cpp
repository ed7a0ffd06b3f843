/*
 * Writes a mod's mod.json into a store folder and points a link with the mod's name at it; a later
 * call with another version moves the link.
 */
#include "tests/installed_mod.h"

#include <unistd.h>

namespace zelk::test {

std::string install_mod(const TempFolder& home, const std::string& name, std::string_view manifest,
                        char version, const std::string& state) {
    const std::string files = ".store/" + name + "-" + std::string(15, 'a') + version;
    home.write(state + "mods/" + files + "/mod.json", R"({"name": ")" + name + R"(", "version": "1.)" +
                                                          version + "\"" + std::string(manifest) + "}");
    // The old link goes first, since symlink fails where a name exists.
    const std::string link = home / (state + "mods/" + name);
    ::unlink(link.c_str());
    (void)!::symlink(files.c_str(), link.c_str());
    return state + "mods/" + files;
}

}  // namespace zelk::test
