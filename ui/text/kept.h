#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>

namespace zelk::ui {

// Values by their content, in bounded memory: what nobody asked for while half of it was filled anew goes.
// `T` says how many `bytes_used` it has.
template <typename T>
class Kept {
public:
    explicit Kept(size_t bytes) : half_(bytes / 2) {}

    // `make` gets the key as it is kept, for as long as the value lives.
    template <typename Make>
    std::shared_ptr<const T> get(std::string_view key, Make make) {
        if (auto known = fresh_.find(key); known != fresh_.end()) return value_of(known->second);
        std::shared_ptr<const Entry> entry;
        if (auto known = old_.find(key); known != old_.end()) {
            entry = known->second;
            old_.erase(known);
        } else {
            entry = std::make_shared<const Entry>(key, make);
        }
        if (filled_ > half_) {
            old_ = std::exchange(fresh_, {});
            filled_ = 0;
        }
        filled_ += key.size() + sizeof(Entry) + 64 + entry->value.bytes_used();
        fresh_.emplace(entry->key, entry);
        return value_of(entry);
    }
    void clear() { fresh_.clear(), old_.clear(), filled_ = 0; }

private:
    struct Entry {
        template <typename Make>
        Entry(std::string_view name, Make& make) : key(name), value(make(std::string_view(key))) {}
        std::string key;
        T value;
    };
    static std::shared_ptr<const T> value_of(const std::shared_ptr<const Entry>& entry) {
        return {entry, &entry->value};
    }
    std::unordered_map<std::string_view, std::shared_ptr<const Entry>> fresh_, old_;
    size_t half_, filled_ = 0;
};

}  // namespace zelk::ui
