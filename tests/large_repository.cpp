/*
 * Builds one git repository for the whole process on first use, with its files spread over folders
 * of 300: file 301 is f1/301.
 */
#include "tests/large_repository.h"

#include "base/process/child.h"

namespace zelk::test {
namespace {

constexpr int kFiles = 90'000, kInAFolder = 300;

std::string name_of(int file) { return "f" + std::to_string(file / kInAFolder) + "/" + std::to_string(file); }

}  // namespace

const LargeRepository& LargeRepository::get() {
    static const LargeRepository only;
    return only;
}

LargeRepository::LargeRepository() {
    for (int i = 0; i < kFiles; ++i) folder_.write(name_of(i), std::to_string(i));
    (void)run(
        {.argv = {"sh", "-c", "git init -q; git add .; git -c user.name=a -c user.email=a@b commit -qm a"},
         .cwd = folder_.path()},
        {});
}

void LargeRepository::change(int files, int round) const {
    // File i * 300 is the first of folder i, so there are 300 folders to change; a round equal to
    // the file's number leaves its committed content.
    for (int i = 0; i < files; ++i) folder_.write(name_of(i * kInAFolder), std::to_string(round));
}

}  // namespace zelk::test
