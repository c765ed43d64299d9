/*
 * Writes an Event as VEVENT text by changing the VEVENT it was stored with, so lines that need no
 * change keep their form. The constructor finds that VEVENT in Raw and reads it back into old_;
 * Write then compares event_ with old_ and replaces in vevent_ what differs. Without a stored
 * VEVENT, old_ stays a default Event and the lines are built from the record alone. WriteTimes has
 * to run before WriteRecurrence, which uses the form_changed_ it sets.
 */
#include "entity/ical_event_text.h"
#include "entity/ical_zone.h"
#include "platform/base/ascii.h"
#include "platform/base/time.h"

namespace ical {
namespace {

// Searches depth first, since the VEVENT may stand alone or within a VCALENDAR. One without a UID
// is accepted for any uid. The result points into components, which must outlive it.
const Component* FindEvent(const std::vector<Component>& components, const std::string& uid) {
  for (const Component& component : components) {
    const std::string own = component.GetText("UID");
    if (component.name == "VEVENT" && (own == uid || own.empty())) return &component;
    if (component.name != "VCALENDAR") continue;
    if (const Component* inner = FindEvent(component.components, uid)) return inner;
  }
  return nullptr;
}

// Of a zone that goes by its VTIMEZONE.
ZoneRulesByTzid GetOwnRules(const std::string& zone) {
  // Without rules the map stays empty. The key is the tzid, as ReadEvent looks rules up by the
  // TZID of a line.
  const ZoneRulesPtr own = ReadZoneRules(zone);
  return own ? ZoneRulesByTzid{{own->tzid(), own}} : ZoneRulesByTzid();
}

// Writes what a record says into the VEVENT from which it was made, line by line and only where they differ.
class EventWriter {
 public:
  explicit EventWriter(const Event& event) : event_(event), vevent_{.name = "VEVENT"} {
    const std::optional<std::vector<Component>> stored = ParseComponents(event.Raw);
    const Component* own = stored ? FindEvent(*stored, event.Uid) : nullptr;
    if (!own) return;
    vevent_ = *own;
    // The stored text is read with the rules the record itself carries. Read otherwise, its times
    // could differ from the record's, and unchanged lines would be rewritten.
    ReadEventResult read = ReadEvent(vevent_, GetOwnRules(event.TimeZone));
    old_ = std::move(read.event);
    is_new_ = false;
    has_foreign_zone_ = read.has_foreign_zone;
  }

  std::string Write() {
    if (event_.Uid.empty() || (is_new_ && event_.DTStart == 0)) return {};
    WriteTexts();
    WriteTimes();
    WriteRecurrence();
    WritePeople();
    WriteAlarms();
    return vevent_.Write();
  }

 private:
  void SetText(const char* name, const std::string& text, const std::string& old) {
    if (text == old) return;
    std::vector<ContentLine> line;
    if (!text.empty()) line.push_back(ContentLine::FromText(name, text));
    vevent_.Replace(name, std::move(line));
  }
  // For rules, codes and numbers, which go in as they stand; SetText sends free text through
  // FromText instead. In both an empty value removes the line.
  void SetValue(const char* name, const std::string& value, const std::string& old) {
    if (value == old) return;
    std::vector<ContentLine> line;
    if (!value.empty()) line.emplace_back(name, value);
    vevent_.Replace(name, std::move(line));
  }

  void WriteTexts() {
    SetText("UID", event_.Uid, old_.Uid);
    SetText("SUMMARY", event_.Summary, old_.Summary);
    SetText("LOCATION", event_.Location, old_.Location);
    SetText("DESCRIPTION", event_.Description, old_.Description);
    if (event_.Description != old_.Description) vevent_.Replace("X-ALT-DESC", {});  // the same as HTML
    SetValue("STATUS", FormatStatus(event_.Status), FormatStatus(old_.Status));
    SetValue("TRANSP", event_.TransparentType ? "TRANSPARENT" : "OPAQUE",
             old_.TransparentType ? "TRANSPARENT" : "OPAQUE");
    // An "X-" answer has no text on either side and so stays in the file until the user gives a
    // known one.
    SetValue(kOwnAnswerLine, FormatAttendeeStatus(event_.SelfAttendeeStatus),
             FormatAttendeeStatus(old_.SelfAttendeeStatus));
    SetValue("SEQUENCE", std::to_string(event_.sequence), std::to_string(old_.sequence));
  }

  static std::string FormatDay(int64_t day) { return FormatDate(platform::ToUtc(GetDayNumber(day) * 86'400'000)); }
  // date: of an all-day event. zone: "" or "UTC" for UTC.
  static ContentLine MakeTime(const char* name, int64_t seconds, bool date, const std::string& zone) {
    if (date) {
      ContentLine line(name, FormatDay(seconds));
      line.SetParameter("VALUE", "DATE");
      return line;
    }
    if (zone.empty() || zone == "UTC") return ContentLine(name, FormatUtc(seconds));
    ContentLine line(name, FormatDateTime(ToWallClock(seconds, zone)));
    line.SetParameter("TZID", GetTzid(zone));
    return line;
  }
  void SetUtc(const char* name, int64_t seconds, int64_t old) {
    // 0 means unknown here and leaves the line alone, so these stamps are replaced but never
    // removed.
    if (seconds != 0 && seconds != old) vevent_.Replace(name, {MakeTime(name, seconds, false, "UTC")});
  }

  void WriteTimes() {
    std::string zone = FindZone(event_.TimeZone);
    // Start, end and date lists must agree in form, so a switch between dates and times, or to
    // another zone, rewrites them all. Times from a foreign zone are rewritten in any case,
    // because their text would need the rules of its file.
    form_changed_ =
        is_new_ || has_foreign_zone_ || event_.AllDay != old_.AllDay || (!event_.AllDay && zone != old_.TimeZone);
    // Has to follow the comparison above: for an untouched series old_.TimeZone is empty too, and
    // filling in the local zone earlier would make it look changed.
    if (zone.empty() && event_.IsRecurring()) zone = GetLocalZone();  // it repeats by the clock on the wall

    if (form_changed_ || event_.DTStart != old_.DTStart) {
      vevent_.Replace("DTSTART", {MakeTime("DTSTART", event_.DTStart, event_.AllDay, zone)});
    }
    if (form_changed_ || event_.DTEnd != old_.DTEnd || event_.Duration != old_.Duration) {
      // Both go first, as iCalendar allows only one of them; a duration in the record wins over
      // its end.
      vevent_.Replace("DTEND", {});
      vevent_.Replace("DURATION", {});
      if (!event_.Duration.empty()) {
        vevent_.Replace("DURATION", {ContentLine("DURATION", event_.Duration)});
      } else if (event_.DTEnd != 0) {
        vevent_.Replace("DTEND", {MakeTime("DTEND", event_.DTEnd, event_.AllDay, zone)});
      }
    }
    if (event_.RecurrenceID == 0) {
      vevent_.Replace("RECURRENCE-ID", {});
    } else if (has_foreign_zone_ || event_.RecurrenceID != old_.RecurrenceID ||
               event_.and_following != old_.and_following) {
      // Dates for an all-day series, whatever this occurrence has become. A new exception still has the series' text.
      const ContentLine* const named = vevent_.Find("RECURRENCE-ID");
      const bool date = named ? named->value().size() == 8 : is_new_ ? event_.AllDay : old_.AllDay;
      ContentLine line = MakeTime("RECURRENCE-ID", event_.RecurrenceID, date, zone);
      if (event_.and_following) line.SetParameter("RANGE", "THISANDFUTURE");
      vevent_.Replace("RECURRENCE-ID", {line});
    }
    // A new event needs a DTSTAMP, so without one it gets the present time; a stored event without
    // one passes 0 and keeps its line.
    SetUtc("DTSTAMP", event_.TimeStamp != 0 || !is_new_ ? event_.TimeStamp : platform::NowSeconds(), old_.TimeStamp);
    SetUtc("CREATED", event_.created, old_.created);
    SetUtc("LAST-MODIFIED", event_.last_modified, old_.last_modified);
  }

  void WriteRecurrence() {
    SetValue("RRULE", event_.RRule, old_.RRule);
    SetValue("EXRULE", event_.ExRule, old_.ExRule);
    // SetDates cuts times to days for all-day events, so a changed form rewrites the lists even
    // when the strings are equal.
    if (form_changed_ || event_.RDate != old_.RDate) SetDates("RDATE", event_.RDate);
    if (form_changed_ || event_.ExDate != old_.ExDate) SetDates("EXDATE", event_.ExDate);
  }
  // Each date gets its own line, because VALUE holds for a whole line and dates, times and periods
  // may be mixed.
  void SetDates(const char* name, const std::vector<std::string>& dates) {
    std::vector<ContentLine> lines;
    for (const std::string& date : dates) {
      if (date.empty()) continue;
      ContentLine& line = lines.emplace_back(name, event_.AllDay ? ToDate(date) : date);
      if (line.value().size() == 8) line.SetParameter("VALUE", "DATE");
      if (date.find('/') != date.npos) line.SetParameter("VALUE", "PERIOD");
    }
    vevent_.Replace(name, std::move(lines));
  }
  // The occurrences of all-day events are stored as UTC times, too.
  static std::string ToDate(const std::string& text) {
    const std::optional<int64_t> time = ParseTimeText(text, "");
    return time ? FormatDay(*time) : text;
  }

  void WritePeople() {
    if (event_.Organizer != old_.Organizer) {
      std::vector<ContentLine> line;
      if (!event_.Organizer.empty()) line.emplace_back(event_.Organizer);
      vevent_.Replace("ORGANIZER", std::move(line));
    }
    std::map<std::string, ContentLine> known;
    // The old lines are copied before Replace drops them, so parameters that Attendee has no field
    // for survive. Of two lines with the same address the first is used.
    for (const ContentLine& line : vevent_.lines) {
      if (line.Is("ATTENDEE")) known.emplace(platform::ToLowerAscii(ReadAttendee(line).Email), line);
    }
    std::vector<ContentLine> lines;
    for (const Attendee& attendee : event_.attendees) {
      const auto his = known.find(platform::ToLowerAscii(attendee.Email));
      lines.push_back(his == known.end() ? ContentLine("ATTENDEE", "mailto:" + attendee.Email) : his->second);
      WriteAttendee(attendee, &lines.back());
    }
    vevent_.Replace("ATTENDEE", std::move(lines));
  }

  void WriteAlarms() {
    std::vector<Component> old = std::move(vevent_.components);
    vevent_.components.clear();
    for (const Alarm& alarm : event_.alarms) {
      const auto is_it = [&](const Component& component) {
        const std::optional<Alarm> read = component.name == "VALARM" ? ReadAlarm(component) : std::nullopt;
        if (!read) return false;
        // Two UIDs decide alone, so an alarm may be moved and still be found. When one is missing,
        // an equal trigger has to do.
        if (!read->Uid.empty() && !alarm.Uid.empty()) return read->Uid == alarm.Uid;
        return read->TriggerType == alarm.TriggerType && read->Timestamp == alarm.Timestamp;
      };
      const auto known = std::ranges::find_if(old, is_it);
      Component& valarm = vevent_.components.emplace_back(known == old.end() ? MakeAlarm() : std::move(*known));
      // Each old alarm is used once; otherwise two alarms with the same trigger would both take
      // the first.
      if (known != old.end()) old.erase(known);
      if (!alarm.Uid.empty()) valarm.Replace("UID", {ContentLine::FromText("UID", alarm.Uid)});
      const std::optional<Alarm> read = ReadAlarm(valarm);
      // An equal trigger keeps its wording: "-PT60M" stays, though FormatDuration would write
      // "-PT1H".
      if (!read || read->TriggerType != alarm.TriggerType || read->Timestamp != alarm.Timestamp) {
        WriteTrigger(alarm, &valarm);
      }
    }
    for (Component& component : old) {  // what the record does not know stays; alarms that it has no more go
      // ReadAlarm fails for an alarm without a readable trigger, which the record therefore never
      // held; its absence there does not mean it was deleted.
      if (component.name != "VALARM" || !ReadAlarm(component)) vevent_.components.push_back(std::move(component));
    }
  }
  Component MakeAlarm() const {
    Component valarm{.name = "VALARM"};
    valarm.lines.emplace_back("ACTION", "DISPLAY");
    valarm.lines.push_back(ContentLine::FromText("DESCRIPTION", event_.Summary));
    return valarm;
  }

  const Event& event_;
  Component vevent_;
  Event old_;  // what the VEVENT said
  bool is_new_ = true;
  bool has_foreign_zone_ = false;  // its times cannot be read without the file they came from
  bool form_changed_ = false;      // of the times
};

}  // namespace

std::string Event::ToICalString() const {
  return EventWriter(*this).Write();
}

}  // namespace ical
