#include "database/upgrades.h"

namespace quorvex::database {
namespace {

// Code, name, whether it raises an alert, whether it can be made to, description.
const char* const eventTypes = R"(
DELETE FROM T_EVTTYP;
INSERT INTO T_EVTTYP (EVT, NM, PDFDALM, ALTBL, DSCR) VALUES
  ( 4096, 'VERIFY_SUCCESS',                      'N', 'N', 'Succeed to verify user'),
  ( 4097, 'VERIFY_SUCCESS_ID_PIN',               'N', 'N', ''),
  ( 4098, 'VERIFY_SUCCESS_ID_FINGERPRINT',       'N', 'N', ''),
  ( 4099, 'VERIFY_SUCCESS_ID_FINGERPRINT_PIN',   'N', 'N', ''),
  ( 4100, 'VERIFY_SUCCESS_ID_FACE',              'N', 'N', ''),
  ( 4101, 'VERIFY_SUCCESS_ID_FACE_PIN',          'N', 'N', ''),
  ( 4102, 'VERIFY_SUCCESS_CARD',                 'N', 'N', ''),
  ( 4103, 'VERIFY_SUCCESS_CARD_PIN',             'N', 'N', ''),
  ( 4104, 'VERIFY_SUCCESS_CARD_FINGERPRINT',     'N', 'N', ''),
  ( 4105, 'VERIFY_SUCCESS_CARD_FINGERPRINT_PIN', 'N', 'N', ''),
  ( 4106, 'VERIFY_SUCCESS_CARD_FACE',            'N', 'N', ''),
  ( 4107, 'VERIFY_SUCCESS_CARD_FACE_PIN',        'N', 'N', ''),
  ( 4108, 'VERIFY_SUCCESS_AOC',                  'N', 'N', ''),
  ( 4109, 'VERIFY_SUCCESS_AOC_PIN',              'N', 'N', ''),
  ( 4110, 'VERIFY_SUCCESS_AOC_FINGERPRINT',      'N', 'N', ''),
  ( 4111, 'VERIFY_SUCCESS_AOC_FINGERPRINT_PIN',  'N', 'N', ''),
  ( 4352, 'VERIFY_FAIL',                         'N', 'Y', 'Fail to verify user'),
  ( 4353, 'VERIFY_FAIL_ID',                      'N', 'Y', ''),
  ( 4354, 'VERIFY_FAIL_CARD',                    'N', 'Y', ''),
  ( 4355, 'VERIFY_FAIL_PIN',                     'N', 'Y', ''),
  ( 4356, 'VERIFY_FAIL_FINGERPRINT',             'N', 'Y', ''),
  ( 4357, 'VERIFY_FAIL_FACE',                    'N', 'Y', ''),
  ( 4358, 'VERIFY_FAIL_AOC_PIN',                 'N', 'Y', ''),
  ( 4359, 'VERIFY_FAIL_AOC_FINGERPRINT',         'N', 'Y', ''),
  ( 4608, 'VERIFY_DURESS',                       'Y', 'Y', 'Succeed to verify user under duress'),
  ( 4609, 'VERIFY_DURESS_ID_PIN',                'Y', 'Y', ''),
  ( 4610, 'VERIFY_DURESS_ID_FINGERPRINT',        'Y', 'Y', ''),
  ( 4611, 'VERIFY_DURESS_ID_FINGERPRINT_PIN',    'Y', 'Y', ''),
  ( 4612, 'VERIFY_DURESS_ID_FACE',               'Y', 'Y', ''),
  ( 4613, 'VERIFY_DURESS_ID_FACE_PIN',           'Y', 'Y', ''),
  ( 4614, 'VERIFY_DURESS_CARD',                  'Y', 'Y', ''),
  ( 4615, 'VERIFY_DURESS_CARD_PIN',              'Y', 'Y', ''),
  ( 4616, 'VERIFY_DURESS_CARD_FINGERPRINT',      'Y', 'Y', ''),
  ( 4617, 'VERIFY_DURESS_CARD_FINGERPRINT_PIN',  'Y', 'Y', ''),
  ( 4618, 'VERIFY_DURESS_CARD_FACE',             'Y', 'Y', ''),
  ( 4619, 'VERIFY_DURESS_CARD_FACE_PIN',         'Y', 'Y', ''),
  ( 4620, 'VERIFY_DURESS_AOC',                   'Y', 'Y', ''),
  ( 4621, 'VERIFY_DURESS_AOC_PIN',               'Y', 'Y', ''),
  ( 4622, 'VERIFY_DURESS_AOC_FINGERPRINT',       'Y', 'Y', ''),
  ( 4623, 'VERIFY_DURESS_AOC_FINGERPRINT_PIN',   'Y', 'Y', ''),
  ( 4864, 'IDENTIFY_SUCCESS',                    'N', 'N', 'Succeed to identify user'),
  ( 4865, 'IDENTIFY_SUCCESS_FINGERPRINT',        'N', 'N', ''),
  ( 4866, 'IDENTIFY_SUCCESS_FINGERPRINT_PIN',    'N', 'N', ''),
  ( 4867, 'IDENTIFY_SUCCESS_FACE',               'N', 'N', ''),
  ( 4868, 'IDENTIFY_SUCCESS_FACE_PIN',           'N', 'N', ''),
  ( 5120, 'IDENTIFY_FAIL',                       'N', 'Y', 'Fail to identify user'),
  ( 5121, 'IDENTIFY_FAIL_ID',                    'N', 'Y', ''),
  ( 5122, 'IDENTIFY_FAIL_CARD',                  'N', 'Y', ''),
  ( 5123, 'IDENTIFY_FAIL_PIN',                   'N', 'Y', ''),
  ( 5124, 'IDENTIFY_FAIL_FINGERPRINTPRINT',      'N', 'Y', ''),
  ( 5125, 'IDENTIFY_FAIL_FACE',                  'N', 'Y', ''),
  ( 5126, 'IDENTIFY_FAIL_AOC_PIN',               'N', 'Y', ''),
  ( 5127, 'IDENTIFY_FAIL_AOC_FINGERPRINT',       'N', 'Y', ''),
  ( 5376, 'IDENTIFY_DURESS',                     'Y', 'Y', 'Succeed to identify user under duress'),
  ( 5377, 'IDENTIFY_DURESS_FINGERPRINT',         'Y', 'Y', ''),
  ( 5378, 'IDENTIFY_DURESS_FINGERPRINT_PIN',     'Y', 'Y', ''),
  ( 5379, 'IDENTIFY_DURESS_FACE',                'Y', 'Y', ''),
  ( 5380, 'IDENTIFY_DURESS_FACE_PIN',            'Y', 'Y', ''),
  ( 5632, 'DUAL_AUTH_SUCCESS',                   'N', 'N', 'Succeed to authenticate in dual-mode'),
  ( 5888, 'DUAL_AUTH_FAIL',                      'N', 'N', 'Fail to authenticate in dual-mode'),
  ( 5889, 'DUAL_AUTH_FAIL_TIMEOUT',              'N', 'N', ''),
  ( 5890, 'DUAL_AUTH_FAIL_ACCESS_GROUP',         'N', 'N', ''),
  ( 6144, 'AUTH_FAILED',                         'N', 'N', 'Succeed to identify/verify user, but not authenticated'),
  ( 6145, 'AUTH_FAILED_INVALID_AUTH_MODE',       'N', 'N', 'Invalid authentication mode'),
  ( 6146, 'AUTH_FAILED_INVALID_CREDENTIAL',      'N', 'N', 'Invalid Credential'),
  ( 6147, 'AUTH_FAILED_TIMEOUT',                 'N', 'N', 'Credential is not entered in timeout period'),
  ( 6400, 'ACCESS_DENIED',                       'N', 'Y', 'User is authenticated, but denied by access rules'),
  ( 6401, 'ACCESS_DENIED_ACCESS_GROUP',          'N', 'Y', 'Denied by access group (door/schedule)'),
  ( 6402, 'ACCESS_DENIED_DISABLED',              'N', 'Y', 'User is disabled'),
  ( 6403, 'ACCESS_DENIED_EXPIRED',               'N', 'Y', 'User is expired'),
  ( 6404, 'ACCESS_DENIED_ON_BLACKLIST',          'N', 'Y', 'Card is blocked by blacklist'),
  ( 6405, 'ACCESS_DENIED_APB',                   'N', 'Y', 'Violiation of anti-passback'),
  ( 6406, 'ACCESS_DENIED_TIMED_APB',             'N', 'Y', 'Violiation of timed anti-passback'),
  ( 6407, 'ACCESS_DENIED_FORCED_LOCK_SCHEDULE',  'N', 'Y', 'Denied by forced-lock schedule'),
  ( 8192, 'ENROLL_SUCCESS',                      'N', 'N', 'Succeed to enroll user'),
  ( 8448, 'ENROLL_FAIL',                         'N', 'N', 'Fail to enroll user'),
  ( 8704, 'UPDATE_SUCCESS',                      'N', 'N', 'Succeed to update user'),
  ( 8960, 'UPDATE_FAIL',                         'N', 'N', 'Fail to update user'),
  ( 9216, 'DELETE_SUCCESS',                      'N', 'N', 'Succeed to delete user'),
  ( 9472, 'DELETE_FAIL',                         'N', 'N', 'Fail to delete user'),
  ( 9728, 'DELETE_ALL_SUCCESS',                  'N', 'N', 'Succeed to delete all users'),
  ( 9984, 'ISSUE_AOC_SUCCESS',                   'N', 'N', 'Succeed to issue access-on-card'),
  (12288, 'SYSTEM_RESET',                        'N', 'Y', 'Device is reset'),
  (12544, 'SYSTEM_STARTED',                      'N', 'N', 'Device system is started'),
  (12800, 'TIME_SET',                            'N', 'N', 'Device datetime is changed'),
  (13056, 'LINK_CONNECTED',                      'N', 'N', '?'),
  (13312, 'LINK_DISCONNECTED',                   'N', 'Y', '?'),
  (13568, 'DHCP_SUCCESS',                        'N', 'N', 'Success to get IP from DHCP server'),
  (13824, 'ADMIN_MENU',                          'N', 'N', 'Device configuration menu is entered'),
  (14080, 'UI_LOCKED',                           'N', 'N', 'Device UI is locked'),
  (14336, 'UI_UNLOCKED',                         'N', 'N', 'Device UI is unlocked'),
  (14592, 'COMM_LOCKED',                         'N', 'N', 'Communication is locked'),
  (14848, 'COMM_UNLOCKED',                       'N', 'N', 'Communication is unlocked'),
  (15104, 'TCP_CONNECTED',                       'N', 'N', 'Connected to Quorvex server'),
  (15360, 'TCP_DISCONNECTED',                    'N', 'Y', 'Disconnected from Quorvex server'),
  (15616, 'RS485_CONNECTED',                     'N', 'N', 'RS485 slave device is connected'),
  (15872, 'RS485_DISCONNCTED',                   'Y', 'Y', 'RS485 slave device is disconnected'),
  (16128, 'INPUT_DETECTED',                      'N', 'N', 'Input is detected'),
  (16384, 'TAMPER_ON',                           'Y', 'Y', ''),
  (16640, 'TAMPER_OFF',                          'N', 'N', ''),
  (16896, 'EVENT_LOG_CLEARED',                   'N', 'N', 'Event log is cleared'),
  (20480, 'UNLOCKED',                            'N', 'N', 'Door is unlocked (Relay is on)'),
  (20736, 'LOCKED',                              'N', 'N', 'Door is locked (Relay off)'),
  (20992, 'OPEN',                                'N', 'N', 'Door opened'),
  (21248, 'CLOSE',                               'N', 'N', 'Door closed'),
  (21504, 'FORCED_OPEN',                         'N', 'N', 'Forced opened'),
  (21760, 'HELD_OPEN',                           'N', 'N', 'Held opened'),
  (22016, 'FORCED_OPEN_ALARM',                   'Y', 'Y', ''),
  (22272, 'FORCED_OPEN_ALARM_CLEAR',             'N', 'N', ''),
  (22528, 'HELD_OPEN_ALARM',                     'Y', 'Y', ''),
  (22784, 'HELD_OPEN_ALARM_CLEAR',               'N', 'N', ''),
  (24576, 'APB_VIOLATION',                       'N', 'N', 'Antipassback violation is detected'),
  (24577, 'APB_VIOLATION_HARD',                  'N', 'N', 'Hard antipassback violation'),
  (24578, 'APB_VIOLATION_SOFT',                  'N', 'N', 'Soft antipassback violation'),
  (24832, 'APB_ALARM',                           'Y', 'Y', 'Antipassback zone alarm is detected'),
  (25088, 'APB_ALARM_CLEAR',                     'N', 'N', 'Antipassback zone alarm is cleared'),
  (25344, 'TIMED_APB_VIOLATION',                 'N', 'N', 'Timed-antipassback violation is detected'),
  (25600, 'TIMED_APB_ALARM',                     'Y', 'Y', 'Timed-antipassback zone alarm is detected'),
  (25856, 'TIMED_APB_ALARM_CLEAR',               'N', 'N', 'Timed-antipassback zone alarm is cleared'),
  (26112, 'FIRE_ALARM_INPUT',                    'N', 'N', 'Fire alarm input is detected'),
  (26368, 'FIRE_ALARM',                          'Y', 'Y', 'Fire alarm zone alarm is detected'),
  (26624, 'FIRE_ALARM_CLEAR',                    'N', 'N', 'Fire alarm zone alarm is cleared'),
  (26880, 'FORCED_LOCK_START',                   'N', 'N', 'Forced-lock zone schedule is started'),
  (27136, 'FORCED_LOCK_END',                     'N', 'N', 'Forced-lock zone schedule is ended'),
  (27392, 'FORCED_UNLOCK_START',                 'N', 'N', 'Forcee-unlock zone schedule is started'),
  (27648, 'FORCED_UNLOCK_END',                   'N', 'N', 'Forced-unlock zone schedule is ended');
)";

// What the columns mean is told in schema.sql.
const char* const deviceTable = R"(
CREATE TABLE T_DEV_NEW (
  DEVID       INTEGER NOT NULL PRIMARY KEY,
  DEVTYPUID   INTEGER NOT NULL REFERENCES T_DEVTYP (DEVTYPUID) ON UPDATE CASCADE,
  NM          TEXT NOT NULL UNIQUE,
  DEVGRUID    INTEGER REFERENCES T_DEVGR (DEVGRUID) ON DELETE SET NULL ON UPDATE CASCADE,
  PARENTDEVID INTEGER REFERENCES T_DEV (DEVID),
  STA         INTEGER,
  LSTLGID     INTEGER,
  UDTCNT      INTEGER DEFAULT 0,
  PRDTNM TEXT, HDWVER TEXT, FWVER TEXT, KRNVER TEXT, FWREV TEXT, KRNREV TEXT,
  DEL         TEXT NOT NULL DEFAULT 'N' CHECK (DEL IN ('Y', 'N')),
  DELDT       TEXT,

  CNCTMD      TEXT DEFAULT 'S' CHECK (CNCTMD IN ('S', 'D')),
  ENBDHCP     TEXT CHECK (ENBDHCP IN ('Y', 'N')),
  MCADR TEXT, IP TEXT, GW TEXT, SBNMSK TEXT, SRVIP TEXT,
  DEVPT INTEGER, SRVPT INTEGER,
  MTUSZ       INTEGER CHECK (MTUSZ BETWEEN 1078 AND 1514),
  LNSPD       INTEGER,
  WLNENB      TEXT DEFAULT 'N' CHECK (WLNENB IN ('Y', 'N')),
  WLNOPRMD    TEXT DEFAULT 'M' CHECK (WLNOPRMD IN ('M', 'A')),
  WLNATHTYP   TEXT DEFAULT 'O' CHECK (WLNATHTYP IN ('O', 'S', 'W', '2')),
  WLNENCTYP   TEXT DEFAULT 'N' CHECK (WLNENCTYP IN ('N', 'W', 'B', 'A', 'T')),
  WLNESSID TEXT, WLNATHKEY TEXT,
  RS4MD       TEXT CHECK (RS4MD IN ('D', 'M', 'S', 'A')),
  RS4BRT      INTEGER CHECK (RS4BRT IN (0, 9600, 19200, 38400, 57600, 115200, 230400, 460800, 921600)),
  USBENBUSB   TEXT CHECK (USBENBUSB IN ('Y', 'N')),
  USBENBUSBMEM TEXT CHECK (USBENBUSBMEM IN ('Y', 'N')),

  ENBPRIATH   TEXT CHECK (ENBPRIATH IN ('Y', 'N')),
  ENBSRVMCH   TEXT CHECK (ENBSRVMCH IN ('Y', 'N')),
  ENBFLLACS   TEXT CHECK (ENBFLLACS IN ('Y', 'N')),
  MCHTMOSS    INTEGER,
  AUTHTMO     INTEGER DEFAULT 10 CHECK (AUTHTMO BETWEEN 1 AND 20),
  FNGPSECLVL  TEXT DEFAULT 'N' CHECK (FNGPSECLVL IN ('A', 'N', 'S', 'M')),
  FNGPFSTMD   TEXT DEFAULT 'A' CHECK (FNGPFSTMD IN ('A', 'N', 'F', 'M')),
  FNGPSST     INTEGER CHECK (FNGPSST BETWEEN 0 AND 7),
  FNGPVWIMG   TEXT CHECK (FNGPVWIMG IN ('Y', 'N')),
  FNGPSCNTMO  INTEGER DEFAULT 1 CHECK (FNGPSCNTMO BETWEEN 1 AND 20),
  FNGPDTTFKFNG TEXT CHECK (FNGPDTTFKFNG IN ('Y', 'N')),
  FNGPTMPLFM  TEXT CHECK (FNGPTMPLFM IN ('S', 'I', 'A')),
  FNGPADVENR  TEXT CHECK (FNGPADVENR IN ('Y', 'N')),
  FNGPSNSMD   TEXT DEFAULT 'A' CHECK (FNGPSNSMD IN ('A', 'P')),
  FCSECLVL INTEGER, FCENRSST INTEGER,
  FCUSTMPLIMG TEXT CHECK (FCUSTMPLIMG IN ('Y', 'N')),
  FCPROXLVL   INTEGER,
  CRDBTORD    TEXT CHECK (CRDBTORD IN ('M', 'L')),
  ENBWGDFM    TEXT CHECK (ENBWGDFM IN ('Y', 'N')),

  SNDVOL      INTEGER,
  USVOC       TEXT CHECK (USVOC IN ('Y', 'N')),
  LNG         TEXT CHECK (LNG IN ('KOR', 'ENG', 'CUS')),
  DTFM INTEGER, MNUTMOSS INTEGER, BLTTMOSS INTEGER, MSGTMOSS INTEGER, BGRTYP INTEGER, THM INTEGER,
  DISCLK      TEXT CHECK (DISCLK IN ('Y', 'N')),
  TZ          INTEGER,
  SYNTM       TEXT CHECK (SYNTM IN ('Y', 'N')),
  INTPTYP INTEGER, VIPSRVIP TEXT, VIPSRVPT INTEGER, VIPDISNM TEXT, VIPPW TEXT,
  TNAMD       INTEGER DEFAULT 0 CHECK (TNAMD BETWEEN 0 AND 4),
  TNAKEYRQD   TEXT DEFAULT 'N' CHECK (TNAKEYRQD IN ('Y', 'N')),
  TNAFXDCD    INTEGER DEFAULT 0 CHECK (TNAFXDCD BETWEEN 0 AND 16),

  CNCTTYP     TEXT CHECK (CNCTTYP IN ('2', '4', 'U', 'L', 'W')),
  RGDDT TEXT, VRS INTEGER, LSTUDTDT TEXT, CHS TEXT, DEVLCKPW TEXT, LSTVRS INTEGER, LSTUDT, CNCTSTA TEXT,
  FNGPUSRPRT  TEXT CHECK (FNGPUSRPRT IN ('Y', 'N')),
  FNGPTHR     INTEGER,
  FNGPMFRMCH  TEXT CHECK (FNGPMFRMCH IN ('Y', 'N')),
  CRDIDFM     INTEGER,
  CRDDSBMIF   TEXT CHECK (CRDDSBMIF IN ('Y', 'N')),
  CRDENBACSONCRD TEXT CHECK (CRDENBACSONCRD IN ('Y', 'N')),
  CRDLAYUID   INTEGER REFERENCES T_CRDLAY (CRDLAYUID),
  USSNDEFT    TEXT CHECK (USSNDEFT IN ('Y', 'N')),
  ENBBSCMD    TEXT CHECK (ENBBSCMD IN ('Y', 'N')),
  WGDMD TEXT, WGDINOUT INTEGER, WGDPLSWID INTEGER, WGDPLSITV INTEGER, ___CARDREADERID TEXT,
  VIPPHNO TEXT, VIPID TEXT, SPKGN INTEGER, MICGN INTEGER, BVPMD INTEGER, BVPDRCTR INTEGER, BVPPW TEXT
);
)";

// All that T_DEV has before upgrade 18.
const std::string deviceColumns = R"(
  DEVID, DEVTYPUID, NM, DEVGRUID, PARENTDEVID, STA, LSTLGID, UDTCNT, PRDTNM, HDWVER, FWVER, KRNVER, FWREV,
  KRNREV, DEL, DELDT, CNCTMD, ENBDHCP, MCADR, IP, GW, SBNMSK, SRVIP, DEVPT, SRVPT, MTUSZ, LNSPD, WLNENB,
  WLNOPRMD, WLNATHTYP, WLNENCTYP, WLNESSID, WLNATHKEY, RS4MD, RS4BRT, USBENBUSB, USBENBUSBMEM, ENBPRIATH,
  ENBSRVMCH, ENBFLLACS, MCHTMOSS, AUTHTMO, FNGPSECLVL, FNGPFSTMD, FNGPSST, FNGPVWIMG, FNGPSCNTMO,
  FNGPDTTFKFNG, FNGPTMPLFM, FNGPADVENR, FNGPSNSMD, FCSECLVL, FCENRSST, FCUSTMPLIMG, FCPROXLVL, CRDBTORD,
  ENBWGDFM, SNDVOL, USVOC, LNG, DTFM, MNUTMOSS, BLTTMOSS, MSGTMOSS, BGRTYP, THM, DISCLK, TZ, SYNTM,
  INTPTYP, VIPSRVIP, VIPSRVPT, VIPDISNM, VIPPW, TNAMD, TNAKEYRQD, CNCTTYP, RGDDT, VRS, LSTUDTDT, CHS,
  DEVLCKPW, LSTVRS, LSTUDT, CNCTSTA, FNGPUSRPRT, FNGPTHR, FNGPMFRMCH, CRDIDFM, CRDDSBMIF, CRDENBACSONCRD,
  CRDLAYUID, USSNDEFT, ENBBSCMD, WGDMD, WGDINOUT, WGDPLSWID, WGDPLSITV, ___CARDREADERID, VIPPHNO, VIPID,
  SPKGN, MICGN, BVPMD, BVPDRCTR, BVPPW)";

}  // namespace

const std::vector<Upgrade>& upgrades() {
  static const std::vector<Upgrade> all{
      {1, ""},
      {2, "ALTER TABLE T_LSTSYNSTA ADD COLUMN RMJB INTEGER"},
      {3, R"(
        DROP TABLE IF EXISTS T_RMJB;
        CREATE TABLE T_RMJB (
          LSTMOD   INTEGER NOT NULL PRIMARY KEY,
          LSTMODDT TEXT,
          DRUID    INTEGER REFERENCES T_DR (DRUID),
          DEVID    INTEGER REFERENCES T_DEV (DEVID)
        ))"},
      {4, "DELETE FROM T_EVTTYP WHERE EVT IN (23040, 23296)"},
      // A group's path ends with the separator, a door's doesn't.
      {5, R"(
        DROP VIEW V_DR;
        CREATE VIEW V_DR AS
        WITH RECURSIVE
        DRTREE (DRGRUID, DRUID, NM, DSCR, DEP, PARENTDRGRUID, PARENTDRGRNM, DEL, ORD, PATH, STA) AS (
          SELECT DRGRUID, 0, NM, DSCR, DEP, PARENTDRGRUID, '', DEL, ORD, NM, 0
            FROM T_DRGR WHERE PARENTDRGRUID IS NULL
          UNION ALL
          SELECT CHILD.DRGRUID, CHILD.DRUID, CHILD.NM, CHILD.DSCR,
                 PARENT.DEP + 1, CHILD.PARENTDRGRUID, PARENT.NM, CHILD.DEL, CHILD.ORD,
                 PARENT.PATH || '\/' || CHILD.NM || CASE WHEN CHILD.DRGRUID <> 0 THEN '\/' ELSE '' END,
                 CHILD.STA
            FROM (SELECT DRGRUID, 0 DRUID, NM, DSCR, PARENTDRGRUID, DEL, ORD, 0 STA
                    FROM T_DRGR WHERE DEL = 'N' OR DEL IS NULL
                  UNION ALL
                  SELECT 0, DRUID, NM, DSCR, DRGRUID, DEL, 99, STA
                    FROM T_DR WHERE DEL = 'N' OR DEL IS NULL) CHILD
                 JOIN DRTREE PARENT ON CHILD.PARENTDRGRUID = PARENT.DRGRUID
        )
        SELECT * FROM DRTREE)"},
      {6, R"(
        CREATE TABLE T_FNGPTMPL_NEW (
          FNGPUID INTEGER NOT NULL PRIMARY KEY,
          USRUID  INTEGER REFERENCES T_USR (USRUID),
          FNGPIDX INTEGER NOT NULL CHECK (FNGPIDX BETWEEN 0 AND 10 OR FNGPIDX = 255),
          DUR     TEXT CHECK (DUR IN ('Y', 'N')),
          TMPL0   BLOB,
          TMPL1   BLOB,
          CHS     TEXT
        );
        INSERT INTO T_FNGPTMPL_NEW SELECT FNGPUID, USRUID, FNGPIDX, DUR, TMPL0, TMPL1, CHS FROM T_FNGPTMPL;
        DROP TABLE T_FNGPTMPL;
        ALTER TABLE T_FNGPTMPL_NEW RENAME TO T_FNGPTMPL;
        CREATE UNIQUE INDEX FINGERPRINT_IX ON T_FNGPTMPL (USRUID, FNGPIDX))"},
      {7, std::string(eventTypes) + "DELETE FROM T_SCH WHERE SCHUID = 0"},
      {8, "UPDATE T_EVTTYP SET NM = 'IDENTIFY_FAIL_FINGERPRINT' WHERE EVT = 5124"},
      {9, R"(
        UPDATE T_EVTTYP SET NM = 'RS485_DISCONNECTED' WHERE EVT = 15872;
        INSERT INTO T_EVTTYP (EVT, NM, PDFDALM, ALTBL, DSCR) VALUES
          (17152, 'FIRMWARE_UPGRADED', 'N', 'N', ''),
          (17408, 'RESOURCE_UPGRADED', 'N', 'N', ''),
          (17664, 'CONFIG_RESET',      'N', 'N', ''))"},
      {10, "UPDATE T_DEVTYP SET INPPTNUM = 2 WHERE DEVTYPUID = 8"},
      // None for T_DEV: upgrade 18 would drop them, and a site has few devices.
      {11, R"(
        CREATE INDEX IX_TN_USR_001 ON T_USR (ISUSRGR, DEL);
        CREATE INDEX IX_TN_USR_002 ON T_USR (DEL);
        CREATE INDEX IX_TN_USR_003 ON T_FCTMPL (USRUID);
        CREATE INDEX IX_TN_USR_004 ON T_USROPRMD (USRUID);
        CREATE INDEX IX_TN_DEV_005 ON T_LEDOUP (DEVSTA);
        CREATE INDEX IX_TN_DEV_006 ON T_LEDOUP (DEVUID);
        CREATE INDEX IX_TN_DEV_007 ON T_DEVOPRT (DEVUID);
        CREATE INDEX IX_TN_DEV_008 ON T_TRGACT (DEVID);
        CREATE INDEX IX_TN_DEV_014 ON T_BZOUP (DEVUID);
        CREATE INDEX IX_TN_DEV_015 ON T_RMJB (LSTMOD);
        CREATE INDEX IX_TN_DEV_016 ON T_DR (LSTMOD);
        CREATE INDEX IX_TN_DEV_017 ON T_HOLGR (LSTMOD);
        CREATE INDEX IX_TN_DEV_018 ON T_SCH (LSTMOD);
        CREATE INDEX IX_TN_DEV_019 ON T_ACSLVL (LSTMOD);
        CREATE INDEX IX_TN_DEV_020 ON T_ACSGR (LSTMOD);
        CREATE INDEX IX_TN_USR_021 ON T_USR (LSTMOD, ISUSRGR, USRID);
        CREATE INDEX IX_TN_ACS_022 ON T_ACSLVL (ACSLVLUID);
        CREATE INDEX IX_TN_ACS_023 ON T_ACSLVL (DEL))"},
      {12, "UPDATE T_USR SET IHR = 'N' WHERE IHR = 'Y'"},
      {13, "UPDATE T_DEVTYP SET RELCNT = 1 WHERE DEVTYPUID = 8"},
      {14, "ALTER TABLE T_DEV ADD COLUMN UDTCNT INTEGER DEFAULT 0; UPDATE T_DEV SET UDTCNT = 1"},
      {15, R"(
        CREATE INDEX IX_TN_USR_024 ON T_USR (USRGRUID);
        CREATE INDEX IX_TN_USR_025 ON T_USR (ISUSRGR, DEL, USRUID))"},
      {16, R"(
        ALTER TABLE T_DEV ADD COLUMN WLNENB TEXT DEFAULT 'N';
        ALTER TABLE T_DEV ADD COLUMN WLNOPRMD TEXT DEFAULT 'M';
        ALTER TABLE T_DEV ADD COLUMN WLNATHTYP TEXT DEFAULT 'O';
        ALTER TABLE T_DEV ADD COLUMN WLNENCTYP TEXT DEFAULT 'N';
        ALTER TABLE T_DEV ADD COLUMN WLNESSID TEXT;
        ALTER TABLE T_DEV ADD COLUMN WLNATHKEY TEXT;
        UPDATE T_DEVTYP SET JSNMSK = JSNMSK | 16 WHERE DEVTYPUID IN (8, 9))"},
      {17, "ALTER TABLE T_DEV ADD COLUMN FNGPSNSMD TEXT DEFAULT 'A'"},
      {18, deviceTable + ("INSERT INTO T_DEV_NEW (" + deviceColumns + ") SELECT " + deviceColumns) +
               R"( FROM T_DEV;
        DROP TABLE T_DEV;
        ALTER TABLE T_DEV_NEW RENAME TO T_DEV;
        DROP TABLE T_TAKEY;
        CREATE TABLE T_TAKEY (
          DEVUID    INTEGER NOT NULL REFERENCES T_DEV (DEVID) ON DELETE CASCADE ON UPDATE CASCADE,
          IDX       INTEGER NOT NULL CHECK (IDX BETWEEN 0 AND 15),
          ENB       TEXT DEFAULT 'Y' CHECK (ENB IN ('Y', 'N')),
          CAP       TEXT,
          CD        INTEGER DEFAULT 0,
          USREL     TEXT CHECK (USREL IN ('Y', 'N')),
          ADDWRKTM  TEXT CHECK (ADDWRKTM IN ('Y', 'N')),
          IGNEXC    TEXT CHECK (IGNEXC IN ('Y', 'N')),
          SCHUID    INTEGER REFERENCES T_SCH (SCHUID),
          PRIMARY KEY (DEVUID, IDX)
        ))"},
      {19, "UPDATE T_DEVTYP SET JSNMSK = JSNMSK | 2097152"},
      {20, R"(
        UPDATE T_DEVTYP SET JSNMSK = 2111215 WHERE DEVTYPUID BETWEEN 1 AND 5;
        UPDATE T_DEVTYP SET JSNMSK = 1       WHERE DEVTYPUID = 6;
        UPDATE T_DEVTYP SET JSNMSK = 524289  WHERE DEVTYPUID = 7;
        UPDATE T_DEVTYP SET JSNMSK = 2256639 WHERE DEVTYPUID = 8;
        UPDATE T_DEVTYP SET JSNMSK = 2322175 WHERE DEVTYPUID = 9;
        UPDATE T_DEVTYP SET JSNMSK = 2322303 WHERE DEVTYPUID = 10;
        UPDATE T_DEVTYP SET JSNMSK = 4194303 WHERE DEVTYPUID = 255;
        INSERT INTO T_DEVTYP (DEVTYPUID, MODELNM, DSCR, MXCNCT, SPTMST, SPTSLV, INPPTNUM, OUPPTNUM, RELCNT,
                              HSTMP, TNAKEYNUM, TNAEXTKEYNUM, RS4CHNUM, WGDCHNUM, JSNMSK)
          VALUES (11, 'IO Device', '0x0B,QX2_DEVICE_TYPE_IO_DEVICE', 1, 'N', 'N', 0, 0, 0,
                  'N', 0, 0, 0, 0, 1048577))"},
      {21, R"(
        CREATE INDEX IX_TN_USR_026 ON T_USRCRD (USRUID, IDX);
        CREATE INDEX IX_TN_USR_027 ON T_USR (ISUSRGR, LSTMOD))"},
      {22, "UPDATE T_DEVTYP SET JSNMSK = 14063 WHERE DEVTYPUID BETWEEN 1 AND 5"},
      // The view has the users of each access group, with the user group that brings them in or NULL for
      // direct members. It came with version 15, but had deleted users too.
      {23, R"(
        UPDATE T_DEVTYP SET JSNMSK = 3 WHERE DEVTYPUID = 6;
        DROP VIEW IF EXISTS V_ACSGR_USS;
        CREATE VIEW V_ACSGR_USS AS
        WITH RECURSIVE UGRS (USRUID, USRGRUID, PARENTUSRGRUID) AS (
          SELECT U.USRUID, U.USRGRUID, UG.PARENTUSRGRUID
            FROM T_USR U JOIN T_USRGR UG ON U.USRGRUID = UG.USRGRUID
           WHERE U.ISUSRGR = 'N' AND U.DEL = 'N'
          UNION
          SELECT UGRS.USRUID, UG.USRGRUID, UG.PARENTUSRGRUID
            FROM UGRS JOIN T_USRGR UG ON UGRS.PARENTUSRGRUID = UG.USRGRUID
        )
        SELECT AG.ACSGRUID, NULL AS USRGRUID, U.USRUID
          FROM T_ACSGR AG JOIN T_ACSGRUSS A ON A.ACSGRUID = AG.ACSGRUID
               JOIN T_USR U ON U.USRUID = A.USRUID AND U.ISUSRGR = 'N' AND U.DEL = 'N'
         WHERE AG.DEL = 'N'
        UNION
        SELECT AG.ACSGRUID, A.USRUID, US.USRUID
          FROM T_ACSGR AG JOIN T_ACSGRUSS A ON A.ACSGRUID = AG.ACSGRUID
               JOIN T_USR U ON U.USRUID = A.USRUID AND U.ISUSRGR = 'Y' AND U.DEL = 'N'
               JOIN UGRS US ON US.USRGRUID = A.USRUID
         WHERE AG.DEL = 'N';

        -- Each index makes users dearer to store, change and delete. These do for all earlier ones, together
        -- with the unique keys of their tables.
        DROP INDEX IX_TN_USR_001;
        DROP INDEX IX_TN_USR_002;
        DROP INDEX IX_TN_USR_003;
        DROP INDEX IX_TN_USR_004;
        DROP INDEX IX_TN_USR_021;
        DROP INDEX IX_TN_USR_024;
        DROP INDEX IX_TN_USR_025;
        DROP INDEX IX_TN_USR_027;
        CREATE INDEX IX_USR_NM ON T_USR (DEL, ISUSRGR, NM);
        CREATE INDEX IX_USR_USRID ON T_USR (DEL, ISUSRGR, USRID);
        CREATE INDEX IX_USR_USRGRUID ON T_USR (USRGRUID, DEL, ISUSRGR, NM);
        CREATE INDEX IX_USR_LSTMOD ON T_USR (LSTMOD);
        CREATE INDEX IX_USR_LGNID ON T_USR (LGNID) WHERE LGNID IS NOT NULL;
        CREATE INDEX IX_USR_PERMUID ON T_USR (PERMUID) WHERE PERMUID IS NOT NULL;

        CREATE INDEX IX_USRGR_PARENT ON T_USRGR (PARENTUSRGRUID);
        CREATE INDEX IX_CRD_CRDCSN ON T_CRD (CRDCSN);
        CREATE INDEX IX_CRDISSHIS_USR ON T_CRDISSHIS (USRUID, ISSDCNT);
        CREATE INDEX IX_CRDISSHIS_CRD ON T_CRDISSHIS (CRDUID);
        CREATE INDEX IX_ACSGRUSS_USR ON T_ACSGRUSS (USRUID, ACSGRUID);
        CREATE INDEX IX_ACSGRUSS_ACSGR ON T_ACSGRUSS (ACSGRUID, USRUID);

        -- Unless told otherwise the engine thinks that DEL and ISUSRGR leave few users, and reads them all.
        ANALYZE T_SYSCFG;
        INSERT INTO sqlite_stat1 (tbl, idx, stat) VALUES
          ('T_USR', 'IX_USR_NM', '200000 200000 200000 2'),
          ('T_USR', 'IX_USR_USRID', '200000 200000 200000 1'))"},
      // For a time upgrade 23 brought these: first the columns alone, then all.
      {24, R"(
        ALTER TABLE T_DEV ADD COLUMN CFGDUE INTEGER NOT NULL DEFAULT 0;
        ALTER TABLE T_DEV ADD COLUMN CFGEDT INTEGER NOT NULL DEFAULT 0;
        ALTER TABLE T_DEV ADD COLUMN CFGSET TEXT DEFAULT ' ')",
       "SELECT 1 FROM sqlite_master WHERE name = 'T_DEV' AND sql LIKE '%CFGDUE%'"},
      {24, R"(
        CREATE TABLE IF NOT EXISTS T_RMBLKL (
          BLKID   TEXT NOT NULL,     -- the card's number, or the user's id when he had been issued the card
          ISSDCNT INTEGER NOT NULL,  -- 0, or which issue to him it was
          LSTMOD  INTEGER NOT NULL,  -- the version of the blacklist without it
          PRIMARY KEY (BLKID, ISSDCNT)
        ))"},
      // At first upgrade 23 kept other indexes.
      {24, R"(
        DROP INDEX IX_TN_USR_001;
        DROP INDEX IX_TN_USR_002;
        DROP INDEX IX_TN_USR_003;
        DROP INDEX IX_TN_USR_004;
        DROP INDEX IX_TN_USR_021;
        DROP INDEX IX_TN_USR_025;
        DROP INDEX IX_TN_USR_027;
        DROP INDEX IX_USR_USRGRUID;
        DROP INDEX IX_USR_LGNID;
        CREATE INDEX IX_USR_USRGRUID ON T_USR (USRGRUID, DEL, ISUSRGR, NM);
        CREATE INDEX IX_USR_LSTMOD ON T_USR (LSTMOD);
        CREATE INDEX IX_USR_LGNID ON T_USR (LGNID) WHERE LGNID IS NOT NULL;
        CREATE INDEX IX_USRGR_PARENT ON T_USRGR (PARENTUSRGRUID))",
       "SELECT 1 FROM sqlite_master WHERE name = 'IX_USR_LSTMOD'"},
      {25, R"(
        ALTER TABLE T_DEV ADD COLUMN TLDSLV TEXT NOT NULL DEFAULT '';
        ALTER TABLE T_DEV ADD COLUMN TLDOPR TEXT NOT NULL DEFAULT '')"},
      // Terminals know cards by their numbers, whatever zeros stand before them.
      {26, R"(
        DROP INDEX IF EXISTS IX_CRD_CRDCSN;
        CREATE INDEX IX_CRD_NUMBER ON T_CRD (LTRIM(CRDCSN, '0'));
        UPDATE OR REPLACE T_RMBLKL SET BLKID = LTRIM(BLKID, '0') WHERE ISSDCNT = 0;
        -- The version of users without which a terminal must not forget the entry; NULL: it always may.
        ALTER TABLE T_RMBLKL ADD COLUMN USRMOD INTEGER)"},
      {28, "CREATE INDEX IX_USR_DELUSRID ON T_USR (DELUSRID, DELDT) WHERE DELUSRID IS NOT NULL"},
      {30, R"(
        CREATE INDEX IX_DR_INSDEVUID ON T_DR (INSDEVUID);
        CREATE INDEX IX_DR_OUSDEVUID ON T_DR (OUSDEVUID);
        CREATE INDEX IX_DEV_PARENTDEVID ON T_DEV (PARENTDEVID))"},
      // What was changed at once had one version, and could only be sent whole. It gets several, and all that
      // came later moves up by as many, so that each terminal lacks what it lacked before, and nothing else.
      {31, R"(
        ALTER TABLE T_DEV ADD COLUMN USRDUE INTEGER;                     -- the device is owed all users up to here
        ALTER TABLE T_DEV ADD COLUMN CLNDUE INTEGER NOT NULL DEFAULT 0;  -- kinds that it has refused to delete
        CREATE TEMP TABLE SPLIT AS
          SELECT LSTMOD AS VERSION, COUNT(*) / 300 AS MORE FROM T_USR WHERE ISUSRGR = 'N'
           GROUP BY LSTMOD HAVING COUNT(*) > 1000;
        UPDATE T_USR SET LSTMOD = LSTMOD + IFNULL((SELECT SUM(MORE) FROM SPLIT WHERE VERSION < LSTMOD), 0)
                                         + IFNULL((SELECT USRUID / 300 % (1 + MORE) FROM SPLIT WHERE VERSION = LSTMOD), 0)
          WHERE ISUSRGR = 'N' AND LSTMOD >= (SELECT MIN(VERSION) FROM SPLIT);
        UPDATE T_LSTSYNSTA SET USR = USR + (SELECT SUM(MORE) FROM SPLIT WHERE VERSION <= USR)
          WHERE USR >= (SELECT MIN(VERSION) FROM SPLIT);
        DROP TABLE SPLIT)"},
  };
  return all;
}

}  // namespace quorvex::database
