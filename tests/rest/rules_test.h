#pragma once

#include "handler_test.h"

// A resource that tells the terminals of its changes, on a site with two doors: Front of terminal 10 in the
// group of all doors, and Safe of terminal 20, which lets everybody pass, in the group Cellar. Terminal 30
// has none. The access levels Day and Night open one door each, Night by its group. 7 is a user.
template <class Handler>
class RulesTest : public HandlerTest<Handler> {
 protected:
  RulesTest() {
    this->connection()->execute(
        "INSERT INTO T_DEV (DEVID, DEVTYPUID, NM, ENBFLLACS) VALUES (10, 1, 'A', 'N'), (20, 1, 'B', 'Y'),"
        " (30, 1, 'C', 'N');"
        "INSERT INTO T_DRGR (DRGRUID, NM, DEP, PARENTDRGRUID) VALUES (2, 'Cellar', 1, 1);"
        "INSERT INTO T_DR (DRUID, NM, DRGRUID, INSDEVUID, LSTMOD) VALUES (1, 'Front', 1, 10, 1),"
        " (2, 'Safe', 2, 20, 2);"
        "INSERT INTO T_ACSLVL (ACSLVLUID, NM, LSTMOD) VALUES (1, 'Day', 1), (2, 'Night', 2);"
        "INSERT INTO T_ACSLVLITM (ACSLVLITMUID, DRGRUID, SCHUID) VALUES (1, NULL, 1), (2, 2, 1);"
        "INSERT INTO T_ACSLVLITMS (ACSLVLUID, ACSLVLITMUID) VALUES (1, 1), (2, 2);"
        "INSERT INTO T_ACSLVLITMDRS (ACSLVLITMUID, DRUID) VALUES (1, 1);"
        "INSERT INTO T_USR (USRUID, USRID, NM, USRGRUID) VALUES (7, '7', 'Ann', 1)");
  }
};
