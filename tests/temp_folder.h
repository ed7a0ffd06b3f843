#pragma once
#include <string>

namespace zelk::test {

// An empty folder of the test's own, removed with all that is in it.
class TempFolder {
public:
    TempFolder();
    ~TempFolder();
    TempFolder(const TempFolder&) = delete;
    TempFolder& operator=(const TempFolder&) = delete;
    const std::string& path() const { return path_; }
    std::string operator/(const std::string& name) const { return path_ + "/" + name; }

    // Makes missing folders; the file is 0600.
    std::string write(const std::string& name, const std::string& bytes) const;
    std::string read(const std::string& name) const;

private:
    std::string path_;
};

// Sets an environment variable (or removes it) while it lives.
class TempEnvironment {
public:
    TempEnvironment(const char* name, const char* value);
    ~TempEnvironment();
    TempEnvironment(const TempEnvironment&) = delete;
    TempEnvironment& operator=(const TempEnvironment&) = delete;

private:
    std::string name_, before_;
    bool had_;
};

}  // namespace zelk::test
