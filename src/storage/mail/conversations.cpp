/*
 * Groups mails into conversations by giving them a common key in Topicid; a mail without one has
 * its MessageId as key. Join does this for one mail: it gathers the keys of mails that it answers
 * or that answer it, picks one, and renames the others in the table. The mail's own Topicid is set
 * in memory, and storing the record is left to the caller. JoinStored links what is already in the
 * table in one pass. In both, a reference alone is not enough: the topics of the subjects must be
 * equal, too.
 */
#include "storage/mail/conversations.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <optional>
#include <ranges>
#include <utility>
#include <vector>

#include "shared/mail_subject.h"
#include "storage/mail/mail_tables.h"

namespace storage {
namespace {

constexpr size_t kMostReferences = 20;  // of which one looks for the mail
constexpr int kAll = -1;

// Of the mails with that topic that name a mail which is not here, or has another one.
std::string MakeKey(const std::string& topic, const std::string& named) {
  // With the topic in front, mails of different topics that name the same id stay apart.
  return topic + ' ' + named;
}

// References are listed from the oldest on, so their first is normally the start of the
// conversation, and answers to different mails of it agree on that id.
std::string GetFirstNamed(const entity::MailMeta& mail) {
  for (const entity::TextList* ids : {&mail.ReferenceIds, &mail.InReplyTos}) {
    if (!ids->items().empty()) return ids->items().front();
  }
  return {};
}

bool ReadTopicFrom(Statement* statement, std::optional<std::string>* topic) {
  // Without a row `topic` stays as it was. So an empty optional means that no mail was found,
  // while an empty text is a topic.
  return ReadRows(statement, [&](const Statement& row) { *topic = shared::GetTopic(row.GetText(0)); });
}

}  // namespace

// Say mail b with topic "lunch" answers a, which is not here: it gets the key "lunch a". When a
// arrives, that key is found through b, ChooseLongest takes it over for a, and b need not be
// written again.
bool Conversations::Join(entity::MailMeta* mail) {
  const std::string topic = shared::GetTopic(mail->Subject);
  std::set<std::string> keys;
  std::string answered;
  if (!ReadKeysOfAnswered(*mail, topic, &answered, &keys) || !ReadKeysOfAnswers(mail->MessageId, topic, kAll, &keys)) {
    return false;
  }
  const std::string named = GetFirstNamed(*mail);
  std::optional<std::string> others;  // whose key is the id alone
  if (answered.empty() && !(named.empty() ? ReadTopicOfFirst(mail->MessageId, mail->LocalId, &others)
                                          : ReadTopic(named, mail->LocalId, &others))) {
    return false;
  }
  bool is_fixed = false;  // later mails find the conversation by this key alone
  if (!answered.empty()) {
    mail->Topicid = answered;
  } else if (!named.empty()) {
    constexpr int kFew = 10;  // they are one conversation
    mail->Topicid = MakeKey(topic, named);
    // ReadKeysOfAnswers finds a mail only if its InReplyTos holds just the one id. Any other mail
    // is found by this key alone, so the key must not be swapped for that of a longer
    // conversation.
    is_fixed = mail->InReplyTos.stored() != entity::TextList({named}).stored();
    if (!ReadKeysOfAnswers(named, topic, kFew, &keys)) return false;
    if (others == topic) keys.insert(named);  // by a former version
  } else if (others && others != topic) {
    mail->Topicid = MakeKey(topic, mail->MessageId);  // somebody else's id
    is_fixed = true;
  }
  if (!mail->Topicid.empty()) keys.insert(mail->Topicid);  // others may have it already
  if (!is_fixed && !ChooseLongest(keys, &mail->Topicid)) return false;
  // Answers that came before this mail may have this key, as the mail they name was missing then.
  if (!mail->MessageId.empty()) keys.insert(MakeKey(topic, mail->MessageId));
  const std::string& own = mail->Topicid.empty() ? mail->MessageId : mail->Topicid;
  // What already has the chosen key needs no writing.
  keys.erase(own);
  return std::ranges::all_of(keys, [&](const std::string& key) { return Rename(key, own); });
}

// `key`: that of the nearest one.
bool Conversations::ReadKeysOfAnswered(const entity::MailMeta& mail, const std::string& topic, std::string* key,
                                       std::set<std::string>* keys) {
  const std::vector<std::string>&answered = mail.InReplyTos.items(), &references = mail.ReferenceIds.items();
  std::vector<std::string> ids(answered.begin(), answered.end());
  // Nearest first: the mails answered directly, then the references from the last one backwards.
  std::ranges::copy(references | std::views::reverse | std::views::take(kMostReferences), std::back_inserter(ids));
  // Empty ids and the mail's own are treated as asked already, as are repeated ones.
  std::set<std::string> asked{"", mail.MessageId};
  const auto read = [&](const std::string& id) {
    if (!asked.insert(id).second) return true;
    const StatementUse statement = answered_.Use([this] {
      return table_->PrepareSelect({"IFNULL(NULLIF(Topicid,''),MessageId)", "Subject"}, "WHERE MessageId=? LIMIT 1");
    });
    return statement && statement->BindText(0, id) && ReadRows(statement.get(), [&](const Statement& row) {
             if (shared::GetTopic(row.GetText(1)) != topic) return;
             if (key->empty()) *key = row.GetText(0);
             keys->emplace(row.GetText(0));
           });
  };
  for (const std::string& id : ids) {
    if (!read(id)) return false;
    // The nearest mail found decides. The first reference is still asked below, so that a
    // conversation split in two, or one longer than the limit, is joined at its start.
    if (!key->empty()) break;
  }
  return references.empty() || read(references.front());
}

bool Conversations::ReadKeysOfAnswers(const std::string& answered, const std::string& topic, int most,
                                      std::set<std::string>* keys) {
  if (answered.empty()) return true;
  // The first condition lets the index serve.
  const StatementUse statement = answers_.Use([this] {
    return table_->PrepareSelect({"Topicid", "Subject"},
                                 "WHERE InReplyTos<>'' AND InReplyTos=? AND Topicid<>'' LIMIT ?");
  });
  // The comparison is with the whole stored list, so mails that answer several ids are not found.
  // In SQLite a negative LIMIT, such as kAll, means no limit.
  return statement && BindValues(statement.get(), 0, entity::TextList({answered}).stored(), most) &&
         ReadRows(statement.get(), [&](const Statement& row) {
           if (shared::GetTopic(row.GetText(1)) == topic) keys->emplace(row.GetText(0));
         });
}

// Looks for another mail whose key is this bare id, either because it has no Topicid or because
// that equals its MessageId.
bool Conversations::ReadTopicOfFirst(const std::string& key, int64_t mail, std::optional<std::string>* topic) {
  if (key.empty()) return true;
  const StatementUse first = first_subject_.Use([this] {
    return table_->PrepareSelect({"Subject"},
                                 "WHERE MessageId=? AND LocalId<>? AND IFNULL(Topicid,'') IN ('',MessageId) LIMIT 1");
  });
  return first && BindValues(first.get(), 0, key, mail) && ReadTopicFrom(first.get(), topic);
}

// If no mail with that id starts the conversation, the oldest one that has the key speaks for it.
// The plus before ReceivedDate keeps SQLite from using an index for the order, which leaves the
// search to Topicid.
bool Conversations::ReadTopic(const std::string& key, int64_t mail, std::optional<std::string>* topic) {
  if (!ReadTopicOfFirst(key, mail, topic)) return false;
  if (*topic) return true;
  const StatementUse oldest = subject_.Use([this] {
    return table_->PrepareSelect({"Subject"},
                                 "WHERE Topicid<>'' AND Topicid=? AND LocalId<>? ORDER BY +ReceivedDate LIMIT 1");
  });
  return oldest && BindValues(oldest.get(), 0, key, mail) && ReadTopicFrom(oldest.get(), topic);
}

// Each new mail of a long conversation would write all others anew.
bool Conversations::ChooseLongest(const std::set<std::string>& keys, std::string* key) {
  int longest = -1;
  const auto count = [&](const std::string& name, int* mails) {
    const StatementUse statement = count_.Use([this] {
      return table_->PrepareStatement(
          "SELECT COUNT(*) FROM (SELECT 1 FROM MailMeta WHERE Topicid<>'' AND Topicid=? LIMIT 100)");
    });
    return statement && statement->BindText(0, name) && ReadFirstValue(statement.get(), mails);
  };
  // With no other key to choose from, counting is spared.
  if (keys.empty() || (keys.size() == 1 && keys.contains(*key))) return true;
  if (!key->empty() && !count(*key, &longest)) return false;
  return std::ranges::all_of(keys, [&](const std::string& name) {
    int mails = 0;
    if (!count(name, &mails)) return false;
    // Counts end at 100, so conversations of 150 and 300 mails are equal, and with equal counts
    // the key at hand stays. A single mail without Topicid counts 0, which still beats the -1 of
    // having no key.
    if (mails > longest) {
      longest = mails;
      *key = name;
    }
    return true;
  });
}

// Two statements are needed, because the mail whose MessageId is the key may have no Topicid.
// `from` must not be empty: the second would then match mails that have neither.
bool Conversations::Rename(const std::string& from, const std::string& to) {
  const StatementUse all =
      rename_.Use([this] { return table_->PrepareUpdate({"Topicid"}, "WHERE Topicid<>'' AND Topicid=?"); });
  const StatementUse first = rename_first_.Use(
      [this] { return table_->PrepareUpdate({"Topicid"}, "WHERE MessageId=? AND IFNULL(Topicid,'')=''"); });
  return RunWith(all.get(), to, from) && RunWith(first.get(), to, from);
}

bool Conversations::JoinStored() {
  struct Answer {
    int64_t mail = 0;
    std::string topic, key, answered;
  };
  std::vector<Answer> answers;
  // Pairs each answer with the mail that its first InReplyTos id names, where their keys differ;
  // references are not looked at. json_valid comes first because json_extract fails on malformed
  // text. CROSS JOIN makes SQLite go through the answers and look up the answered mail for each.
  const StatementPtr statement = table_->PrepareStatement(
      "SELECT a.LocalId,a.Subject,b.Subject,IFNULL(NULLIF(a.Topicid,''),a.MessageId) k,"
      "IFNULL(NULLIF(b.Topicid,''),b.MessageId) l FROM MailMeta a CROSS JOIN MailMeta b "
      "ON b.MessageId=CASE WHEN json_valid(a.InReplyTos) THEN json_extract(a.InReplyTos,'$[0]') END "
      "WHERE a.InReplyTos<>'' AND b.MessageId<>'' AND k<>l");
  const bool read = ReadRows(statement.get(), [&](const Statement& row) {
    Answer answer{.topic = shared::GetTopic(row.GetText(1))};
    ReadColumn(row, 0, &answer.mail);
    ReadColumn(row, 3, &answer.key);
    ReadColumn(row, 4, &answer.answered);
    if (shared::GetTopic(row.GetText(2)) == answer.topic) answers.push_back(std::move(answer));
  });
  if (!read) return false;
  std::map<std::string, std::string> keys;  // by those in whose place they stand
  std::vector<std::string> replaced;
  const auto find = [&](const std::string& name) {
    std::string key = name;
    // Follows the replacements to the last key and notes the result as a shortcut. This ends,
    // because an entry is made only between two different last keys, so no circle can arise.
    for (auto next = keys.find(key); next != keys.end(); next = keys.find(key)) key = next->second;
    if (key != name) keys[name] = key;
    return key;
  };
  for (const auto& [mail, topic, key, answered] : answers) {
    const std::string from = find(key), to = find(answered);
    // Equal keys were joined by an earlier pair, and an empty one would make Rename match mails
    // without any id.
    if (from == to || from.empty()) continue;
    std::optional<std::string> others;
    if (!ReadTopic(key, mail, &others)) return false;
    // The key belongs to a conversation with another topic, which must not move along. If no other
    // mail has the key, nothing speaks against it.
    if (others.value_or(topic) != topic) continue;
    // Nothing is written yet. If c is replaced by b and later b by a, find leads both to a, and
    // Rename runs once for each.
    keys[from] = to;
    replaced.push_back(from);
  }
  // Each mail is written once, however long its conversation is. Backwards the way to the last key is short.
  return std::ranges::all_of(replaced | std::views::reverse,
                             [&](const std::string& key) { return Rename(key, find(key)); });
}

}  // namespace storage
