#include "database/alarm_helper.h"

#include <boost/algorithm/string.hpp>

#include "support/store_test.h"

using namespace quorvex;
using data::AlarmSet;
using database::AlarmHelper;

namespace {

using Signals = database::AlarmSettings<data::OutputSignal>;
using Sounds = database::AlarmSettings<data::AlarmSound>;
using Smtps = database::AlarmSettings<data::AlarmSmtp>;
using Emails = database::AlarmSettings<data::AlarmEmail>;

class AlarmStoreTest : public StoreTest {
 protected:
  template <class T>
  static T from(const std::string& json) {
    return data::fromJson<T>(parseJson(json));
  }
  template <class T>
  static std::string json(const T& entity) {
    ptree tree;
    entity.save(tree);
    return tree.empty() ? "" : writeJson(tree, false);
  }
};

TEST_F(AlarmStoreTest, SettingsAreCreatedChangedAndDeleted) {
  auto pulse = from<data::OutputSignal>(R"({"id": "9", "name": "pulse", "count": "1"})");
  auto other = from<data::OutputSignal>("{}");
  ASSERT_TRUE(Signals::insert(con, pulse));
  ASSERT_TRUE(Signals::insert(con, other));
  EXPECT_TRUE(Signals::update(con, from<data::OutputSignal>(R"({"id": "1", "delay": "5"})")));
  EXPECT_TRUE(Signals::update(con, from<data::OutputSignal>(R"({"id": "1"})")));
  EXPECT_EQ(json(Signals::one(con, 1)),
            "{\"id\":\"1\",\"name\":\"pulse\",\"delay\":\"5\",\"count\":\"1\"}\n");
  EXPECT_EQ(json(Signals::one(con, 3)), "");
  EXPECT_EQ(Signals::all(con).size(), 2u);

  EXPECT_TRUE(Signals::remove(con, {"output_signals", "2", "1' OR '1"}));
  EXPECT_EQ(table("SELECT OUPSIGUID FROM T_OUPSIG"), "1");
  ASSERT_TRUE(Signals::insert(con, other));
  EXPECT_EQ(other.getValueInt(data::OutputSignal::_ID), 3)
      << "an id is never given again: actions may still name it";
}

// Those that have it in a door or in an action of their own.
TEST_F(AlarmStoreTest, TerminalsAreOwedAChangedSignal) {
  con->execute(
      "INSERT INTO T_OUPSIG (NM) VALUES ('siren'), ('other');"
      "INSERT INTO T_DEV (DEVID, DEVTYPUID, NM) VALUES (10, 1, 'A'), (20, 1, 'B');"
      "INSERT INTO T_TRGACT (DEVID, IDX, OUPSIGUID) VALUES (10, 1, 1), (20, 1, 2);"
      "INSERT INTO T_DR (DRUID, NM, LSTMOD) VALUES (1, 'Front', 1), (2, 'Back', 2);"
      "INSERT INTO T_DRTRGACT (DRUID, OUPSIGUID) VALUES (1, 1), (2, 2)");
  ASSERT_TRUE(Signals::update(con, from<data::OutputSignal>(R"({"id": "1", "count": "9"})")));
  EXPECT_EQ(table("SELECT DRUID, LSTMOD FROM T_DR ORDER BY DRUID"), "1 3\n2 2");
  EXPECT_EQ(table("SELECT DEVID, CFGDUE FROM T_DEV"), "10 512\n20 0");
}

TEST_F(AlarmStoreTest, SoundsAreMeasured) {
  auto sound = from<data::AlarmSound>(R"({"data": "AQL/", "size": "99", "checksum": "99"})");
  ASSERT_TRUE(Sounds::insert(con, sound));
  ASSERT_TRUE(Sounds::update(con, from<data::AlarmSound>(R"({"id": "1", "name": "bell", "size": "5"})")));
  EXPECT_EQ(table("SELECT NM, DAT = x'0102FF', SZ, CHS FROM T_ALMSNDSET"), "bell 1 3 258");

  ASSERT_TRUE(Sounds::insert(con, sound));
  con->execute("UPDATE T_ALMSNDSET SET SZ = 20000000");
  const auto sounds = Sounds::all(con);
  ASSERT_EQ(sounds.size(), 2u);
  EXPECT_TRUE(sounds[0].isSet(data::AlarmSound::_DAT));
  EXPECT_FALSE(sounds[1].isSet(data::AlarmSound::_DAT)) << "too much for one list";
  EXPECT_TRUE(Sounds::one(con, 2).isSet(data::AlarmSound::_DAT));
}

TEST_F(AlarmStoreTest, MailPasswordsAreEnciphered) {
  auto smtp = from<data::AlarmSmtp>(
      R"({"name": "m", "smtp_password": "s3cret s3cret s3cret", "smtp_security": "2"})");
  ASSERT_TRUE(Smtps::insert(con, smtp) && Smtps::insert(con, smtp));
  const auto password = [&](int id) { return Smtps::one(con, id).getValueString(data::AlarmSmtp::_SMTPPW); };
  EXPECT_EQ(table("SELECT COUNT(DISTINCT SMTPPW), MIN(SMTPPW LIKE 'aes:%'), MAX(SMTPPW LIKE '%s3cret%'), "
                  "SMTPSEC FROM T_ALMSMTPSET"),
            "2 1 0 T");
  ASSERT_TRUE(Smtps::update(con, from<data::AlarmSmtp>(R"({"id": "1", "name": "n"})")));
  EXPECT_EQ(password(1), "s3cret s3cret s3cret");
  ASSERT_TRUE(Smtps::update(con, from<data::AlarmSmtp>(R"({"id": "1", "smtp_password": ""})")));
  EXPECT_EQ(password(1), "");
  con->execute("UPDATE T_ALMSMTPSET SET SMTPPW = 'from before'");
  EXPECT_EQ(password(2), "from before");
}

TEST_F(AlarmStoreTest, AnAddressIsChangedForItsOwnerOnly) {
  auto mail = from<data::AlarmEmail>(R"({"receipient": "a@b", "alarm_id": "4"})");
  ASSERT_TRUE(Emails::insert(con, mail));
  const auto change = [&](const std::string& json) {
    EXPECT_TRUE(Emails::update(con, from<data::AlarmEmail>(json)));
    return table("SELECT ALMEMLUID, RECIPIENT, ALMUID FROM T_ALMEML");
  };
  EXPECT_EQ(change(R"({"id": "1", "receipient": "x@y", "alarm_id": "5"})"), "1 a@b 4");
  EXPECT_EQ(change(R"({"id": "1", "receipient": "x@y"})"), "1 x@y 4");
}

class AlarmSetTest : public AlarmStoreTest {
 protected:
  AlarmSetTest() {
    con->execute(
        "INSERT INTO T_DEV (DEVID, DEVTYPUID, NM) VALUES (1001, 1, 'Gate');"
        "INSERT INTO T_DR (DRUID, NM) VALUES (5, 'Yard'), (1001, 'Roof');"
        "INSERT INTO T_OUPSIG (NM) VALUES ('pulse');"
        "INSERT INTO T_ALMSMTPSET (NM, SMTPPW) VALUES ('mail', 'secret');"
        "INSERT INTO T_ALMSNDSET (NM) VALUES ('bell');"
        "INSERT INTO T_ALMMSG (NM, MSG) VALUES ('call', 'Call')");
    set_ = from<AlarmSet>(
        R"({"id": "77", "name": "Night", "trigger": {"source_type": "1", "devices": [{"id": "1001"}, {"id": "9"}],)"
        R"("doors": [{"id": "5"}], "event_types": [{"code": "4102"}, {"code": "4102"}]}, "schedule_id": {"id": "1"},)"
        R"("action": {"id": "77", "name": "Siren", "device_action_id": {"device_id": {"id": "1001"}, "relay_index": "0",)"
        R"("relay_signal_id": {"id": "1"}}, "email_action_id": {"receipients": ["x@y", "", "it's@y"]}, "smtp_id": {"id": "1"},)"
        R"("alarm_sound": {"id": "1"}, "alarm_display_message": {"id": "1"}}})");
    EXPECT_TRUE(AlarmHelper::insertAlarmSet(con, set_));
  }

  std::string changed(const std::string& json) {
    EXPECT_TRUE(AlarmHelper::updateAlarmSet(con, from<AlarmSet>(json)));
    return stored();
  }
  std::string stored() { return json(*AlarmHelper::getAlarmSet(con, 1)); }

  AlarmSet set_;
};

TEST_F(AlarmSetTest, ASetIsReadWithAllThatItRefersTo) {
  EXPECT_EQ(set_.getValueInt(AlarmSet::_ID), 1);
  EXPECT_EQ(set_.getValueInt(AlarmSet::_ALMACTUID), 1);
  EXPECT_EQ(
      stored(),
      R"({"id":"1","name":"Night","trigger":{"source_type":"1","devices":[{"id":"1001","name":"Gate"}],)"
      R"("event_types":[{"code":"4102","name":"VERIFY_SUCCESS_CARD"}]},"schedule_id":{"id":"1","name":"Always"},)"
      R"("action":{"id":"1","name":"Siren","device_action_id":{"device_id":{"id":"1001"},"relay_index":"0",)"
      R"("relay_signal_id":{"id":"1","name":"pulse"}},"email_action_id":{"receipients":["x@y","it's@y"]},)"
      R"("smtp_id":{"id":"1","name":"mail"},"alarm_sound":{"id":"1","name":"bell"},)"
      R"("alarm_display_message":{"id":"1","name":"call","message":"Call"}}})"
      "\n");
}

TEST_F(AlarmSetTest, OnlyWhatIsSentIsChanged) {
  std::string expected = stored();
  EXPECT_EQ(changed(R"({"id": "1"})"), expected);

  boost::replace_first(expected, "Siren", "Horn");
  boost::erase_first(expected, R"("email_action_id":{"receipients":["x@y","it's@y"]},)");
  EXPECT_EQ(
      changed(
          R"({"id": "1", "action": {"id": "9", "name": "Horn", "email_action_id": {"receipients": []}}})"),
      expected);

  boost::erase_first(expected, R"("schedule_id":{"id":"1","name":"Always"},)");
  boost::replace_first(expected, R"("1","devices":[{"id":"1001","name":"Gate"}])", R"("2")");
  EXPECT_EQ(changed(R"({"id": "1", "schedule_id": {}, "trigger": {"source_type": "2"}})"), expected)
      << "the device's id is not a door's";

  boost::replace_first(expected, R"("event_types":[{"code":"4102","name":"VERIFY_SUCCESS_CARD"}])",
                       R"("doors":[{"id":"5","name":"Yard"}])");
  EXPECT_EQ(changed(R"({"id": "1", "trigger": {"doors": [{"id": "5"}], "event_types": []}})"), expected);

  EXPECT_TRUE(AlarmHelper::updateAlarmSet(con, from<AlarmSet>(R"({"id": "2", "name": "none"})")));
  EXPECT_EQ(AlarmHelper::getAlarmSet(con, 2), nullptr);
}

TEST_F(AlarmSetTest, AScheduleAndASignalMustBeThere) {
  con->execute("INSERT INTO T_SCH (SCHUID, NM, DEL) VALUES (5, 'Night', 'N')");
  const auto accepts = [&](const std::string& parts) {
    auto set = from<AlarmSet>(R"({"id": "1", "name": "x", )" + parts + "}");
    const bool changed = AlarmHelper::updateAlarmSet(con, set);
    EXPECT_EQ(AlarmHelper::insertAlarmSet(con, set), changed);
    return changed;
  };
  const auto signal = [](const std::string& id) {
    return R"("action": {"device_action_id": {"device_id": {"id": "1001"}, "relay_signal_id": {"id": ")" +
           id + "\"}}}";
  };
  EXPECT_TRUE(accepts(R"("schedule_id": {"id": "5"}, )" + signal("1")));
  EXPECT_TRUE(accepts(R"("schedule_id": {"id": "0"}, )" + signal("0")));
  EXPECT_FALSE(accepts(signal("9")));
  EXPECT_FALSE(accepts(R"("schedule_id": {"id": "9"})"));
  con->execute("UPDATE T_SCH SET DEL = 'Y'");
  EXPECT_FALSE(accepts(R"("schedule_id": {"id": "5"})"));
  EXPECT_EQ(table("SELECT COUNT(*) FROM T_ALMSET"), "3");
}

TEST_F(AlarmSetTest, SetsAreFoundByNamesAndDeletedWhole) {
  auto other = from<AlarmSet>(R"({"name": "Day"})");
  ASSERT_TRUE(AlarmHelper::insertAlarmSet(con, other));
  const auto found = [&](const AlarmHelper::Terms& terms, unsigned limit) {
    int total = 0;
    const auto sets = AlarmHelper::getAlarmSets(con, terms, 0, limit, total);
    return std::to_string(sets.size()) + " of " + std::to_string(total);
  };
  EXPECT_EQ(found({}, 0), "2 of 2");
  EXPECT_EQ(found({}, 1), "1 of 2");
  EXPECT_EQ(found({"%siren%", "%always%"}, 0), "1 of 1");
  EXPECT_EQ(found({"%siren%", "%day%"}, 0), "0 of 0");

  ASSERT_TRUE(AlarmHelper::deleteAlarmSet(con, {"1", "trigger_actions"}));
  EXPECT_EQ(table("SELECT (SELECT COUNT(*) FROM T_ALMSET), (SELECT COUNT(*) FROM T_ALMACT), (SELECT COUNT(*) "
                  "FROM T_ALMEML),"
                  " (SELECT COUNT(*) FROM T_ALMSETEVT), (SELECT COUNT(*) FROM T_ALMSETOBJ)"),
            "1 1 0 0 0");
}

}  // namespace
