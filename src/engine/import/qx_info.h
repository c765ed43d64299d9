#pragma once

#include <string>

// The file by which the earlier product learns how far its data have been taken over.
namespace migration {

enum ImportStatus : int { kImportRefused = 0, kImportStarted = 1, kImportFinished = 2 };

std::string MakeQxInfo(ImportStatus status);  // the file's text
void WriteQxInfo(const std::string& data_folder, const std::string& text);
// Path and text, for whoever writes it later: "path", "data".
std::string QxInfoErrorText(const std::string& data_folder, const std::string& text);
void WriteQxInfoLater(const std::string& error_text);

}  // namespace migration
