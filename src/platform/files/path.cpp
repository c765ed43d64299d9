/*
 * Takes paths apart and puts them together as plain text, without asking the file system. Trailing
 * slashes are dropped before a folder or name is cut out, and IsInside compares two paths only
 * after CleanPath has brought both into one form. As links are not looked up, "a/.." becomes "."
 * even where "a" is a link.
 */
#include "platform/files/path.h"

#include <vector>

namespace platform {
namespace {

// The root "/" keeps its slash. The result points into the caller's text.
std::string_view WithoutTrailingSlashes(std::string_view path) {
  while (path.size() > 1 && path.ends_with('/')) path.remove_suffix(1);
  return path;
}

}  // namespace

// An absolute name also goes below the folder: "/a" and "/b" give "/a/b".
std::string JoinPath(std::string_view folder, std::string_view name) {
  if (folder.empty() || name.empty()) return std::string(folder.empty() ? name : folder);
  std::string path(folder);
  if (!path.ends_with('/')) path += '/';
  while (name.starts_with('/')) name.remove_prefix(1);
  return path.append(name);
}

std::string FolderOf(std::string_view path) {
  path = WithoutTrailingSlashes(path);
  const size_t slash = path.rfind('/');
  if (slash == std::string_view::npos) return {};
  // The slash is kept in the cut, so "/a" gives "/" and not "", while "/a/b/" gives "/a".
  return std::string(WithoutTrailingSlashes(path.substr(0, slash + 1)));
}

std::string NameOf(std::string_view path) {
  path = WithoutTrailingSlashes(path);
  // Without a slash, npos + 1 wraps to 0 and the whole text is the name.
  return std::string(path.substr(path.rfind('/') + 1));
}

std::string ExtensionOf(std::string_view path) {
  const std::string name = NameOf(path);
  const size_t dot = name.rfind('.');
  if (dot == std::string::npos || dot == 0 || dot + 1 == name.size()) return {};
  return name.substr(dot);
}

std::string CleanPath(std::string_view path) {
  if (path.empty()) return {};
  const bool absolute = path.starts_with('/');
  std::vector<std::string_view> parts;
  while (!path.empty()) {
    const size_t slash = path.find('/');
    const std::string_view part = path.substr(0, slash);
    path.remove_prefix(slash == std::string_view::npos ? path.size() : slash + 1);
    if (part.empty() || part == ".") continue;
    if (part != "..") {
      parts.push_back(part);
    } else if (!parts.empty() && parts.back() != "..") {
      // "a/../../b": the first ".." takes "a" away, the second finds nothing and stays, which
      // gives "../b". In an absolute path it is dropped, as nothing lies above the root.
      parts.pop_back();
    } else if (!absolute) {
      parts.push_back(part);
    }
  }
  std::string clean(absolute ? "/" : "");
  for (std::string_view part : parts) {
    if (!clean.empty() && clean.back() != '/') clean += '/';
    clean += part;
  }
  return clean.empty() ? "." : clean;
}

bool IsInside(std::string_view path, std::string_view folder) {
  const std::string inner = CleanPath(path), outer = CleanPath(folder);
  if (inner == outer) return true;
  if (outer.empty() || inner.empty()) return false;
  if (outer == ".") return inner[0] != '/' && inner != ".." && !inner.starts_with("../");
  // Upwards from "..", where the names of the folders are not known.
  const std::string rest = inner.starts_with(outer) ? inner.substr(outer.size()) : "";
  if (rest.starts_with("/..")) return false;
  // "/ab" is not inside "/a": the rest is "b", without a slash in front. The root needs its own
  // case, as its slash is already part of `outer`.
  return outer == "/" ? inner[0] == '/' : rest.starts_with('/');
}

}  // namespace platform
