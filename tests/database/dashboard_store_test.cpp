#include "database/dashboard_helper.h"

#include "support/store_test.h"

namespace quorvex::database {

class DashboardStoreTest : public StoreTest {};

TEST_F(DashboardStoreTest, CountsWhatIsThere) {
  con->execute(
      "INSERT INTO T_USR (USRUID, USRID, DEL) VALUES (7, '7', 'N'), (8, NULL, 'Y');"
      "INSERT INTO T_FNGPTMPL (USRUID, FNGPIDX) VALUES (7, 0), (7, 1), (8, 0);"
      "INSERT INTO T_DEV (DEVID, NM, DEVTYPUID, DEL) VALUES (1, 'a', 1, 'N'), (2, 'b', 1, 'Y');"
      "INSERT INTO T_DR (NM, DEL) VALUES ('a', 'N'), ('b', 'N'), ('c', 'N'), ('d', 'Y');"
      "INSERT INTO T_ACSGR (NM, DEL) VALUES ('a', 'Y');"
      "INSERT INTO T_CRD (CRDTYPUID, CRDCSN) VALUES (0, '1');");
  ptree tree;
  DashboardHelper::getQuorvexStatistic(con).save(tree);
  EXPECT_EQ(writeJson(tree, false),
            R"({"users":{"count":"2","max_count":"0"},"devices":{"count":"1","max_count":"1000"},)"
            R"("doors":{"count":"3","max_count":"1000"},"access_groups":{"count":"0","max_count":"0"},)"
            R"("finger_templates":{"count":"2","max_count":"0"},"cards":{"count":"1","max_count":"0"}})"
            "\n");
}

TEST_F(DashboardStoreTest, NoticesComeNewestFirst) {
  con->execute(
      "INSERT INTO T_NTC VALUES ('Version 2', 'today', '2001-01-02 00:00:00'), ('Version 1', 'old', "
      "'2001-01-01 00:00:00')");
  ASSERT_TRUE(DashboardHelper::InsertNotice(con, "Version 3", "it's new"));
  const auto list = [&](const std::vector<std::string>& terms, unsigned offset, unsigned limit) {
    int total = 0;
    std::string text;
    for (const auto& notice : DashboardHelper::getNotices(con, terms, offset, limit, total))
      text += notice->getValueString(data::Notice::_NM).back();
    return text + " of " + std::to_string(total);
  };
  EXPECT_EQ(list({}, 0, 0), "321 of 3");
  EXPECT_EQ(list({}, 1, 1), "2 of 3");
  EXPECT_EQ(list({"%version%", "%o%d%"}, 0, 10), "21 of 2");
  EXPECT_TRUE(DashboardHelper::isNoticeDuplicated(con, "Version 1", "old"));
  EXPECT_FALSE(DashboardHelper::isNoticeDuplicated(con, "Version 1", "new"));
}

}  // namespace quorvex::database
