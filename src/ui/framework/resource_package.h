#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace ui {

class Control;

// Skins, images and texts are resources: entries of one zip archive, or files below a folder when none is open.
// The folders are set once, by InitUiFramework; reading is allowed on any thread.

bool OpenResourcePackage(std::string_view data);  // not copied: the bytes stay until ShutdownUiFramework
bool IsResourcePackageOpen();
void CloseResourcePackage();

using CreateControlCallback = std::function<Control*(const std::string& element)>;  // null: not known

// `default_folder` holds every resource, `override_folder` ("" none) what the chosen skin has of its own.
void InitUiFramework(const std::string& default_folder, const std::string& override_folder,
                     const std::string& language_folder, CreateControlCallback create_control);
void ShutdownUiFramework();

bool HasOverrideFolder();                                // false also when the chosen skin is not there
std::string GetResourceFolder();                         // ends in "/"
std::string ResolveResourcePath(std::string_view name);  // in the skin's folder when it has the file
bool ResourceFileExists(std::string_view path, bool is_full_path);
// An entry for a relative path, else a file. None: missing, or longer than `limit`.
std::optional<std::string> ReadResource(const std::string& path, int64_t limit = 64 << 20);

bool PackageHasEntry(std::string_view path);
std::optional<std::string> ReadPackageEntry(std::string_view path);  // ignores the letter case
std::string NormalizePackagePath(std::string_view path);             // without ".", ".." and needless separators
std::string UnifyPathSeparators(std::string_view path);              // one "/" for every run of "\" and "/"

Control* CreateControlByCallback(const std::string& element);  // asks the application; null: not known

}  // namespace ui
