/*
 * Tells from the text of a path alone whether the file counts as sensitive. Each folder on the way
 * is checked first, then the file's name against whole names, beginnings and endings, and last a
 * few names that count only in a certain folder.
 */
#include "engine/workspace/capture/sensitive_path.h"

#include <algorithm>

#include "base/text/cut.h"

namespace zelk::workspace {
namespace {

using std::string_view;

constexpr string_view kFolders[]{".ssh", ".gnupg", ".aws"};
constexpr string_view kNames[]{
    ".env",         ".envrc",      ".netrc",           ".npmrc",       ".pgpass",    ".pypirc",
    "auth.json",    "credentials", ".git-credentials", "hosts.yml",    ".htpasswd",  "credentials.json",
    "secrets.yaml", "secrets.yml", "secrets.json",     "secrets.toml", "secrets.env"};
// The dot at the end of ".env." matters: ".env.local" matches, ".environment" doesn't. "id_rsa"
// also takes in "id_rsa.pub".
constexpr string_view kBeginnings[]{".env.", "id_rsa", "id_ed25519", "id_ecdsa", "id_dsa"};
constexpr string_view kEndings[]{".pem", ".key", ".p12", ".keystore", ".jks", ".tfvars", ".tfvars.json"};

bool ends(string_view name, string_view with) {
    return name.size() >= with.size() && equal_ignoring_case(name.substr(name.size() - with.size()), with);
}

}  // namespace

bool is_sensitive_path(string_view path) {
    const size_t last = path.rfind('/');
    const string_view name = path.substr(last + 1);  // npos + 1 is 0
    string_view folder, above;                       // the last two
    if (last != path.npos) {
        for (string_view rest = path.substr(0, last);;) {
            const size_t end = rest.find('/');
            // Moves the window on by one folder. For "a/.config/gcloud/x" the third round has
            // folder "gcloud" and above ".config", which matches. After the loop, folder is the
            // one that holds the file, as the checks at the end need it.
            above = folder;
            folder = rest.substr(0, end);
            if (std::ranges::any_of(kFolders,
                                    [&](string_view one) { return equal_ignoring_case(folder, one); }))
                return true;
            if (equal_ignoring_case(folder, "gcloud") && equal_ignoring_case(above, ".config")) return true;
            if (end == rest.npos) break;
            rest.remove_prefix(end + 1);
        }
    }
    auto is = [&](string_view one) { return equal_ignoring_case(name, one); };
    // Without a slash in the path folder is empty, so a bare "config" or "config.json" doesn't
    // match.
    return std::ranges::any_of(kNames, is) ||
           std::ranges::any_of(kBeginnings,
                               [&](string_view one) { return starts_ignoring_case(name, one); }) ||
           std::ranges::any_of(kEndings, [&](string_view one) { return ends(name, one); }) ||
           (name.starts_with('.') && ends(name, "_history")) ||
           (starts_ignoring_case(name, "service-account") && ends(name, ".json")) ||
           (name == "config.json" && folder == ".docker") || (name == "config" && folder == ".kube");
}

}  // namespace zelk::workspace
