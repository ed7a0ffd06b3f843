/*
 * Compares owners by the effective user id, not the real one.
 */
#include "base/files/owner.h"

#include <unistd.h>

namespace zelk {

bool counts_for(const struct stat& file, uid_t folder_owner) {
    return file.st_uid == 0 || file.st_uid == ::geteuid() || file.st_uid == folder_owner;
}

}  // namespace zelk
