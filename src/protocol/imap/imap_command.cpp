/*
 * Builds the text of IMAP commands: lines with literals between them, sets of UIDs, search keys
 * and dates. An IMAPCommand grows by chained calls, and BeginSecret marks where its public text
 * stops. AddSearchKey walks a search expression and writes into such a command, while
 * GetSearchBound walks the same tree to tell which UIDs a result may contain.
 */
#include "protocol/imap/imap_command.h"

#include <algorithm>
#include <sstream>

#include "protocol/mime/header_text.h"

namespace mail {
namespace {

constexpr size_t kMostRanges = 50;

// Empty text is plain too, and so becomes "" in quotes.
bool IsPlain(std::string_view text) {
  return std::ranges::all_of(text, [](char c) { return c >= ' ' && c < 0x7F && c != '"' && c != '\\'; });
}

void AppendRange(const shared::Range& range, std::string* text) {
  if (!text->empty()) *text += ',';
  *text += std::to_string(range.location);
  if (range.End() == shared::Range::kOpen) {
    *text += ":*";
  } else if (range.length > 0) {
    *text += ":" + std::to_string(range.End());
  }
}

}  // namespace

IMAPCommand& IMAPCommand::Add(std::string_view text) {
  pieces_.back() += text;
  return *this;
}

IMAPCommand& IMAPCommand::AddText(std::string_view text) {
  if (IsPlain(text)) return Add("\"").Add(text).Add("\"");
  // The literal gets a piece of its own, and the empty one behind it takes the text that follows.
  // This keeps lines at even indexes and literals at odd ones, and lets Add append to the last
  // piece.
  pieces_.emplace_back(text);
  pieces_.emplace_back();
  return *this;
}

IMAPCommand& IMAPCommand::BeginSecret() {
  // The first call decides; a later one must not move the cut behind a secret. No cut is set yet,
  // so GetPublicText gives the full text here.
  if (!has_secret()) public_size_ = GetPublicText().size();
  return *this;
}

std::string IMAPCommand::GetPublicText() const {
  std::string text;
  for (const std::string& piece : pieces_) text += piece;
  if (has_secret()) text.replace(public_size_, std::string::npos, "…");
  return text;
}

std::vector<std::string> SplitUids(const shared::IndexSet& uids) {
  std::vector<std::string> sets;
  for (size_t i = 0; i < uids.RangesCount(); ++i) {
    // 120 ranges make three sets, of 50, 50 and 20. No UIDs make no set.
    if (i % kMostRanges == 0) sets.emplace_back();
    AppendRange(uids.AllRanges()[i], &sets.back());
  }
  return sets;
}

std::string FormatUids(const shared::IndexSet& uids) {
  std::string text;
  for (const shared::Range& range : uids.AllRanges()) AppendRange(range, &text);
  return text;
}

void AddSearchKey(const IMAPSearchExpression& expression, IMAPCommand* command) {
  using Expression = IMAPSearchExpression;
  static constexpr const char* kNames[] = {"FROM ", "TO ", "CC ", "BCC ", "", "SUBJECT ", "TEXT ", "BODY "};
  switch (expression.kind) {
    case Expression::Uids:
      command->Add("UID " + FormatUids(expression.uids));
      break;
    case Expression::Recipients:
      // OR is a prefix operator with two operands, so three fields need it twice: OR TO x OR CC x
      // BCC x. The public text ends after "OR TO ".
      command->Add("OR TO ").BeginSecret().AddText(expression.word);
      command->Add(" OR CC ").AddText(expression.word);
      command->Add(" BCC ").AddText(expression.word);
      break;
    case Expression::Or:
    case Expression::And:
      // Two parts a and b give "OR (a) (b)" or "(a b)". The brackets keep a part of several keys
      // together as one operand.
      command->Add(expression.kind == Expression::Or ? "OR (" : "(");
      for (const Expression& part : expression.parts) {
        if (&part != expression.parts.data()) command->Add(expression.kind == Expression::Or ? ") (" : " ");
        AddSearchKey(part, command);
      }
      command->Add(")");
      break;
    default:
      // kNames is indexed by the distance from From, so it must keep the order of the enum.
      command->Add(kNames[expression.kind - Expression::From]).BeginSecret().AddText(expression.word);
  }
}

bool IsAscii(const IMAPSearchExpression& expression) {
  return std::ranges::all_of(expression.word, [](char c) { return static_cast<unsigned char>(c) < 0x80; }) &&
         std::ranges::all_of(expression.parts, [](const auto& part) { return IsAscii(part); });
}

// A key that looks for words sets no limit. "100:*" And a sender therefore gives 100 and above,
// but "100:*" Or a sender gives the full range. The union has to start empty, the intersection
// full.
shared::IndexSet GetSearchBound(const IMAPSearchExpression& expression) {
  if (expression.kind == IMAPSearchExpression::Uids) return expression.uids;
  shared::IndexSet bound = shared::IndexSet::CreateWithRange(shared::MakeFullRange());
  if (expression.kind == IMAPSearchExpression::And) {
    for (const auto& part : expression.parts) bound.IntersectsIndexSet(GetSearchBound(part));
  } else if (expression.kind == IMAPSearchExpression::Or) {
    bound.RemoveAllIndexes();
    for (const auto& part : expression.parts) bound.AddIndexSet(GetSearchBound(part));
  }
  return bound;
}

std::string FormatIMAPDate(int64_t ms) {
  std::istringstream date(mime::FormatDate(ms));  // Tue, 1 Jul 2025 09:05:00 +0800
  std::string weekday, day, month, year, time, zone;
  date >> weekday >> day >> month >> year >> time >> zone;
  // A day of one digit gets a space in front: " 1-Jul-2025 09:05:00 +0800".
  return (day.size() == 1 ? " " : "") + day + "-" + month + "-" + year + " " + time + " " + zone;
}

int64_t ParseIMAPDate(std::string date) {
  // Only the 11 characters of the date change, as the '-' of a zone such as -0700 must stay.
  std::ranges::replace(date.begin(), date.begin() + std::min<size_t>(date.size(), 11), '-', ' ');
  return mime::ParseDate(date);
}

}  // namespace mail
