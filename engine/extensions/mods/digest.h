#pragma once
#include <optional>

#include "base/crypto/hash.h"
#include "base/files/folder.h"

namespace zelk::extensions::mods {

// What a mod may hold.
inline constexpr int kMostDepth = 64;  // folders within each other, its own too
inline constexpr size_t kMostFiles = 4096;
inline constexpr uint64_t kMostBytes = 64 << 20;

// Of the names, contents and execute permissions of all files in a mod's folder, but not of where it came
// from: two that are equal are the same mod. Nothing: it holds more than it may, or something else than files
// and folders, or it changes just now.
Result<std::optional<Digest>> digest_of(const Folder& mod);

}  // namespace zelk::extensions::mods
