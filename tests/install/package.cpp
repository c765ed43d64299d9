/*
 * Builds what the install tests work on: an environment that points into a temporary folder, and
 * packages for setup. A package grows from the inside out: a launcher that carries its version, a
 * 7z archive with the client's files, a second 7z around that one, and a setup file beside it.
 * Steps that fail are reported through the gtest macros and so fail the test that is running.
 */
#include "tests/install/package.h"

#include <archive.h>
#include <archive_entry.h>
#include <gtest/gtest.h>

#include "platform/system/process.h"

namespace installer {

// The class declares folder_ before environment_, so the folder exists when these paths are made
// from it, and it outlasts the environment.
Home::Home()
    : environment_({{"HOME", folder_ / "home"},
                    {"PATH", folder_ / "bin"},
                    {"XDG_CONFIG_HOME", folder_ / "home/.config"},
                    {"XDG_CONFIG_DIRS", folder_ / "etc"},
                    {"XDG_DATA_HOME", folder_ / "home/.local/share"},
                    {"XDG_DATA_DIRS", folder_ / "share"},
                    {"XDG_RUNTIME_DIR", folder_ / "run"},
                    {"XDG_CURRENT_DESKTOP", "XFCE"},
                    {"LANG", "C.UTF-8"}}) {
  for (const char* folder : {"home/Desktop", "home/.config", "home/.local/share/applications", "run"})
    std::filesystem::create_directories(folder_ / folder);
}

void WriteArchive(const std::string& path, const std::map<std::string, std::string>& entries) {
  archive* writer = archive_write_new();
  archive_write_set_format_7zip(writer);
  // ASSERT_EQ returns at once, which gtest allows only in a function that returns void.
  ASSERT_EQ(archive_write_open_filename(writer, path.c_str()), ARCHIVE_OK) << archive_error_string(writer);
  for (const auto& [name, content] : entries) {
    archive_entry* entry = archive_entry_new();
    // For "x -> y" this is 1: the path is "x" and the target starts at 1 + 4. Without an arrow it
    // is npos, and substr takes the whole name.
    const size_t arrow = name.find(" -> ");
    archive_entry_set_pathname(entry, name.substr(0, arrow).c_str());
    archive_entry_set_perm(entry, 0755);
    archive_entry_set_mtime(entry, 1'700'000'000, 0);
    archive_entry_set_filetype(entry, content == "/" ? AE_IFDIR : AE_IFREG);
    if (arrow != std::string::npos) {
      archive_entry_set_filetype(entry, AE_IFLNK);
      archive_entry_set_symlink(entry, name.substr(arrow + 4).c_str());
    } else if (content != "/") {
      // The size is part of the header, so it has to be set before the header is written.
      archive_entry_set_size(entry, static_cast<int64_t>(content.size()));
    }
    EXPECT_EQ(archive_write_header(writer, entry), ARCHIVE_OK) << archive_error_string(writer);
    if (content != "/" && arrow == std::string::npos) archive_write_data(writer, content.data(), content.size());
    archive_entry_free(entry);
  }
  // Closing still writes to the file, so an error can first show up here.
  EXPECT_EQ(archive_write_close(writer), ARCHIVE_OK) << archive_error_string(writer);
  archive_write_free(writer);
}

std::string MakeLauncher(const std::string& folder, const std::string& version) {
  const std::string text = folder + "/version.txt", program = folder + "/launcher";
  test::WriteText(text, version);
  // Home sets a PATH that leads into its own folder, so both programs are named by their full
  // paths.
  EXPECT_EQ(platform::RunProcess({"/usr/bin/objcopy", "--add-section", ".qxversion=" + text, "/bin/sleep", program}),
            0);
  return test::ReadText(program);
}

std::string Home::MakePackage(const std::string& version) const {
  const std::string folder = folder_ / ("package-" + version), bin = "Quorvane-Bin/";
  std::filesystem::create_directories(folder);
  WriteArchive(folder + "/quorvane.7z", {{bin + "quorvane", MakeLauncher(folder, version)},
                                         {bin + version + "/libquorvane.so", "client " + version},
                                         {bin + version + "/lib/ü 1.so", std::string(100'000, version[0])},
                                         {bin + version + "/quorvane.png", "icon"}});
  WriteArchive(folder + "/quorvane.packed.7z", {{"quorvane.7z", test::ReadText(folder + "/quorvane.7z")}});
  std::filesystem::remove(folder + "/quorvane.7z");
  test::WriteText(folder + "/setup", "setup " + version);
  std::filesystem::permissions(folder + "/setup", std::filesystem::perms::owner_all);
  return folder + "/quorvane.packed.7z";
}

}  // namespace installer
