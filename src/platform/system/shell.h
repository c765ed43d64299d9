#pragma once

#include <string>
#include <vector>

namespace platform {

// Both block for some seconds, while the desktop looks for a program. False: refused, or there is none.
bool OpenUrl(const std::string& url);  // http, https, ftp and mailto only
// Never runs it: programs, scripts and desktop entries are refused. Show their folder instead.
bool OpenDocument(const std::string& path);
bool ShowInFolder(const std::vector<std::string>& paths);  // selects them where the file manager can

std::string GetMimeType(const std::string& extension);   // "text/html" for ".html"; "application/octet-stream"
std::string GetExtension(const std::string& mime_type);  // ".jpg" for "image/jpeg"; ""
std::string GetTypeName(const std::string& extension);   // "PDF document", in the user's language; ""

}  // namespace platform
