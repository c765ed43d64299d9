/*
 * Creates the tables of app.db, apart from those for the settings, through the connection that
 * each table object was given. The statements use IF NOT EXISTS, so they can run at every start
 * and leave stored rows alone. For the same reason a column added here does not reach a table that
 * already exists; that needs an upgrade step.
 */
#include "storage/app/app_tables.h"

#include "platform/base/log.h"
#include "storage/base/connection.h"

namespace storage {

bool AccountTable::CreateTable() {
  return connection()->Execute(
      "CREATE TABLE IF NOT EXISTS Account(ID INTEGER PRIMARY KEY AUTOINCREMENT, Type INTEGER DEFAULT 1, "
      "Valid INTEGER DEFAULT 1, Name TEXT, Email TEXT, DataPath TEXT)");
}

bool HeadPortraitTable::CreateTable() {
  // One picture for an address, however its letters are written.
  return connection()->Execute(
             "CREATE TABLE IF NOT EXISTS HeadPortrait(Email TEXT PRIMARY KEY, Url TEXT, LUrl TEXT, UpdateTime INTEGER, "
             "RequestTime INTEGER, AccessTime INTEGER, Weight INTEGER, SourceType INTEGER)") &&
         connection()->Execute(
             "CREATE UNIQUE INDEX IF NOT EXISTS HeadPortraitIndexOfEmail ON HeadPortrait (Email COLLATE NOCASE)");
}

bool StatTable::CreateTable() {
  return connection()->Execute("CREATE TABLE IF NOT EXISTS bg(b TEXT PRIMARY KEY,g TEXT)");
}

bool SignatureTable::CreateTable() {
  return connection()->Execute(
      "CREATE TABLE IF NOT EXISTS Signature(UID TEXT PRIMARY KEY, Etag TEXT, Content TEXT, Status INTEGER)");
}

std::string MailTemplateTableName(int source) {
  if (source != 0 && source != 1) LOG(WARNING) << "MailTemplateTableName: No matched source";
  return source == 1 ? "MailTemplateCommon" : "MailTemplateCustom";
}

bool MailTemplateTable::CreateTable() {
  return connection()->Execute("CREATE TABLE IF NOT EXISTS " + name() +
                               "(UID TEXT PRIMARY KEY, Etag TEXT, Status INTEGER, Meta TEXT, Content TEXT)");
}

}  // namespace storage
