// The standard headers that most files need, compiled once for all of them. Each file still includes what it
// uses.
#pragma once
#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <expected>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <variant>
#include <vector>
