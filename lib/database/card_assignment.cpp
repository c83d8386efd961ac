#include "database/card_assignment.h"

#include "data/date_time_util.h"
#include "database/card_helper.h"
#include "database/entity_row.h"
#include "database/last_error.h"

namespace quorvex::database {

using data::Card;
using data::CardType;
using data::DateTimeUtil;
using data::User;

// Issues are counted for all who have had the user's id: terminals know some cards by id and issue.
bool assignCard(Connection* connection, const Card& card, std::int64_t uid) {
  if (!CardHelper::mayBeGiven(connection, card)) return false;
  const std::int64_t id = card.getValueInt(Card::_ID);
  const std::string now = DateTimeUtil::getCurrentUTCString();
  Statement assignment(connection);
  assignment
      << "INSERT OR IGNORE INTO T_USRCRD (CRDUID, USRUID, IDX, ISSDDT, CRDMSK, ISSDCNT) SELECT CRDUID, "
      << uid << ", (WITH SLOTS (IDX) AS (VALUES (0), (1), (2), (3), (4), (5), (6), (7)) "
      << "SELECT MIN(IDX) FROM SLOTS WHERE IDX NOT IN "
      << "(SELECT IDX FROM T_USRCRD WHERE IDX IS NOT NULL AND USRUID = " << uid << ")), " << now << ", "
      << cellOf(card, Card::_CARD_MASK)
      << ", (SELECT IFNULL(MAX(ISSDCNT), 0) + 1 FROM T_CRDISSHIS WHERE USRUID IN (SELECT " << uid
      << " UNION ALL SELECT USRUID FROM T_USR WHERE DELUSRID = (SELECT USRID FROM T_USR WHERE USRUID = "
      << uid << "))) FROM T_CRD WHERE CRDUID = " << id;
  if (!assignment.run()) return false;
  if (assignment.changed() == 0) {
    Statement holder(connection);
    holder << "SELECT USRUID FROM T_USRCRD WHERE CRDUID = " << id;
    const auto present = holder.value<std::int64_t>();
    return present == uid ||
           LastError::refuse(present ? "Another user holds the card." : "There is no such card.");
  }
  Statement history(connection);
  history << "INSERT INTO T_CRDISSHIS (CRDUID, ISSDDT, USRUID, ISSDCNT) "
             "SELECT CRDUID, ISSDDT, USRUID, ISSDCNT FROM T_USRCRD WHERE CRDUID = "
          << id;
  return history.run();
}

bool isHeldByAnother(Connection* connection, const Card& card, std::int64_t uid) {
  Statement others(connection);
  others << "SELECT 1 FROM T_USRCRD WHERE CRDUID = " << card.getValueInt(Card::_ID) << " AND USRUID <> "
         << uid;
  return others.exists();
}

bool releaseCards(Connection* connection, const std::vector<std::int64_t>& uids,
                  const std::vector<std::int64_t>& keep, const std::string& reason) {
  Statement issues(connection), assignments(connection);
  issues << "UPDATE T_CRDISSHIS SET CNC = 'Y', CNCDT = " << DateTimeUtil::getCurrentUTCString();
  if (!reason.empty()) issues << ", ISSDDSCR = " << reason;
  issues << " WHERE CNCDT IS NULL AND USRUID IN " << uids << " AND CRDUID NOT IN " << keep;
  assignments << "DELETE FROM T_USRCRD WHERE USRUID IN " << uids << " AND CRDUID NOT IN " << keep;
  return issues.run() && assignments.run();
}

const Sql cardStatus{
    "CASE WHEN C.CRDUID IN (SELECT CRDUID FROM T_BLKL) THEN 2"
    " WHEN C.CRDUID IN (SELECT CRDUID FROM T_USRCRD) THEN 1 ELSE 0 END"};

const Sql selectCards{
    "SELECT C.CRDUID, C.CRDCSN, C.WGDFMUID, WF.NM AS WGDFMNM, UC.IDX, UC.CRDMSK, UC.ISSDCNT, " +
    cardStatus.text +
    " AS STATUS, CT.CRDTYPUID, CT.NM, CT.DSCR, CT.TYP, CT.MD, U.USRUID, U.USRID, U.NM AS USRNM "
    "FROM T_CRD C LEFT JOIN T_CRDTYP CT ON CT.CRDTYPUID = C.CRDTYPUID"
    " LEFT JOIN T_USRCRD UC ON UC.CRDUID = C.CRDUID LEFT JOIN T_USR U ON U.USRUID = UC.USRUID"
    " LEFT JOIN T_WGDFMT WF ON WF.WGDFMUID = C.WGDFMUID "};

Card cardOf(const Row& row) {
  Card card = entityOf<Card>(row, SetZero);
  read(row, card.getCardType());
  if (row.isNull("USRUID")) return card;
  card.getUser().setValue(User::_ID, row.get<std::int64_t>("USRUID"));
  card.getUser().setValue(User::_USER_ID, data::Value(row.get<std::string>("USRID")));
  card.getUser().setValue(User::_NM, data::Value(row.get<std::string>("USRNM")));
  return card;
}

}  // namespace quorvex::database
