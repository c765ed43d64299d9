#pragma once

#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace storage {

// What is looked for in the full-text index: words, which may be limited to columns and stand for all that begins so,
// joined with AND and OR.
class MatchExpression {
 public:
  enum Kind { kTerm, kAnd, kOr, kPrefixOperator };  // the last one stands before the expression that it follows
  struct Node {
    int kind = kTerm;
    std::string text;  // of a term its words, else what is written
    bool prefix = false;
    std::vector<std::string> columns;  // none: all
  };

  explicit MatchExpression(std::vector<Node> nodes) : nodes_(std::move(nodes)) {}  // operands before their operator
  MatchExpression(std::string text, bool prefix, std::vector<std::string> columns = {});

  void And(const MatchExpression& other);
  void Or(const MatchExpression& other);
  // An empty text changes nothing.
  void AndTerm(std::string text, bool prefix, std::vector<std::string> columns = {});
  void OrTerm(std::string text, bool prefix, std::vector<std::string> columns = {});

  const std::vector<Node>& nodes() const { return nodes_; }
  int CountTerms() const;
  // Without the terms for which `keep` answers false, and without the operators that joined them.
  MatchExpression Filter(const std::function<bool(const Node& term)>& keep) const;

  static std::string TermText(const Node& node);
  // The text behind MATCH, and the words of each term in small letters. False: a term is blank, or the nodes are no
  // expression.
  bool Build(std::string* text, std::vector<std::string>* keywords) const;

 private:
  void Join(const MatchExpression& other, Kind kind);

  std::vector<Node> nodes_;
};

// None of the lists may be empty. Words are prefixes and joined with AND; addresses are whole ones.
MatchExpression MatchWordPrefixes(const std::vector<std::string>& words);
// Which parts of a mail hold the words.
enum SearchScope : int {
  kInAll = 0,
  kInPeople = 1,
  kInSenders = 2,
  kInRecipients = 3,
  kInSubject = 4,
  kInBody = 5,
  kInSubjectAndBody = 6,
  kInAttachmentNames = 7,
};
MatchExpression MatchInScope(int scope, const std::vector<std::string>& words);
MatchExpression MatchAnySender(const std::vector<std::string>& addresses);
MatchExpression MatchSentToAny(const std::vector<std::string>& recipients, const std::set<std::string>& senders);
// Mails from one of the addresses, or to one of them from one of `own`.
MatchExpression MatchCorrespondence(const std::vector<std::string>& addresses, const std::set<std::string>& own);

}  // namespace storage
