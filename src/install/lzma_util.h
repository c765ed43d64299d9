#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "install/archive_piece.h"

namespace installer {

// What an installation is made of:
//   quorvane.packed.7z    holds quorvane.7z and only stores it
//   quorvane.7z           Quorvane-Bin/quorvane, the launcher, and Quorvane-Bin/<version>/… with all else, among it
//                         quorvane.png, the icon of 128 pixels
// A packed archive may also lie behind a program (archive_piece.h), with kArchiveMark.
// The section ".qxarchives" of setup has a line with the SHA-256 of each archive that belongs to it, in small
// hexadecimal digits: others are refused. A setup without this section belongs to a developer and takes those that its
// command line names.

// Unpacks a 7z archive. It holds files and folders: when a name leads out of its folder, or there is a link, the
// archive is refused. Results are 0, or the numbers below, or the system's.
class LzmaUtil {
 public:
  enum { kMissing = 2, kNoRight = 5, kDamaged = 6, kDiskFull = 112 };

  // `list`: lines with the checksums of archives that we may take; none when it is empty.
  int OpenArchive(const std::string& path, std::string_view list = {});
  // `last_path`: of the last entry.
  int Extract(const std::string& folder, std::string* last_path = nullptr);

 private:
  std::string Hash();
  int Read(const std::string* folder, std::string* last_path);  // null: it only looks

  platform::File file_;
  ArchivePlace place_{.size = -1};
  bool known_ = false;  // its checksum says that it is ours
};

std::string GetArchiveChecksums();  // the section of this setup; ""

}  // namespace installer
