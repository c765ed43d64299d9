/*
 * Writes the XML bodies of CalDAV requests and turns the multistatus answers into calendars,
 * entity tags and event texts. The bodies are joined from strings that share fixed prefixes: A for
 * DAV, B for CalDAV, C and D for two extensions, and a body has to declare those it uses. Answers
 * are searched by bare element names, without a prefix. Privilege names become bits, from which
 * the Can functions decide what the user may do. Events are fetched in two steps, first the tags
 * and then the texts of chosen hrefs.
 */
#include "protocol/dav/caldav.h"

#include <charconv>

#include "platform/base/ascii.h"
#include "shared/color_text.h"
#include "shared/text.h"

namespace caldav {
namespace {

using shared::xml::Element;
using webdav::EscapeXml;
using webdav::MultistatusResponse;

// Declarations of prefixes, as attributes.
const std::string kCalDav = " xmlns:B=\"urn:ietf:params:xml:ns:caldav\"";
const std::string kServer = " xmlns:C=\"http://calendarserver.org/ns/\"";
const std::string kLook = " xmlns:D=\"http://apple.com/ns/ical/\"";
const std::string kHead = "<?xml version=\"1.0\" encoding=\"utf-8\"?>";

// Declares all four prefixes, so the properties may use them freely. They go in as markup and are
// not escaped here.
std::string MakePropfind(const std::string& properties) {
  return kHead + "<A:propfind xmlns:A=\"DAV:\"" + kCalDav + kServer + kLook + "><A:prop>" + properties +
         "</A:prop></A:propfind>";
}

// Shared by the bodies that create and update a calendar; both must declare A and D around it. The
// display name is free text and needs escaping, or an ampersand in it would break the XML.
std::string MakeLook(const ical::CalendarMeta& calendar) {
  std::string text = "<D:calendar-color>" + shared::FormatColor(calendar.Color) + "</D:calendar-color><A:displayname>" +
                     EscapeXml(calendar.DisplayName) + "</A:displayname>";
  // -1 stands for no order; leaving the element out keeps an update from touching the order on the
  // server.
  if (calendar.CalendarOrder != -1) {
    text += "<D:calendar-order>" + std::to_string(calendar.CalendarOrder) + "</D:calendar-order>";
  }
  return text;
}

// The set holds privilege elements that wrap the names, hence the two loops. Bits add up: read and
// bind give 1 | 256 = 257. An unknown name adds nothing, a missing set gives 0, and "all" sets
// every bit, so that each of the Can functions says yes.
uint32_t ReadPrivileges(const Element* set) {
  static const std::map<std::string_view, uint32_t> kPrivileges = {{"read", kRead},
                                                                   {"write", kWrite},
                                                                   {"write-properties", kWriteProperties},
                                                                   {"write-content", kWriteContent},
                                                                   {"unlock", kUnlock},
                                                                   {"read-acl", kReadAcl},
                                                                   {"read-current-user-privilege-set", kReadPrivileges},
                                                                   {"write-acl", kWriteAcl},
                                                                   {"bind", kBind},
                                                                   {"unbind", kUnbind},
                                                                   {"all", kAll}};
  uint32_t privileges = 0;
  if (!set) return privileges;
  for (const Element& privilege : set->children) {
    for (const Element& name : privilege.children) {
      if (const auto known = kPrivileges.find(name.name); known != kPrivileges.end()) privileges |= known->second;
    }
  }
  return privileges;
}

CalendarProperties ReadCalendar(const MultistatusResponse& response) {
  CalendarProperties calendar;
  calendar.name = response.GetText("displayname");
  calendar.description = response.GetText("calendar-description");
  calendar.time_zone = response.GetText("calendar-timezone");
  calendar.sync_token = response.GetText("sync-token");
  calendar.ctag = response.GetText("getctag");
  if (const Element* const owner = response.Find("owner")) calendar.owner = webdav::FindHref(*owner);
  if (const Element* const place = response.Find("schedule-default-calendar-URL")) {
    calendar.default_calendar = webdav::FindHref(*place);
  }
  if (const Element* const types = response.Find("resourcetype")) {
    for (const Element& type : types->children) calendar.resource_types.push_back(type.name);
  }
  // Where the server names no kinds, it takes all.
  if (const Element* const kinds = response.Find("supported-calendar-component-set");
      kinds && !kinds->children.empty()) {
    // Compared in small letters. A set that names only VTODO turns this off, and IsCalendar then
    // refuses the collection.
    calendar.takes_events = std::ranges::any_of(kinds->children, [](const Element& kind) {
      return platform::ToLowerAscii(shared::xml::GetAttribute(kind, "name")) == "vevent";
    });
  }
  calendar.privileges = ReadPrivileges(response.Find("current-user-privilege-set"));
  shared::ParseColor(response.GetText("calendar-color"), &calendar.color);
  const std::string order = response.GetText("calendar-order");
  if (!order.empty()) {
    // from_chars leaves its target alone when it finds no number, so unreadable text gives 0,
    // while a missing property keeps the -1 of the default.
    calendar.order = 0;
    std::from_chars(order.data(), order.data() + order.size(), calendar.order);
  }
  return calendar;
}

bool HasAny(uint32_t privileges, uint32_t wanted) {
  return (privileges & wanted) != 0;
}

}  // namespace

std::string MakePrincipalBody() {
  return MakePropfind("<A:current-user-principal/><A:principal-URL/><A:resourcetype/>");
}

std::string MakeHomeSetBody() {
  return MakePropfind("<B:calendar-home-set/>");
}

std::string MakeCalendarListBody(bool with_sync_token) {
  std::string properties =
      "<D:calendar-color/><B:calendar-description/><D:calendar-order/><B:calendar-timezone/>"
      "<A:current-user-privilege-set/><A:displayname/><C:getctag/><A:owner/><A:resourcetype/>"
      "<B:schedule-default-calendar-URL/><B:supported-calendar-component-set/>";
  if (with_sync_token) properties += "<A:sync-token/>";
  return MakePropfind(properties);
}

// Asks for no event text, only for the type and tag of each resource with a VEVENT. ReadEventTags
// reads the answer, and the hrefs it yields can go into MakeEventDataBody.
std::string MakeEventStatusBody() {
  return kHead + "<B:calendar-query" + kCalDav +
         "><A:prop xmlns:A=\"DAV:\"><A:getcontenttype/><A:getetag/></A:prop><B:filter><B:comp-filter "
         "name=\"VCALENDAR\"><B:comp-filter name=\"VEVENT\"/></B:comp-filter></B:filter></B:calendar-query>";
}

std::string MakeEventDataBody(const std::vector<std::string>& hrefs) {
  std::string text =
      kHead + "<B:calendar-multiget" + kCalDav + " xmlns:A=\"DAV:\"><A:prop><A:getetag/><B:calendar-data/></A:prop>";
  // The hrefs are escaped for XML but otherwise go back unchanged, percent signs included.
  for (const std::string& href : hrefs) text.append("<A:href>").append(EscapeXml(href)).append("</A:href>");
  return text + "</B:calendar-multiget>";
}

// The calendar is limited to events from the start. Transparent means that its events do not count
// as busy time when others look for a free slot.
std::string MakeCalendarBody(const ical::CalendarMeta& calendar) {
  return kHead + "<B:mkcalendar" + kCalDav + kLook +
         " xmlns:A=\"DAV:\"><A:set><A:prop><B:supported-calendar-component-set><B:comp name=\"VEVENT\"/>"
         "</B:supported-calendar-component-set>" +
         MakeLook(calendar) +
         "<B:schedule-calendar-transp><B:transparent/></B:schedule-calendar-transp></A:prop></A:set></B:mkcalendar>";
}

std::string MakeCalendarUpdateBody(const ical::CalendarMeta& calendar) {
  return kHead + "<A:propertyupdate xmlns:A=\"DAV:\"" + kLook + "><A:set><A:prop>" + MakeLook(calendar) +
         "</A:prop></A:set></A:propertyupdate>";
}

std::string MakeEventFile(const std::vector<ical::EventPtr>& events) {
  ical::Calendar file;
  file.events = events;
  return file.ToICalString();
}

void ICalendarRequestSerializer::Serialize(http::Fetcher* fetcher) const {
  EtagRequestSerializer::Serialize(fetcher);
  fetcher->SetBody("text/calendar", MakeEventFile(events));
}

// A new event is a new member of the collection as well as content, so bind alone (256) is not
// enough; with write-content (256 | 8 = 264) it is. Plain write covers both.
bool CanCreateEvents(uint32_t privileges) {
  return HasAny(privileges, kWrite) || (HasAny(privileges, kBind) && HasAny(privileges, kWriteContent));
}

bool CanDeleteEvents(uint32_t privileges) {
  return HasAny(privileges, kWrite | kUnbind);
}

bool CanWriteProperties(uint32_t privileges) {
  return HasAny(privileges, kWrite | kWriteProperties);
}

bool CanWriteContent(uint32_t privileges) {
  return HasAny(privileges, kWrite | kWriteContent);
}

// All three must hold. A scheduling inbox, for example, is a collection but not of type calendar,
// and so fails.
bool CalendarProperties::IsCalendar() const {
  const auto has = [this](const char* type) { return std::ranges::find(resource_types, type) != resource_types.end(); };
  return takes_events && has("calendar") && has("collection");
}

std::string CalendarSetURLResponseSerializer::Read(const std::vector<MultistatusResponse>& responses) const {
  for (const MultistatusResponse& response : responses) {
    const Element* const home = response.Find("calendar-home-set");
    // A home set without a usable href does not end the search; the next response may have one.
    if (std::string href = home ? webdav::FindHref(*home) : ""; !href.empty()) return href;
  }
  return "";
}

// Holds every resource of the answer, also those that are no calendars; IsCalendar tells them
// apart. If an href comes twice, the later response wins.
std::map<std::string, CalendarProperties> CalendarPropertiesResponseSerializer::Read(
    const std::vector<MultistatusResponse>& responses) const {
  std::map<std::string, CalendarProperties> calendars;
  for (const MultistatusResponse& response : responses) calendars[response.href] = ReadCalendar(response);
  return calendars;
}

// Nothing and an empty map differ: the first is an answer that could not be read, the second a
// calendar without events. Whoever compares tags with stored ones must not take the first for the
// second, or all events would seem deleted.
std::optional<std::map<std::string, std::string>> ReadEventTags(std::string_view answer) {
  const auto responses = webdav::ReadMultistatus(answer);
  if (!responses) return std::nullopt;
  std::map<std::string, std::string> etags;
  for (const MultistatusResponse& response : *responses) {
    // The calendar itself may be listed too; its href ends in a slash, as do those of other
    // collections.
    const bool is_event = response.status != 404 && !response.href.ends_with('/');
    if (is_event) etags[response.href] = response.GetText("getetag");
  }
  return etags;
}

std::optional<std::map<std::string, EventData>> ReadEventData(std::string_view answer) {
  const auto responses = webdav::ReadMultistatus(answer);
  if (!responses) return std::nullopt;
  std::map<std::string, EventData> events;
  for (const MultistatusResponse& response : *responses) {
    // A response without text, such as one for an event that is gone, is left out, so a requested
    // href may be missing from the map.
    if (std::string text = response.GetText("calendar-data"); !text.empty()) {
      events[response.href] = {response.GetText("getetag"), std::move(text)};
    }
  }
  return events;
}

}  // namespace caldav
