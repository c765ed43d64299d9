#pragma once

#include <string>
#include <string_view>

#include "entity/ical.h"

// What people read about meetings, in Chinese unless asked otherwise.
namespace shared {

// "2019-5-6 周一 9:00～10:30", and how it repeats; local time.
std::string FormatEventTime(const ical::Event& event);

// "每2周的周一、周三" for an RRULE; "" for none.
std::string DescribeRecurrenceRule(std::string_view rule, bool show_until);

// How the subject of an answer begins. type: ical::Method, a request being an update; kind of a reply: 1 accepted, 2
// declined, 3 tentative. "" for others.
std::string GetMeetingSubjectPrefix(int type, int kind, bool english);

}  // namespace shared
