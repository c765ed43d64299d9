#include <archive.h>
#include <archive_entry.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "install/archive_piece.h"
#include "install/unpacked_setup.h"
#include "platform/files/file_lock.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/system/plain_box.h"
#include "platform/system/process.h"

// The beginning of the file that people download. It needs nothing but libc: it unpacks setup, with the libraries that
// setup needs, into a folder of its own, runs it and hands on its exit code. The file goes on with
//   setup                  a 7z archive of that program alone, its length in 8 bytes, the lowest first, and "QXSETUP1"
//   quorvane.packed.7z     length and mark as install/lzma_util.h has them
// The packed archive only stores quorvane.7z, which begins with what setup needs; "Installer/qt.rcc" ends that.
namespace {

using installer::ArchivePlace;
using platform::JoinPath;

__attribute__((section(".qxversion"), used, retain)) const char kVersion[] = QUORVANE_VERSION;

constexpr int kNoArchive = 13, kNotStarted = 22;
constexpr int kNotLoaded = 127;    // the code of a program that lacks a library of the system
constexpr int kTooOldSystem = 1;   // that of one made for a newer libc; setup has no such code
constexpr int64_t kStoredAt = 32;  // where a 7z archive has the content of its first file

bool WriteEntry(archive* reader, archive_entry* entry, const std::string& path) {
  platform::File target;
  if (!platform::CreateFolder(platform::FolderOf(path)) || !target.Open(path, platform::File::kCreate)) return false;
  const void* data = nullptr;
  size_t size = 0;
  la_int64_t offset = 0;
  int read = ARCHIVE_OK;
  while ((read = archive_read_data_block(reader, &data, &size, &offset)) == ARCHIVE_OK) {
    if (!target.Write({static_cast<const char*>(data), size})) return false;
  }
  if (read != ARCHIVE_EOF || !target.Close()) return false;
  std::error_code error;
  if (archive_entry_perm(entry) & 0100) std::filesystem::permissions(path, std::filesystem::perms::owner_all, error);
  return !error;
}

// Up to the entry whose name ends so; its path. "": it is not there, or something failed.
std::string Unpack(platform::File* file, const ArchivePlace& place, const std::string& folder, std::string_view last) {
  const auto piece = std::make_unique<installer::ArchivePiece>(file, place);
  const std::unique_ptr<archive, decltype(&archive_read_free)> reader(archive_read_new(), archive_read_free);
  archive_read_support_format_7zip(reader.get());
  archive_entry* entry = nullptr;
  bool good = piece->Open(reader.get()) == ARCHIVE_OK;
  while (good && archive_read_next_header(reader.get(), &entry) == ARCHIVE_OK) {
    const char* text = archive_entry_pathname(entry);
    const std::string name = text ? text : "";
    if (archive_entry_filetype(entry) != AE_IFREG || name.starts_with('/') || name.find("..") != name.npos) break;
    const std::string path = JoinPath(folder, name);
    good = WriteEntry(reader.get(), entry, path);
    if (good && name.ends_with(last)) return path;
  }
  return {};
}

// None: it cannot run in this folder.
std::optional<int> RunSetupIn(const std::string& parent, platform::File* file, const ArchivePlace& setup,
                              const ArchivePlace& needed, std::vector<std::string> command) {
  const std::string folder = platform::CreateTemporaryFolder(parent, installer::kUnpackedSetup);
  if (folder.empty()) return {};
  platform::FileLock lock;
  lock.TakeFolder(folder);
  std::optional<int> result;
  const std::string end = Unpack(file, needed, folder, "/Installer/qt.rcc");
  const std::string program = end.empty() ? "" : Unpack(file, setup, platform::FolderOf(end), "setup");
  if (!program.empty()) {
    command.front() = program;
    std::error_code error;  // files that the command line names lie here
    result = platform::RunProcess(command, {.folder = std::filesystem::current_path(error).string()});
  }
  platform::DeletePath(folder, true);
  return result;
}

}  // namespace

int main(int argc, char** argv) {
  const std::string own = platform::GetProgramFile();
  std::vector<std::string> command = {"", "--install-archive=" + own};
  command.insert(command.end(), argv + 1, argv + argc);
  const auto tell = [is_silent = std::ranges::count(command, "--silent-install") > 0](const std::string& text) {
    if (!is_silent) return platform::ShowPlainBox(text);
    fprintf(stderr, "%s\n", text.c_str());  // nobody waits for an update that runs by itself
  };
  platform::File file;
  const bool open = file.Open(own, platform::File::kRead);
  const auto find = [&](int64_t end, std::string_view mark) {
    return installer::FindArchive(&file, end, mark).value_or(ArchivePlace{.size = -1});
  };
  ArchivePlace packed = open ? find(file.size(), installer::kArchiveMark) : ArchivePlace{.size = -1};
  const ArchivePlace setup = packed.size < 0 ? packed : find(packed.begin, "QXSETUP1");
  if (setup.size < 0) {
    tell(own + " is damaged. Please download it again.");
    return kNoArchive;
  }
  packed.begin += kStoredAt;
  packed.size -= kStoredAt;
  installer::DeleteLeftSetups();
  // Some computers run nothing from their temporary folder.
  for (const auto folder :
       {platform::KnownFolder::kTemp, platform::KnownFolder::kRuntime, platform::KnownFolder::kData}) {
    const auto result = RunSetupIn(platform::GetKnownFolder(folder), &file, setup, packed, command);
    if (result == kTooOldSystem) {
      tell(
          "Quorvane's setup cannot start: it was made for a newer system than this one. Please update the system, or "
          "ask for a Quorvane that was made on a system as old as yours.");
    }
    if (result == kNotLoaded) {
      tell(
          "Quorvane's setup cannot start: a library of the system is missing, most likely libEGL.so.1. On Debian and "
          "Ubuntu it comes with the package libegl1. In a terminal setup says which one it is.");
    }
    if (result) return *result;
  }
  tell("Quorvane's setup could not be unpacked. Is the disk full?");
  return kNotStarted;
}
