#pragma once

#include <string>
#include <string_view>

#include "ui/mail_write_window/mail_write_type.h"

namespace ui {

// Without "Re:", "转发：" and their like, however many stand there.
std::string_view StripSubjectPrefixes(std::string_view subject);
// The name of a meeting that was changed before: also without "会议更新：".
std::string_view GetMeetingTitle(std::string_view subject);
// The subject of a mail that is written because of another one.
std::string MakeSubject(MailWriteType type, std::string_view source, bool english);
// Nothing Chinese, Japanese or Korean in it, and more than digits: it is answered in English.
bool IsLatinSubject(std::string_view subject);

}  // namespace ui
