#pragma once
#include <sys/stat.h>

namespace zelk {

// Whether what lies above a folder counts there: it belongs to the person, to root or to the folder's owner.
// In places such as /tmp every user of the machine can put something above the folders of others.
bool counts_for(const struct stat& file, uid_t folder_owner);

}  // namespace zelk
