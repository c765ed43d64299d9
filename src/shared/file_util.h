#pragma once

#include <string>
#include <string_view>

namespace shared {

// The path itself when nothing is there, else the first free one: "a (1).txt", "a (2).txt" …
std::string MakeUniqueFilePath(const std::string& path);
// One component that is safe in every folder, and seen there: never empty or with a dot first, at most 255 bytes.
std::string SanitizeFileName(std::string_view name);

// Of a received file: a program, or something that a desktop runs when it is opened.
bool HasDangerousName(const std::string& path);

}  // namespace shared
