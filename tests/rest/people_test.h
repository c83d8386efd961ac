#pragma once

#include "handler_test.h"

// A resource on a site with these people, who all belong to the root group but Lee, a guard:
//
//   1  the first administrator      5  Kim, who is no operator
//   7  Ann, an operator             6  Lee, the same
//   8  Chief, an administrator      9  Bob, an operator with less permission than Ann
//
// Card 1 is Chief's, card 2 Kim's, and card 3 is free.
template <class Handler>
class PeopleTest : public HandlerTest<Handler> {
 protected:
  PeopleTest() {
    this->connection()->execute(
        "INSERT INTO T_USRGR (USRGRUID, NM, DEP, PARENTUSRGRUID) VALUES (100, 'Guards', 1, 1);"
        "INSERT INTO T_USR (USRUID, USRID, LGNID, NM, USRGRUID, PERMUID, ISUSRGR, LSTMOD) VALUES"
        " (100, '_user_group_100', '_user_group_100', 'Guards', 1, NULL, 'Y', 0),"
        " (105, '5', NULL, 'Kim', 1, NULL, 'N', 2), (106, '6', NULL, 'Lee', 100, NULL, 'N', 3),"
        " (107, '7', 'ann', 'Ann', 1, 2, 'N', 4), (108, '8', 'chief', 'Chief', 1, 1, 'N', 5),"
        " (109, '9', 'bob', 'Bob', 1, 3, 'N', 6);"
        "INSERT INTO T_CRD (CRDUID, CRDTYPUID, CRDCSN) VALUES (1, 0, '111'), (2, 0, '222'), (3, 0, '333');"
        "INSERT INTO T_USRCRD (CRDUID, USRUID, IDX) VALUES (1, 108, 0), (2, 105, 0);"
        "INSERT INTO T_CRDISSHIS (CRDUID, USRUID, ISSDCNT) VALUES (2, 105, 1)");
  }
};
