/*
 * Looks up skins, images and texts in one open zip archive or, when none is open, in folders on
 * disk. The archive and both folder names sit in one shared `settings`, which is read without a
 * lock. SetResourceFolders asks at once whether the override folder exists, so the package has to
 * be open by then or the disk is asked instead. A name goes through ResolveResourcePath to become
 * a full path and then through ReadResource, which normalizes it when it is to be an entry of the
 * archive.
 */
#include "ui/framework/resource_package.h"

#include <memory>
#include <set>

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "shared/zip_reader.h"

namespace ui {
namespace {

// Set before other threads read resources.
struct Settings {
  std::string default_folder, override_folder;
  std::unique_ptr<shared::ZipReader> package;
};
Settings settings;

std::string WithSeparator(const std::string& folder) {
  return folder.empty() || folder.ends_with('/') || folder.ends_with('\\') ? folder : folder + '/';
}

bool FolderExists(const std::string& folder) {
  return settings.package ? PackageHasEntry(WithSeparator(folder)) : platform::IsFolder(folder);
}

}  // namespace

bool OpenResourcePackage(std::string_view data) {
  auto package = std::make_unique<shared::ZipReader>();
  if (!package->Open(data)) {
    LOG(ERROR) << "The resource package is no archive, or damaged";
    return false;
  }
  // Replaced only after a successful open: a damaged archive leaves an earlier one in use.
  settings.package = std::move(package);
  return true;
}

bool IsResourcePackageOpen() {
  return settings.package != nullptr;
}

void CloseResourcePackage() {
  settings.package.reset();
}

void SetResourceFolders(const std::string& default_folder, const std::string& override_folder) {
  settings.default_folder = WithSeparator(default_folder);
  // An override that equals the default or is not there is stored as "", so that lookups go
  // straight to the default folder.
  const bool has_skin = !override_folder.empty() && override_folder != default_folder && FolderExists(override_folder);
  settings.override_folder = has_skin ? WithSeparator(override_folder) : "";
}

bool HasOverrideFolder() {
  return !settings.override_folder.empty();
}

std::string GetResourceFolder() {
  return settings.default_folder;
}

std::string ResolveResourcePath(std::string_view name) {
  if (HasOverrideFolder()) {
    const std::string path = settings.override_folder + std::string(name);
    if (ResourceFileExists(path, true)) return path;
  }
  // Not checked for existence: the path of a missing resource comes back too, and reading it
  // yields none.
  return settings.default_folder + std::string(name);
}

bool ResourceFileExists(std::string_view path, bool is_full_path) {
  if (settings.package) return PackageHasEntry(path);
  if (is_full_path) return platform::PathExists(std::string(path));
  return platform::PathExists((HasOverrideFolder() ? settings.override_folder : settings.default_folder) +
                              std::string(path));
}

std::optional<std::string> ReadResource(const std::string& path, int64_t limit) {
  // A path with a leading "/" is read from the disk even while a package is open.
  if (!settings.package || path.starts_with('/')) return platform::ReadFile(path, limit);
  const std::string name = NormalizePackagePath(path);
  return name.empty() ? std::nullopt : settings.package->Read(name, limit);
}

void ReportFault(const std::string& fault) {
  static std::set<std::string> reported;
  if (reported.insert(fault).second) LOG(ERROR) << fault;
}

bool PackageHasEntry(std::string_view path) {
  return settings.package && settings.package->Has(NormalizePackagePath(path));
}

std::string UnifyPathSeparators(std::string_view path) {
  std::string result;
  for (const char c : path) {
    const bool separator = c == '/' || c == '\\';
    if (!separator || !result.ends_with('/')) result += separator ? '/' : c;
  }
  return result;
}

std::string NormalizePackagePath(std::string_view path) {
  const std::string unified = UnifyPathSeparators(path);
  std::string result;
  for (size_t begin = 0; begin < unified.size();) {
    // A part keeps its separator; the last one may have none, and then `end` is the size. "a/b"
    // gives "a/" and "b".
    const size_t end = std::min(unified.find('/', begin), unified.size() - 1) + 1;
    const std::string_view part = std::string_view(unified).substr(begin, end - begin);
    begin = end;
    if (part == "/" || part == "./") continue;
    if (part == "../") {
      // Searches from before the final "/" of the result. "a/b/../c.xml" has "a/b/" when it meets
      // "../", goes back to "a/" and ends as "a/c.xml". A "../" at the top leaves the result
      // empty, so no name climbs above the root.
      const size_t parent = result.size() < 2 ? result.npos : result.rfind('/', result.size() - 2);
      result.resize(parent == result.npos ? 0 : parent + 1);
    } else {
      result += part;
    }
  }
  return result;
}

}  // namespace ui
