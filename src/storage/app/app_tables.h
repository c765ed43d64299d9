/*
 * Describes the tables of app.db as small classes that give their base a connection, a table name
 * and a key column, and add the statement that creates the table. Reading and writing rows is left
 * to the providers that own these objects.
 */
#pragma once

#include <string>

#include "storage/base/table.h"

namespace storage {

// The tables of app.db, but for the settings.
constexpr int kAppDbVersion = 2;

class AccountTable final : public SchemaTable {
 public:
  explicit AccountTable(Connection2* connection) : SchemaTable(connection, "Account", "ID") {}
  bool CreateTable() override;
};

class HeadPortraitTable final : public SchemaTable {
 public:
  explicit HeadPortraitTable(Connection2* connection) : SchemaTable(connection, "HeadPortrait", "Email") {}
  bool CreateTable() override;
};

class StatTable final : public SchemaTable {
 public:
  explicit StatTable(Connection2* connection) : SchemaTable(connection, "bg", "b") {}
  bool CreateTable() override;
};

class SignatureTable final : public SchemaTable {
 public:
  explicit SignatureTable(Connection2* connection) : SchemaTable(connection, "Signature", "UID") {}
  bool CreateTable() override;
};

std::string MailTemplateTableName(int source);  // 0 custom, 1 common

// One class serves two tables with the same columns. The source picks the name at construction, so
// 0 and 1 never share rows.
class MailTemplateTable final : public SchemaTable {
 public:
  MailTemplateTable(Connection2* connection, int source)
      : SchemaTable(connection, MailTemplateTableName(source), "UID") {}
  bool CreateTable() override;
};

}  // namespace storage
