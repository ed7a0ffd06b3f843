#pragma once
#include <functional>
#include <string>

#include "base/upgrade/release.h"

namespace zelk::upgrade {

using Progress = std::function<void(uint64_t done, uint64_t all)>;  // all: 0 when nobody knows

// Brings the release into the place of the program, with the window's module beside it. It is downloaded,
// proven, and has run before anything is replaced; at every moment a whole program lies there.
// DownloadFailed, ChecksumFetchFailed, ChecksumMismatch, SignatureInvalid, ExtractionFailed, DoesNotRun,
// ReplaceFailed, CantBeReplaced (no right to, or a build in its source folder), ReleaseTooOld (as
// goes_back says), Cancelled.
Result<void> install_release(const Source& source, const Release& release, const std::string& program,
                             const Progress& progress, const Cancel& cancel);

// Whether a newer one of its channel was installed already. Old releases are signed, too, and a server may
// name one of them: out of a stale cache, or because somebody else holds it.
bool goes_back(const Source& source, const Build& build);

// Whether that would be refused, for whoever can spare the download.
bool can_be_replaced(const std::string& program);

// Of what any function of this folder fails with, and the disk's reason where it has one.
std::string upgrade_error_text(const Error& error);

}  // namespace zelk::upgrade
