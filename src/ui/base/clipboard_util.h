#pragma once

#include <string>
#include <vector>

#include "platform/window/events.h"
#include "platform/window/offered_data.h"

// The clipboard, and files that are dropped on a window. False: what is asked for is not there. UI thread.
namespace ui {

bool GetDroppedFiles(const platform::OfferedData& data, std::vector<std::string>* paths);  // those that exist
// The mail files among them, behind what `paths` holds; it may be null.
bool GetEmlFilesFromDataObject(const platform::OfferedData& data, std::vector<std::string>* paths);

bool ReadClipboardHtml(std::string* html);
bool ReadClipboardAnsiText(std::string* text);  // what is offered as plain text, in UTF-8 as all texts
bool GetClipboardPlainText(std::string* text);  // that, else the text of the HTML

// A picture, and neither files nor text. HTML and a link may stand beside it: so browsers copy a single picture, and
// both only say where it was.
bool ClipboardPrefersBitmap();
bool ClipboardPrefersFiles();  // files, and no HTML

bool SaveClipboardBitmap(const std::string& path);  // as PNG
std::string SaveClipboardBitmapToTempFile();        // its path; "": nothing was saved
// A copy of a picture that the HTML names by its file. Only what an office program has just written for the clipboard
// is given away. "": it cannot be had.
std::string SaveClipboardPicture(const std::string& url);
bool PastesByKey(const platform::KeyEvent& event);  // Ctrl+V or Shift+Insert goes down
// What this key is about to paste: a picture, or files. Empty: neither.
std::vector<std::string> GetPastedFiles(const platform::KeyEvent& event);

}  // namespace ui
