/*
 * Holds a search as a flat list of nodes, operands before their operator, and writes it as the
 * text that FTS5 takes behind MATCH. And and Or append the nodes of the other expression and then
 * the operator, so the list needs no tree and no brackets. Filter and Build walk it once with a
 * stack of operands. The functions at the end put together the usual searches for words and
 * addresses.
 */
#include "storage/search/match_expression.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <iterator>

#include "shared/text.h"
#include "shared/utf8.h"

namespace storage {
namespace {

using Node = MatchExpression::Node;

std::string_view TrimBlanks(std::string_view text) {
  // These start values stay if there are only blanks; begin is then not below end, and the result
  // is empty.
  size_t begin = text.size(), end = 0;
  for (size_t i = 0; i < text.size();) {
    const size_t start = i;
    if (shared::IsWhitespace(shared::NextCharacter(text, &i))) continue;
    begin = std::min(begin, start);
    end = i;
  }
  return begin < end ? text.substr(begin, end - begin) : std::string_view();
}

std::string ToLower(std::string_view text) {
  std::string lower;
  for (size_t i = 0; i < text.size();) {
    shared::AppendCharacter(u_tolower(static_cast<UChar32>(shared::NextCharacter(text, &i))), &lower);
  }
  return lower;
}

// Exact terms of one column, joined with OR.
template <class Words>
MatchExpression MatchAny(const Words& words, const std::string& column) {
  MatchExpression expression(*words.begin(), false, {column});
  for (auto word = std::next(words.begin()); word != words.end(); ++word) expression.OrTerm(*word, false, {column});
  return expression;
}

}  // namespace

MatchExpression::MatchExpression(std::string text, bool prefix, std::vector<std::string> columns)
    : nodes_{{kTerm, std::move(text), prefix, std::move(columns)}} {}

// Joining a with b by AND and then with c by OR gives the list a, b, AND, c, OR, which Build
// writes as (a AND b) OR c with brackets around the whole.
void MatchExpression::Join(const MatchExpression& other, Kind kind) {
  const std::vector<Node> nodes = other.nodes_;  // it may be this one
  nodes_.insert(nodes_.end(), nodes.begin(), nodes.end());
  nodes_.push_back({kind, kind == kAnd ? " AND " : " OR "});
}

void MatchExpression::And(const MatchExpression& other) {
  Join(other, kAnd);
}

void MatchExpression::Or(const MatchExpression& other) {
  Join(other, kOr);
}

void MatchExpression::AndTerm(std::string text, bool prefix, std::vector<std::string> columns) {
  if (!text.empty()) And({std::move(text), prefix, std::move(columns)});
}

void MatchExpression::OrTerm(std::string text, bool prefix, std::vector<std::string> columns) {
  if (!text.empty()) Or({std::move(text), prefix, std::move(columns)});
}

int MatchExpression::CountTerms() const {
  return static_cast<int>(std::ranges::count(nodes_, kTerm, &Node::kind));
}

// Works on positions instead of texts: the stack remembers where each operand begins in the new
// list, and an operand of which nothing was kept has no length. Operators are copied only if all
// their operands still have nodes.
MatchExpression MatchExpression::Filter(const std::function<bool(const Node& term)>& keep) const {
  std::vector<Node> kept;
  std::vector<size_t> operands;  // where in `kept` each begins; one that was dropped begins where the next does
  for (const Node& node : nodes_) {
    if (node.kind == kTerm) {
      operands.push_back(kept.size());
      if (keep(node)) kept.push_back(node);
      continue;
    }
    const size_t needed = node.kind == kPrefixOperator ? 1 : 2;
    // An operator without enough operands makes the whole result empty, and Build answers false
    // for that.
    if (operands.size() < needed) return MatchExpression(std::vector<Node>());
    const size_t last = operands.back();
    if (needed == 2) operands.pop_back();
    // For a AND b without b the starts are 0 and 1 and one node is kept: last is 1, the right side
    // is empty. Without a both starts are 0: the left side is empty. Either way the operator goes,
    // and the start of the left side stays on the stack for the joined operand.
    if (last < kept.size() && (needed == 1 || operands.back() < last)) kept.push_back(node);
  }
  return MatchExpression(std::move(kept));
}

// A term becomes a quoted phrase, so signs and words such as OR in it have no meaning for FTS5; a
// quote inside is doubled. The words ab limited to two columns give {Tos Ccs}:"ab"* as a prefix.
std::string MatchExpression::TermText(const Node& node) {
  if (node.kind != kTerm) return node.text;
  std::string text;
  if (!node.columns.empty()) {
    text = "{";
    for (const std::string& column : node.columns) text.append(text.size() > 1 ? " " : "").append(column);
    text += "}:";
  }
  text += '"';
  for (size_t i = 0; i < node.text.size();) {
    const char32_t character = shared::NextCharacter(node.text, &i);
    if (character == '"') text += '"';
    shared::AppendCharacter(character ? character : ' ', &text);  // a zero would end the whole text
  }
  return text + (node.prefix ? "\"*" : "\"");
}

// The stack holds finished pieces of text. Each join gets brackets, so the order of the nodes
// decides and not the precedence of AND over OR in FTS5. After false the text is empty, but
// keywords may already hold some words.
bool MatchExpression::Build(std::string* text, std::vector<std::string>* keywords) const {
  text->clear();
  keywords->clear();
  std::vector<std::string> operands;
  for (const Node& node : nodes_) {
    if (node.kind == kTerm) {
      const std::string_view words = TrimBlanks(node.text);
      if (words.empty()) return false;
      keywords->push_back(ToLower(words));
      operands.push_back(TermText(node));
      continue;
    }
    if (operands.size() < (node.kind == kPrefixOperator ? 1 : 2)) return false;
    // The right operand was pushed last, so it comes off first.
    std::string right = std::move(operands.back());
    if (node.kind == kPrefixOperator) {
      operands.back() = TermText(node) + right;
      continue;
    }
    operands.pop_back();
    operands.back() = "(" + operands.back() + TermText(node) + right + ")";
  }
  // No nodes at all, or operands that no operator joined.
  if (operands.size() != 1) return false;
  *text = std::move(operands.front());
  return true;
}

MatchExpression MatchWordPrefixes(const std::vector<std::string>& words) {
  return MatchInScope(kInAll, words);
}

MatchExpression MatchInScope(int scope, const std::vector<std::string>& words) {
  static const std::vector<std::string> kColumns[] = {
      {},          {"Froms", "Tos", "Ccs", "Bccs"}, {"Froms"},      {"Tos", "Ccs", "Bccs"}, {"Subject"},
      {"Content"}, {"Subject", "Content"},          {"Attachments"}};
  // A scope outside the table searches in all columns. The rows of the table follow the numbers of
  // SearchScope.
  const auto& columns = kColumns[scope >= 0 && scope < std::ssize(kColumns) ? scope : 0];
  MatchExpression expression(words.front(), true, columns);
  for (size_t i = 1; i < words.size(); ++i) expression.AndTerm(words[i], true, columns);
  return expression;
}

MatchExpression MatchAnySender(const std::vector<std::string>& addresses) {
  return MatchAny(addresses, "Froms");
}

MatchExpression MatchSentToAny(const std::vector<std::string>& recipients, const std::set<std::string>& senders) {
  MatchExpression received = MatchAny(recipients, "Tos");
  received.Or(MatchAny(recipients, "Ccs"));
  received.Or(MatchAny(recipients, "Bccs"));
  MatchExpression expression = MatchAny(senders, "Froms");
  expression.And(received);
  return expression;
}

// The number of terms grows fast: an address takes four, one as sender and three as recipient, and
// an own address one. Three addresses and two own ones make 14.
MatchExpression MatchCorrespondence(const std::vector<std::string>& addresses, const std::set<std::string>& own) {
  MatchExpression expression = MatchAnySender(addresses);
  expression.Or(MatchSentToAny(addresses, own));
  return expression;
}

}  // namespace storage
