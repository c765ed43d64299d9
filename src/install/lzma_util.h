#pragma once

#include <optional>
#include <string>

namespace installer {

// What an installation is made of:
//   quorvane.packed.7z    holds quorvane.7z and only stores it
//   quorvane.7z           Quorvane-Bin/quorvane, the launcher, and Quorvane-Bin/<version>/… with all else
// A packed archive may also lie behind a program; the file then ends with the archive's length, 8 bytes, the lowest
// first, and kArchiveMark. The section ".qxarchives" of setup has a line with the SHA-256 of each archive that belongs
// to it, in small hexadecimal digits: others are refused. A setup without this section belongs to a developer and takes
// those that its command line names.
constexpr char kArchiveMark[] = "QXARCHIV";

// The results are 0, 2 missing, 5 no right, 6 damaged or not ours, 112 disk full.
class LzmaUtil {
 public:
  // Refuses the whole archive before it writes when a name leads out of the folder or an entry is a link out of it.
  static int ExtractArchive(const std::string& archive, const std::string& folder, std::string* last_path = nullptr);
};

}  // namespace installer
