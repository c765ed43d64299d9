#include "entity/event_text.h"

#include "entity/ical_recurrence.h"
#include "entity/series_change.h"
#include "platform/base/log.h"
#include "platform/base/time.h"

namespace shared {
namespace {

using ical::RecurrenceRule;
using platform::CalendarTime;

constexpr const char* kWeekdays[] = {"周日", "周一", "周二", "周三", "周四", "周五", "周六"};

std::string FormatDate(const CalendarTime& time) {
  return std::to_string(time.year) + "-" + std::to_string(time.month) + "-" + std::to_string(time.day);
}

std::string FormatTime(const CalendarTime& time) {
  return std::to_string(time.hour) + (time.minute < 10 ? ":0" : ":") + std::to_string(time.minute);
}

bool IsMidnight(const CalendarTime& time) {
  return time.hour == 0 && time.minute == 0 && time.second == 0;
}

bool IsSameDay(const CalendarTime& a, const CalendarTime& b) {
  return a.year == b.year && a.month == b.month && a.day == b.day;
}

std::string Join(const std::vector<std::string>& items) {
  std::string text;
  for (const std::string& item : items) text += (text.empty() ? "" : "、") + item;
  return text;
}

// "第1天、倒数第1天"
std::string JoinPlaces(const std::vector<int>& places, const char* unit) {
  std::vector<std::string> items;
  for (const int place : places)
    items.push_back((place < 0 ? "倒数第" : "第") + std::to_string(std::abs(place)) + unit);
  return Join(items);
}

// "第1天至第7天、倒数第1天"
std::string JoinDays(const std::vector<int>& days) {
  std::vector<std::string> items;
  for (size_t begin = 0, end; begin < days.size(); begin = end) {
    for (end = begin + 1; end < days.size() && days[end] == days[end - 1] + 1; ++end) {
    }
    const std::string first = JoinPlaces({days[begin]}, "天");
    items.push_back(end == begin + 1 ? first : first + "至" + JoinPlaces({days[end - 1]}, "天"));
  }
  return Join(items);
}

std::string JoinWeekdays(const RecurrenceRule& rule) {
  std::vector<std::string> items;
  for (const auto& [day, place] : rule.days) {
    items.push_back((place != 0 ? JoinPlaces({place}, "个") : "") + kWeekdays[day]);
  }
  return Join(items);
}

std::string AddOf(const std::string& phrase) {
  return phrase.empty() ? "" : "的" + phrase;
}

// "第2个星期的周日": the weeks from the start first, then those from the end.
std::string DescribePositions(const RecurrenceRule& rule) {
  std::vector<int> positions = rule.set_positions;
  const auto from_end = std::ranges::stable_partition(positions, [](int position) { return position >= 0; });
  std::ranges::sort(from_end);
  const std::string weeks = JoinPlaces(positions, "个星期");
  return weeks + (weeks.empty() ? "" : "的") + JoinWeekdays(rule);
}

std::string DescribeMonth(const RecurrenceRule& rule) {
  if (!rule.days.empty() && !rule.month_days.empty()) return JoinDays(rule.month_days) + "的" + DescribePositions(rule);
  if (!rule.set_positions.empty() || !rule.days.empty()) return DescribePositions(rule);
  return AddOf(JoinPlaces(rule.month_days, "天"));
}

std::string DescribeYear(const RecurrenceRule& rule) {
  if (!rule.months.empty()) {
    std::vector<std::string> months;
    for (const int month : rule.months) months.push_back(std::to_string(month) + "月");
    return Join(months) + DescribePositions(rule) + AddOf(JoinPlaces(rule.month_days, "天"));
  }
  if (!rule.weeks.empty()) return AddOf(JoinPlaces(rule.weeks, "周"));
  if (!rule.year_days.empty()) return AddOf(JoinPlaces(rule.year_days, "天"));
  return DescribeMonth(rule);
}

}  // namespace

std::string FormatEventTime(const ical::Event& event) {
  const CalendarTime start = platform::ToLocal(event.DTStart * 1000);
  CalendarTime end = platform::ToLocal(event.GetEndTime() * 1000);
  const bool all_day = IsMidnight(start) && IsMidnight(end);
  if (all_day && !IsSameDay(start, end)) {  // it ends with the day before
    --end.day;
    end = platform::ToLocal(platform::FromLocal(end));
  }
  const bool one_day = IsSameDay(start, end);

  std::string text = FormatDate(start);
  if (one_day) text.append(" ").append(kWeekdays[start.weekday]);
  if (!all_day) text += " " + FormatTime(start);
  if (!one_day) text += " 到 " + FormatDate(end);
  if (all_day) {
    text += " 全天";
  } else {
    text += (one_day ? "～" : " ") + FormatTime(end);
  }
  if (!event.RRule.empty()) text += "，重复时间：" + DescribeRecurrenceRule(GetRuleHere(event), true);
  return text;
}

std::string DescribeRecurrenceRule(std::string_view text, bool show_until) {
  if (text.empty()) return {};
  std::optional<RecurrenceRule> rule = ical::ParseRecurrenceRule(text);
  if (!rule || rule->frequency < RecurrenceRule::kDaily) {
    LOG(ERROR) << "Unable to describe a rrule";
    return "不可描述的重复";
  }
  const bool is_daily = rule->frequency == RecurrenceRule::kDaily && rule->interval == 1;
  if (is_daily && !rule->days.empty()) rule->frequency = RecurrenceRule::kWeekly;  // the same
  constexpr const char* kUnits[] = {"天", "周", "月", "年"};
  std::string result = "每";
  if (rule->interval > 1) result += std::to_string(rule->interval);
  result += kUnits[rule->frequency - RecurrenceRule::kDaily];
  if (rule->frequency == RecurrenceRule::kWeekly) result += AddOf(JoinWeekdays(*rule));
  if (rule->frequency == RecurrenceRule::kMonthly) result += DescribeMonth(*rule);
  if (rule->frequency == RecurrenceRule::kYearly) result += DescribeYear(*rule);
  if (show_until && rule->count != 0) result += "，共" + std::to_string(rule->count) + "次";
  if (show_until && rule->until) {
    const int64_t ms = *rule->until * 1000;
    result += "，结束于：" + FormatDate(rule->until_is_utc ? platform::ToLocal(ms) : platform::ToUtc(ms));
  }
  return result;
}

std::string GetMeetingSubjectPrefix(int type, int kind, bool english) {
  if (type == ical::kRequest) return english ? "Meeting updated: " : "会议更新：";
  if (type == ical::kCancel) return english ? "Meeting cancelled: " : "会议取消：";
  if (type != ical::kReply) return {};
  if (kind == 1) return english ? "Accepted: " : "接受：";
  if (kind == 2) return english ? "Declined: " : "谢绝：";
  if (kind == 3) return english ? "Tentatively accepted: " : "暂时接受：";
  return {};
}

}  // namespace shared
