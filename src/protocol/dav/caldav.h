#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "entity/ical.h"
#include "protocol/dav/webdav_request.h"

// What is said to CalDAV servers, and how their answers read.
namespace caldav {

// Bodies.
std::string MakePrincipalBody();
std::string MakeHomeSetBody();
// with_sync_token: for servers that have no getctag. To make the first one of a large calendar takes others a minute.
std::string MakeCalendarListBody(bool with_sync_token);
std::string MakeEventStatusBody();
std::string MakeEventDataBody(const std::vector<std::string>& hrefs);    // as the server wrote them
std::string MakeCalendarBody(const ical::CalendarMeta& calendar);        // a new one
std::string MakeCalendarUpdateBody(const ical::CalendarMeta& calendar);  // its colour, name and place
std::string MakeEventFile(const std::vector<ical::EventPtr>& events);    // a series with its exceptions

// One event, with its exceptions.
struct ICalendarRequestSerializer : webdav::EtagRequestSerializer {
  void Serialize(http::Fetcher* fetcher) const override;  // makes the text only now: thousands may wait
  std::vector<ical::EventPtr> events;
};

// What the user may do in a calendar.
enum Privilege : uint32_t {
  kRead = 1,
  kWrite = 2,
  kWriteProperties = 4,
  kWriteContent = 8,
  kUnlock = 16,
  kReadAcl = 32,
  kReadPrivileges = 64,
  kWriteAcl = 128,
  kBind = 256,
  kUnbind = 512,
  kAll = 0xFFFFFFFF,
};
bool CanCreateEvents(uint32_t privileges);
bool CanDeleteEvents(uint32_t privileges);
bool CanWriteProperties(uint32_t privileges);
bool CanWriteContent(uint32_t privileges);

struct CalendarProperties {
  // Changes whenever something in the calendar does; "": the server does not say.
  const std::string& GetToken() const { return ctag.empty() ? sync_token : ctag; }
  bool IsCalendar() const;  // for events: no other collection, and no list of tasks

  std::string name, description, time_zone, sync_token, ctag, owner;
  std::string default_calendar;  // of the collection that takes invitations: where accepted ones go
  std::vector<std::string> resource_types;
  uint32_t privileges = 0, color = 0;
  int32_t order = -1;
  bool takes_events = true;
};

// Where the user's calendars are; "": the server does not say.
struct CalendarSetURLResponseSerializer : webdav::XMLResponseSerializer<std::string> {
  std::string Read(const std::vector<webdav::MultistatusResponse>& responses) const override;
};

// By href, as sent.
struct CalendarPropertiesResponseSerializer : webdav::XMLResponseSerializer<std::map<std::string, CalendarProperties>> {
  Result Read(const std::vector<webdav::MultistatusResponse>& responses) const override;
};

// There may be thousands of events, so their answers are handed out as they came, to be read on any thread by the
// functions below. None: the answer is no whole multistatus.
struct EventQueryResponseSerializer : webdav::ResultSerializer<std::string> {
  std::optional<std::string> Parse(const http::Fetcher& fetcher) const override { return fetcher.body(); }
};
struct EventMultigetResponseSerializer : EventQueryResponseSerializer {};

// The entity tags of a calendar's events, by href as sent; "": the server cannot tell it just now.
std::optional<std::map<std::string, std::string>> ReadEventTags(std::string_view answer);
struct EventData {
  std::string etag, text;
};
std::optional<std::map<std::string, EventData>> ReadEventData(std::string_view answer);

}  // namespace caldav
