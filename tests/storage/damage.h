#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "storage/base/connection.h"
#include "storage/base/statement_values.h"
#include "tests/support/test_support.h"

namespace storage {

// The pages of a table, as the file has them.
inline std::vector<int64_t> PagesOf(const std::string& database, const std::string& table) {
  Connection2 connection;
  EXPECT_TRUE(connection.Open(database, Connection2::kFail, Connection2::kReadOnly));
  std::vector<int64_t> pages;
  ReadRows(connection.Prepare("SELECT pageno FROM dbstat WHERE name='" + table + "' AND pagetype='leaf' ORDER BY path")
               .get(),
           [&](const Statement& row) { pages.push_back(row.GetInt64(0)); });
  return pages;
}

// Overwrites some pages of a table, as bad sectors do. Each place is between 0, the first, and 1, the last one.
inline void DamagePages(const std::string& database, const std::string& table, const std::vector<double>& places) {
  const std::vector<int64_t> pages = PagesOf(database, table);
  ASSERT_GT(pages.size(), 5u);
  std::string content = test::ReadText(database);
  for (const double place : places) {
    const int64_t page = pages[static_cast<size_t>(place * static_cast<double>(pages.size() - 1))];
    content.replace((page - 1) * 4096, 4096, 4096, 'x');
  }
  test::WriteText(database, content);
}

}  // namespace storage
