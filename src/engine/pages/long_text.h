#pragma once

#include <functional>
#include <string>

#include "entity/mail.h"
#include "platform/window/events.h"

// Texts that no page could lay out in time: logs, tables of numbers, and what was made to stop the reader. The page
// shows their beginning, the whole text is a file.
namespace qx {

// Leaves of the mail's texts what a page can show within a moment. False: that is all of them.
bool ShortenTexts(entity::Mail* mail);
// Calls only when that is not all: `written` gets a file with the whole text. UI thread.
void WriteLongText(const entity::MailPtr& mail, std::function<void(const std::string& path)> written);

// A line behind what is left of them, with a link that the page hands to OpenWholeText.
std::string MakeLinkToWholeText(const entity::MailKey& mail);
// Opens all that the mail has to read with the desktop's program for texts. UI thread.
void OpenWholeText(platform::WindowId owner, const entity::MailKey& mail);

}  // namespace qx
