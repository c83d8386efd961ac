#include "data/date_time_util.h"
#include "database/card_helper.h"
#include "database/entity_row.h"
#include "database/last_error.h"
#include "database/search.h"
#include "database/sync_helper.h"
#include "database/transaction.h"

namespace quorvex::database {

using data::BlackList;

namespace {

// A card that holds its user's data is blocked as this issue to this user, for terminals don't look at its
// number. So that user stays with the entry, even when he and the card are deleted. The other cards come with
// their present holder.
const Sql entries{
    "SELECT B.CRDUID, B.RGDDT, B.ISSDCNT, C.CRDCSN, U.USRUID, IFNULL(U.USRID, U.DELUSRID) AS USRID, U.NM,"
    " UC.CRDUID IS NOT NULL AS HELD "
    "FROM T_BLKL B LEFT JOIN T_CRD C ON C.CRDUID = B.CRDUID LEFT JOIN T_USRCRD UC ON UC.CRDUID = B.CRDUID"
    " LEFT JOIN T_USR U ON U.USRUID = IFNULL(B.USRUID, UC.USRUID) "
    "WHERE (C.CRDUID IS NOT NULL OR B.USRUID IS NOT NULL)"};

// Entries as terminals know them, to whom zeros before a number say nothing.
const Sql knownEntries{
    "(SELECT CRDUID, CASE WHEN IFNULL(ISSDCNT, 0) = 0 THEN LTRIM(CRDCSN, '0') ELSE USRID END AS BLKID,"
    " IFNULL(ISSDCNT, 0) AS ISSDCNT, HELD FROM (" +
    entries.text + "))"};

// Terminals keep an entry until they are told to forget it. When nobody has the card, its last holder could
// pass with it again where the users are older than now.
bool removeWhere(Connection* connection, const Statement& condition) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  Statement gone(connection), rows(connection);
  gone << "INSERT OR REPLACE INTO T_RMBLKL (BLKID, ISSDCNT, LSTMOD, USRMOD) SELECT BLKID, ISSDCNT, "
       << SyncHelper::getLastVersion(connection, SyncKind::Blacklist) + 1
       << ", CASE WHEN ISSDCNT = 0 AND NOT HELD THEN "
       << SyncHelper::getLastVersion(connection, SyncKind::Users) << " END FROM " << knownEntries << " WHERE "
       << condition;
  rows << "DELETE FROM T_BLKL WHERE " << condition;
  return transaction.finish(gone.run() && rows.run() && SyncHelper::blacklistChanged(connection));
}

}  // namespace

bool CardHelper::createBlacklist(Connection* connection, const BlackList& entry) {
  const LastErrorHelper errors;
  Transaction transaction(connection);
  Statement insert(connection);
  insert << "INSERT INTO T_BLKL (CRDUID, USRUID, ISSDCNT, RGDDT) SELECT C.CRDUID, UC.USRUID, UC.ISSDCNT, "
         << data::DateTimeUtil::getCurrentUTCString()
         << " FROM T_CRD C LEFT JOIN T_CRDTYP T ON T.CRDTYPUID = C.CRDTYPUID"
            " LEFT JOIN T_USRCRD UC ON UC.CRDUID = C.CRDUID AND T.MD = 'A' WHERE C.CRDUID = "
         << entry.getValueInt(BlackList::_CARD_UID);
  return transaction.finish(insert.run() && insert.changed() && SyncHelper::blacklistChanged(connection));
}

bool CardHelper::deleteBlacklists(Connection* connection, const Ids& cards) {
  return removeWhere(connection, Statement(connection) << "CRDUID IN " << cards);
}

bool CardHelper::deleteAllBlacklists(Connection* connection) {
  return removeWhere(connection, Statement(connection) << "1");
}

Pieces<BlackList> CardHelper::getBlacklists(Connection* connection, const Terms& terms, unsigned offset,
                                            unsigned limit, int& total) {
  const LastErrorHelper errors;
  Statement found(connection), order(connection);
  found << "SELECT CRDUID FROM (" << entries << ") WHERE "
        << matches(connection, terms, {"CRDCSN", "NM", "USRID"}, Any);
  order << " ORDER BY CRDUID";
  return inPieces(page(found, order, offset, limit, total), [connection](const Ids& ids) {
    Statement rows(connection);
    rows << entries << " AND B.CRDUID IN " << ids << " ORDER BY B.CRDUID";
    std::vector<BlackList> blocked;
    rows.each([&](const Row& row) {
      BlackList& entry = blocked.emplace_back(entityOf<BlackList>(row, SetZero));
      read(row, entry.getCard(), SetEmpty);
      read(row, entry.getUser());
    });
    return blocked;
  });
}

std::vector<BlackList> CardHelper::getUnblocked(Connection* connection, std::uint32_t version,
                                                std::optional<std::uint32_t> users) {
  const LastErrorHelper errors;
  Statement rows(connection);
  rows << "SELECT BLKID, ISSDCNT FROM T_RMBLKL WHERE LSTMOD > " << version
       << " AND (USRMOD IS NULL OR IFNULL(" << users << ", -1) >= MIN(USRMOD, "
       << SyncHelper::getLastVersion(connection, SyncKind::Users)  // versions may have started anew
       << ")) EXCEPT SELECT BLKID, ISSDCNT FROM " << knownEntries;
  std::vector<BlackList> unblocked;
  rows.each([&](const Row& row) {
    BlackList& entry = unblocked.emplace_back(entityOf<BlackList>(row, SetZero));
    const data::Value id(row.get<std::string>("BLKID"));
    if (entry.getValueInt(BlackList::_ISSUE_COUNT) == 0)
      entry.getCard().setValue(data::Card::_CARD_ID, id);
    else
      entry.getUser().setValue(data::User::_USER_ID, id);
  });
  return unblocked;
}

}  // namespace quorvex::database
