#pragma once
#include "engine/sessions/store/durable_session.h"

namespace zelk::sessions {

// Earlier versions kept a session's files outside its folder, in session-files/<id>: they move into its
// blobs, and its terminals to where they are now. What can't be moved stays for the next time.
void adopt_side_files(DurableSession& session);

}  // namespace zelk::sessions
