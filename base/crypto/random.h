#pragma once
#include <cstddef>
#include <string>

namespace zelk {

// From the kernel's source for keys.
void random_bytes(void* bytes, size_t size);
std::string random_bytes(size_t size);

std::string random_hex(size_t bytes);  // two lowercase digits for each

// 12 characters of A-Z a-z 0-9 _ -, the first no "-": good as a file's name and as a word of a command line.
std::string random_id();

}  // namespace zelk
