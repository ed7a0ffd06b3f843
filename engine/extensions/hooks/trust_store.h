#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/files/file.h"

namespace zelk::extensions {

inline constexpr std::string_view kTrustFile = "hooks-trust.json";  // in zelk's folder

// What the person decided about hooks. Paths and ids are compared byte for byte.
struct HookTrustStore {
    struct Approval {
        std::string path;
        std::optional<std::string> workspace;  // of hooks that the file has for one folder
        std::string hooks_sha256;              // 64 digits, lowercase
    };
    struct Disabled {
        std::string workspace, id;
        bool operator==(const Disabled&) const = default;
    };
    struct Trusted {  // nobody here makes these; they are kept
        std::string digest, label;
        std::optional<std::string> identity;
        bool by_agent{};
    };
    std::vector<Trusted> trusted;
    std::vector<std::string> folders;  // trusted as a whole
    std::vector<Approval> approved;
    std::vector<Disabled> disabled;

    static Result<HookTrustStore> parse(const std::string& text);  // TrustFileInvalid; empty: nothing yet
    std::string json() const;

    const Approval* find(std::string_view path, const std::optional<std::string>& workspace) const;
    // Each answers whether anything changed.
    bool approve(const Approval& approval);
    bool trust_folder(const std::string& folder);
    bool disable(const Disabled& hook, bool off);
};

// As it is now; a missing file is an empty store. TrustFileUnsafe when others can write it,
// TrustFileNotRegular, TrustFileInvalid, TrustFileUnreadable.
Result<HookTrustStore> read_trust_store();

// A change of it: nobody else changes it from open() to the end of this value.
class TrustEdit {
public:
    // TrustFileBusy, TrustRefused when it can't be read, TrustFileNotSaved when it can't be locked; the text
    // of the last is the name of what went wrong.
    static Result<TrustEdit> open();
    HookTrustStore store;  // to be changed, then saved
    Result<void> save();   // TrustFileNotSaved, as above

private:
    TrustEdit(Folder folder, FileLock lock, HookTrustStore now)
        : store(std::move(now)), folder_(std::move(folder)), lock_(std::move(lock)) {}
    Folder folder_;
    FileLock lock_;
};

}  // namespace zelk::extensions
