/*
 * Reads a calendar listing as a server sends it, through webdav::ReadMultistatus and then
 * CalendarPropertiesResponseSerializer, and checks the request bodies that go the other way. The
 * results are looked up by href in its percent-encoded form.
 */
#include "protocol/dav/caldav.h"

#include <gtest/gtest.h>

namespace caldav {
namespace {

// As one server writes it: properties that it lacks come in a second group, and empty elements everywhere.
constexpr char kCalendars[] = R"(<?xml version="1.0"?>
<d:multistatus xmlns:d="DAV:" xmlns:c="urn:ietf:params:xml:ns:caldav" xmlns:i="urn:i" xmlns:s="urn:s">
<d:response><d:href>/anna/</d:href><d:propstat><d:prop><d:resourcetype><d:collection/></d:resourcetype></d:prop>
<d:status>HTTP/1.1 200 OK</d:status></d:propstat></d:response>
<d:response><d:href>/anna/inbox/</d:href><d:propstat><d:prop><d:resourcetype><d:collection/><c:schedule-inbox/>
</d:resourcetype><c:schedule-default-calendar-URL><d:href>/anna/%E5%B7%A5/</d:href></c:schedule-default-calendar-URL>
</d:prop><d:status>HTTP/1.1 200 OK</d:status></d:propstat></d:response>
<d:response><d:href>/anna/%E5%B7%A5/</d:href>
<d:propstat><d:prop><d:displayname>Work &amp; more</d:displayname><i:calendar-color>#FF000080</i:calendar-color>
<d:resourcetype><d:collection/><c:calendar/></d:resourcetype><s:getctag>7</s:getctag><d:sync-token/>
<d:owner><d:href>/anna/</d:href></d:owner><d:current-user-privilege-set><d:privilege><d:read/></d:privilege>
<d:privilege><d:bind/><d:write-content/></d:privilege></d:current-user-privilege-set></d:prop>
<d:status>HTTP/1.1 200 OK</d:status></d:propstat>
<d:propstat><d:prop><i:calendar-order/><c:calendar-description/></d:prop>
<d:status>HTTP/1.1 404 Not Found</d:status></d:propstat></d:response></d:multistatus>)";

TEST(CalDavTest, ReadsCalendars) {
  const auto calendars = CalendarPropertiesResponseSerializer().Read(webdav::ReadMultistatus(kCalendars).value());
  // The home collection and the inbox are in the result as well; callers have to ask IsCalendar
  // before they show an entry.
  ASSERT_EQ(calendars.size(), 3u);
  EXPECT_FALSE(calendars.at("/anna/").IsCalendar() || calendars.at("/anna/inbox/").IsCalendar());
  EXPECT_EQ(calendars.at("/anna/inbox/").default_calendar, "/anna/%E5%B7%A5/");
  const CalendarProperties& work = calendars.at("/anna/%E5%B7%A5/");
  EXPECT_TRUE(work.IsCalendar());
  EXPECT_EQ(work.name, "Work & more");
  // The server writes red, green, blue and then alpha, while the field has alpha first: #FF000080
  // becomes 0x80FF0000.
  EXPECT_EQ(work.color, 0x80FF0000);
  // The sync-token is there but empty, so the getctag takes its place.
  EXPECT_EQ(work.GetToken(), "7");
  EXPECT_EQ(work.owner, "/anna/");
  // The order stands in the group with status 404. Its empty element must not be read as 0; -1
  // means that none is known.
  EXPECT_EQ(work.order, -1);
  // The privilege to bind allows new events and write-content allows changes to them. Neither
  // covers deleting or changing the calendar's properties, which are checked next.
  EXPECT_TRUE(CanCreateEvents(work.privileges) && CanWriteContent(work.privileges));
  EXPECT_FALSE(CanDeleteEvents(work.privileges) || CanWriteProperties(work.privileges));
}

TEST(CalDavTest, ListsOfTasksAreNoCalendars) {
  const auto is_calendar = [](const std::string& kinds) {
    const std::string answer =
        R"(<d:multistatus xmlns:d="DAV:" xmlns:c="urn:ietf:params:xml:ns:caldav"><d:response><d:href>/a/</d:href>
        <d:propstat><d:prop><d:resourcetype><d:collection/><c:calendar/></d:resourcetype>
        <c:supported-calendar-component-set>)" +
        kinds +
        "</c:supported-calendar-component-set></d:prop><d:status>HTTP/1.1 200 OK</d:status></d:propstat></d:response>"
        "</d:multistatus>";
    return CalendarPropertiesResponseSerializer().Read(webdav::ReadMultistatus(answer).value()).at("/a/").IsCalendar();
  };
  // A calendar that names its components has to name VEVENT among them.
  EXPECT_FALSE(is_calendar(R"(<c:comp name="VTODO"/><c:comp name="VJOURNAL"/>)"));
  EXPECT_TRUE(is_calendar(R"(<c:comp name="VTODO"/><c:comp name="VEVENT"/>)"));
  // Without any component named, the collection counts as a calendar.
  EXPECT_TRUE(is_calendar(""));
  // The property has to be asked for. A server that leaves it out because nobody asked would make
  // task lists look like calendars by the rule above.
  EXPECT_NE(MakeCalendarListBody(false).find("supported-calendar-component-set"), std::string::npos);
}

TEST(CalDavTest, BodiesHoldWhateverNamesSay) {
  // The name holds markup that would close its own element if it were written as it is. Parsing
  // the bodies shows that names and paths are escaped.
  const ical::CalendarMeta calendar{.DisplayName = "</A:prop> & \"", .Color = 0xFF0000FF};
  for (const std::string& body :
       {MakeCalendarBody(calendar), MakeCalendarUpdateBody(calendar), MakeEventDataBody({"/a&b/<c>.ics"})}) {
    EXPECT_TRUE(shared::xml::ParseDocument(body)) << body;
  }
  // The way back for colours: 0xFF0000FF is opaque blue with alpha first and becomes #0000FFFF
  // with alpha last.
  EXPECT_NE(MakeCalendarBody(calendar).find("#0000FFFF"), std::string::npos);
  // An order that was not set is left out, so that none is written to the server by accident.
  EXPECT_EQ(MakeCalendarBody(calendar).find("calendar-order"), std::string::npos);
}

}  // namespace
}  // namespace caldav
