#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace ui {

// Skins, images and texts are resources: entries of one zip archive, or files below a folder when none is open. Package
// and folders are set once, at the start; reading is allowed on any thread.

bool OpenResourcePackage(std::string_view data);  // not copied: the bytes stay until ShutdownUiFramework
bool IsResourcePackageOpen();
void CloseResourcePackage();

// `default_folder` holds every resource, `override_folder` ("" none) what the chosen skin has of its own.
void SetResourceFolders(const std::string& default_folder, const std::string& override_folder);
bool HasOverrideFolder();                                // false also when the chosen skin is not there
std::string GetResourceFolder();                         // ends in "/"
std::string ResolveResourcePath(std::string_view name);  // in the skin's folder when it has the file
bool ResourceFileExists(std::string_view path, bool is_full_path);
// An entry of the package, whose letter case does not count, for a relative path; else a file. None: missing, or longer
// than `limit`.
std::optional<std::string> ReadResource(const std::string& path, int64_t limit = 64 << 20);

void ReportFault(const std::string& fault);  // of a resource: one line in the log, however often it is met. UI thread

bool PackageHasEntry(std::string_view path);
std::string NormalizePackagePath(std::string_view path);  // without ".", ".." and needless separators
std::string UnifyPathSeparators(std::string_view path);   // one "/" for every run of "\" and "/"

}  // namespace ui
