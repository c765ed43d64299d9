#include "storage/mail/conversations.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <ranges>
#include <utility>
#include <vector>

#include "storage/mail/mail_tables.h"

namespace storage {
namespace {

constexpr size_t kMostReferences = 20;  // of which one looks for the mail

}  // namespace

bool Conversations::Join(entity::MailMeta* mail) {
  std::set<std::string> keys{mail->Topicid};
  std::string answered;
  if (!ReadKeyOfAnswered(*mail, &answered) || !ReadKeysOfAnswers(*mail, &keys)) return false;
  keys.erase("");
  if (!answered.empty()) {
    mail->Topicid = answered;
  } else if (mail->Topicid.empty() && !keys.empty()) {
    mail->Topicid = *keys.begin();
  }
  if (mail->Topicid.empty()) return true;
  keys.insert(mail->MessageId);  // by which answers know it that came before it
  keys.erase("");
  keys.erase(mail->Topicid);
  return std::ranges::all_of(keys, [&](const std::string& key) { return Rename(key, mail->Topicid); });
}

// Nothing changes when it is not here.
bool Conversations::ReadKeyOfAnswered(const entity::MailMeta& mail, std::string* key) {
  const std::vector<std::string>&answered = mail.InReplyTos.items(), &references = mail.ReferenceIds.items();
  std::vector<std::string> ids(answered.begin(), answered.end());
  std::ranges::copy(references | std::views::reverse | std::views::take(kMostReferences), std::back_inserter(ids));
  std::set<std::string> asked{"", mail.MessageId};
  for (const std::string& id : ids) {
    if (!asked.insert(id).second) continue;
    const StatementUse statement = answered_.Use([this] {
      return table_->PrepareSelect({"IFNULL(NULLIF(Topicid,''),MessageId)"}, "WHERE MessageId=? LIMIT 1");
    });
    if (!statement || !statement->BindText(0, id)) return false;
    if (ReadFirstValue(statement.get(), key)) return true;
    if (!statement->ok()) return false;
  }
  return true;
}

bool Conversations::ReadKeysOfAnswers(const entity::MailMeta& mail, std::set<std::string>* keys) {
  if (mail.MessageId.empty()) return true;
  // The first condition lets the index serve.
  const StatementUse statement = answers_.Use(
      [this] { return table_->PrepareSelect({"Topicid"}, "WHERE InReplyTos<>'' AND InReplyTos=? AND Topicid<>''"); });
  return statement && statement->BindText(0, entity::TextList({mail.MessageId}).stored()) &&
         ReadRows(statement.get(), [&](const Statement& row) { keys->emplace(row.GetText(0)); });
}

bool Conversations::Rename(const std::string& from, const std::string& to) {
  const StatementUse all =
      rename_.Use([this] { return table_->PrepareUpdate({"Topicid"}, "WHERE Topicid<>'' AND Topicid=?"); });
  const StatementUse first = rename_first_.Use(
      [this] { return table_->PrepareUpdate({"Topicid"}, "WHERE MessageId=? AND IFNULL(Topicid,'')=''"); });
  return RunWith(all.get(), to, from) && RunWith(first.get(), to, from);
}

bool Conversations::JoinStored() {
  std::vector<std::pair<std::string, std::string>> pairs;
  const StatementPtr statement = table_->PrepareStatement(
      "SELECT DISTINCT IFNULL(NULLIF(a.Topicid,''),a.MessageId),IFNULL(NULLIF(b.Topicid,''),b.MessageId) "
      "FROM MailMeta a CROSS JOIN MailMeta b "
      "ON b.MessageId=CASE WHEN json_valid(a.InReplyTos) THEN json_extract(a.InReplyTos,'$[0]') END "
      "WHERE a.InReplyTos<>'' AND b.MessageId<>''");
  if (!ReadRows(statement.get(), [&](const Statement& row) { pairs.emplace_back(row.GetText(0), row.GetText(1)); })) {
    return false;
  }
  std::map<std::string, std::string> keys;  // by those in whose place they stand
  std::vector<std::string> replaced;
  const auto find = [&](const std::string& name) {
    std::string key = name;
    for (auto next = keys.find(key); next != keys.end(); next = keys.find(key)) key = next->second;
    if (key != name) keys[name] = key;
    return key;
  };
  for (const auto& [answer, answered] : pairs) {
    const std::string from = find(answer), to = find(answered);
    if (from == to || from.empty()) continue;
    keys[from] = to;
    replaced.push_back(from);
  }
  // Each mail is written once, however long its conversation is. Backwards the way to the last key is short.
  return std::ranges::all_of(replaced | std::views::reverse,
                             [&](const std::string& key) { return Rename(key, find(key)); });
}

}  // namespace storage
