/*
 * Describes the mounted file systems that can hold a user's files. ReadMounts turns the kernel's
 * mount table into a map by mount point, KindOf sorts out what is no place for files, and
 * MakeVolume adds sizes and flags. ListVolumes goes through the whole map, while GetVolumeOf and
 * IsMountPoint look up single folders in it. The table is read anew on each call, so mounts may
 * differ between two calls.
 */
#include "platform/files/volumes.h"

#include <limits.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <map>

#include "platform/files/files.h"
#include "platform/files/path.h"

namespace platform {
namespace {

// `source` is a device path such as /dev/sda1 for a disk, but can be any word for a file system
// without a device.
struct Mount {
  std::string point, type, source;
};

// The kernel writes blanks and backslashes as \040 and \134.
std::string Unescape(std::string_view text) {
  std::string plain;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '\\' && i + 3 < text.size()) {
      // Three octal digits make one character: \040 is 0 * 64 + 4 * 8 + 0 = 32, a blank.
      plain += static_cast<char>((text[i + 1] - '0') * 64 + (text[i + 2] - '0') * 8 + text[i + 3] - '0');
      i += 3;
    } else {
      plain += text[i];
    }
  }
  return plain;
}

// The parts point into `text`, which must outlive them. Two separators in a row give an empty
// part, one at the end gives none.
std::vector<std::string_view> Split(std::string_view text, char separator) {
  std::vector<std::string_view> parts;
  while (!text.empty()) {
    const size_t end = std::min(text.find(separator), text.size());
    parts.push_back(text.substr(0, end));
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return parts;
}

// By mount point; a later mount hides an earlier one at the same place.
std::map<std::string, Mount> ReadMounts() {
  std::map<std::string, Mount> mounts;
  const std::string text = ReadFile("/proc/self/mountinfo", 1 << 24).value_or("");
  for (std::string_view line : Split(text, '\n')) {
    // 36 35 98:0 /root /mount/point options [optional fields] - type source options
    const auto words = Split(line, ' ');
    const auto dash = std::find(words.begin(), words.end(), "-");
    // The number of optional fields varies, so type and source are counted from the dash. A line
    // without a dash gives a distance of 0 and is skipped here too.
    if (words.size() < 5 || words.end() - dash < 3) continue;
    Mount mount{Unescape(words[4]), std::string(dash[1]), Unescape(dash[2])};
    mounts[mount.point] = mount;
  }
  return mounts;
}

bool IsOneOf(std::string_view text, std::initializer_list<std::string_view> list) {
  return std::find(list.begin(), list.end(), text) != list.end();
}

// A device on a card or stick, or an encrypted one that lies on such a device.
bool IsRemovable(const std::string& source) {
  struct stat status;
  // Network and memory file systems have no block device as their source and end here.
  if (!source.starts_with("/dev/") || stat(source.c_str(), &status) != 0 || !S_ISBLK(status.st_mode)) return false;
  std::string device =
      "/sys/dev/block/" + std::to_string(major(status.st_rdev)) + ":" + std::to_string(minor(status.st_rdev));
  // An encrypted device lists the one below it in "slaves"; following the first entry leads down
  // to the partition or disk. The bound of 8 layers ends the walk in any case.
  for (int i = 0; i < 8; ++i) {
    const std::string below = JoinPath(device, "slaves");
    const auto slaves = IsFolder(below) ? ListFolder(below) : std::vector<FileInfo>();
    if (slaves.empty()) break;
    device = JoinPath(below, slaves[0].name);
  }
  char path[PATH_MAX];
  // Entries in /sys/dev/block are links. Resolved, the path names the buses on the way to the
  // device, which is what the search for "/usb" needs.
  if (!realpath(device.c_str(), path)) return false;
  if (std::string_view(path).find("/usb") != std::string_view::npos) return true;
  // A partition has no "removable" file, but the disk has one, in the folder above: for sda1 it is
  // that of sda. The first such file decides.
  for (const std::string& disk : {std::string(path), FolderOf(path)}) {
    if (const std::string file = JoinPath(disk, "removable"); PathExists(file)) {
      return ReadFile(file, 16).value_or("").starts_with('1');
    }
  }
  return false;
}

// None: not a place for files.
std::optional<Volume::Kind> KindOf(const Mount& mount) {
  if (IsOneOf(mount.type, {"tmpfs", "ramfs"})) return Volume::kMemory;
  if (IsOneOf(mount.type, {"nfs", "nfs4", "cifs", "smb3", "9p", "ceph", "afs", "fuse.sshfs", "fuse.davfs2",
                           "fuse.rclone", "fuse.glusterfs", "fuse.s3fs"})) {
    return Volume::kNetwork;
  }
  // These hold files although the kernel lists them as needing no device, so they must be named
  // before the test below.
  if (IsOneOf(mount.type, {"overlay", "zfs", "virtiofs", "bcachefs"})) return Volume::kFixed;
  // The rest of what needs no device shows the state of the system or of a program.
  static const std::string known = "\n" + ReadFile("/proc/filesystems", 1 << 16).value_or("");
  // Lines read "nodev", a tab and the type, or only a tab and the type. With a line break before
  // the tab, only the second sort matches.
  if (known.find("\n\t" + mount.type + "\n") == std::string::npos) return std::nullopt;
  return IsRemovable(mount.source) ? Volume::kRemovable : Volume::kFixed;
}

std::optional<Volume> MakeVolume(const Mount& mount) {
  const auto kind = KindOf(mount);
  struct stat status, system;
  struct statvfs space;
  // The kind is tested first, so that file systems sorted out by it are not touched at all. A
  // mount point can also be a single file, and one without blocks has no room to tell of.
  if (!kind || stat(mount.point.c_str(), &status) != 0 || !S_ISDIR(status.st_mode) ||
      statvfs(mount.point.c_str(), &space) != 0 || space.f_blocks == 0) {
    return std::nullopt;
  }
  Volume volume;
  volume.kind = *kind;
  volume.mount_point = mount.point;
  volume.device = status.st_dev;
  // f_bavail leaves out blocks that are reserved for root. Both counts are in units of f_frsize:
  // 1000 blocks of 4096 bytes are 4096000 bytes.
  volume.free_bytes = static_cast<int64_t>(space.f_bavail) * static_cast<int64_t>(space.f_frsize);
  volume.total_bytes = static_cast<int64_t>(space.f_blocks) * static_cast<int64_t>(space.f_frsize);
  volume.writable = (space.f_flag & ST_RDONLY) == 0;
  volume.holds_system = stat("/", &system) == 0 && system.st_dev == status.st_dev;
  return volume;
}

}  // namespace

std::vector<Volume> ListVolumes() {
  std::vector<Volume> volumes;
  for (const auto& [point, mount] : ReadMounts()) {
    auto volume = MakeVolume(mount);
    if (!volume) continue;
    // One device can be mounted at several places. At equal length the mount point that sorts
    // first stays.
    const auto same = std::find_if(volumes.begin(), volumes.end(),
                                   [&](const Volume& other) { return other.device == volume->device; });
    if (same == volumes.end()) {
      volumes.push_back(std::move(*volume));
    } else if (point.size() < same->mount_point.size()) {
      *same = std::move(*volume);
    }
  }
  return volumes;
}

std::optional<Volume> GetVolumeOf(const std::string& path) {
  char real[PATH_MAX];
  struct stat status;
  if (!realpath(path.c_str(), real) || stat(real, &status) != 0) return std::nullopt;
  // The innermost mount that holds it. Its device would not do: a sub-volume that is not mounted has one of its own.
  const auto mounts = ReadMounts();
  // Each step drops one component, from "/a/b" to "/a" to "/", so the first hit is the innermost
  // mount and the walk ends at the root.
  for (std::string folder = real;; folder = FolderOf(folder)) {
    if (const auto found = mounts.find(folder); found != mounts.end()) {
      auto volume = MakeVolume(found->second);
      // The device of the path itself, so that it equals the one in its FileInfo; the other values
      // are those of the mount.
      if (volume) volume->device = status.st_dev;
      return volume;
    }
    if (folder == "/") return std::nullopt;
  }
}

bool IsMountPoint(const std::string& folder) {
  char real[PATH_MAX];
  if (!realpath(folder.c_str(), real)) return false;
  const auto mounts = ReadMounts();
  const auto found = mounts.find(real);
  // A disk mounted over an autofs entry at the same place has replaced it in the map, and then the
  // answer is true.
  return found != mounts.end() && found->second.type != "autofs";  // which waits for a disk
}

}  // namespace platform
