-- The database of a site at version 0. The upgrades in upgrades.cpp run on every new database too and bring
-- it to the present version. What they add or make anew is told here, but for indexes that only serve speed.
--
-- Names are abbreviations put together:
--   USR user        PERM permission   CRD card      FNGP fingerprint   FC face     TMPL template
--   DEV device      DR door           ACS access    LVL level          ITM item    GR group
--   SCH schedule    HOL holiday       EVT event     LG log             ALM alarm   TRG trigger   ACT action
--   UID number of a row               NM name       DSCR description   IDX position in a list
--   STT, END, EXP start, end, expiry  DT, TM date and time, time       DR, DLY, TMO duration, delay, time-out
--   MS, SS, MM milli-, seconds, minutes             TYP, MD, STA type, mode, status      CNT, MSK count, mask
--   ENB, US, HS, SPT enables, uses, has, supports   INP, OUP, PT, REL input, output, port, relay
--   RGD, ISSD, CNC registered, issued, cancelled    CHS checksum
--
-- Flags are 'Y' or 'N'. Times are texts like 2015-03-07 09:05:00, local unless UTC is said.
-- DEL marks a deleted row. It stays, so that terminals can be told of it.
-- LSTMOD is the version of a row: each change makes it the highest of its table plus one. Terminals are sent
-- the rows above the version that T_LSTSYNSTA holds for them.
-- Few references are foreign keys: what is deleted may still be named by what is left.


-- System

CREATE TABLE T_SYSCFG (
  SYSCFGUID INTEGER PRIMARY KEY,  -- 1000 schema version; 2000, 3000 tokens of the template and password keys;
                                  -- 4000 version of the blacklist, 1 without a row
  NM TEXT,
  VAL TEXT
);

-- What operators did.
CREATE TABLE T_ADT (
  USRUID INTEGER,  -- the operator
  TARGET TEXT,     -- kind of thing
  DSCR TEXT,       -- which ones, or which of their parts
  MODFLG TEXT,     -- I logged on, O logged off, C created, U updated, D deleted
  MODDT TEXT
);

-- Notices on the dashboard.
CREATE TABLE T_NTC (NM TEXT, DSCR TEXT, REGDT TEXT);


-- Users

-- What operators may do. 1 to 3 stay for ever, and only 1 may change settings. An operator reaches users
-- without a permission and those whose permission has the same or a higher number.
CREATE TABLE T_PERM (
  PERMUID INTEGER PRIMARY KEY AUTOINCREMENT,
  NM TEXT,
  DSCR TEXT,
  PERMITM TEXT  -- JSON for the browser's pages
);
INSERT INTO T_PERM (PERMUID, NM) VALUES (1, 'Administrator'), (2, 'Operator'), (3, 'Monitor');

-- Users, and a row for each user group, so that access groups can have both as members.
CREATE TABLE T_USR (
  USRUID INTEGER PRIMARY KEY,
  USRID TEXT UNIQUE,  -- the id that people and terminals use; a group's is _user_group_ and its USRUID
  NM TEXT,
  GEN TEXT,           -- gender: M, W or N
  TIT TEXT,           -- title
  PH TEXT,            -- phone
  EML TEXT,           -- e-mail
  BTH TEXT,           -- birthday
  PIN TEXT,           -- digest, as terminals compute it
  LGNID TEXT,         -- an operator's log-in name
  PW TEXT,            -- digest
  STTDT TEXT,
  EXPDT TEXT,
  SECLVL INTEGER,     -- security level
  DISDRT INTEGER,     -- a message for terminals to show: how long,
  DISCNT INTEGER,     -- how often,
  DISMSG TEXT,        -- and its text
  IHR TEXT,           -- flag: start and expiry are the group's
  USRGRUID INTEGER,   -- the user's group, or a group's parent
  DSBDUSR TEXT,       -- flag: disabled
  PERMUID INTEGER,    -- makes the user an operator
  USATHPHT TEXT,      -- unused
  ISUSRGR TEXT NOT NULL DEFAULT 'N',
  UDTCNT INTEGER NOT NULL DEFAULT 0,  -- number of updates
  DEL TEXT NOT NULL DEFAULT 'N',
  DELDT TEXT,
  DELUSRID TEXT,      -- USRID before the deletion, which sets USRID and LGNID to NULL and so frees them
  LSTMOD INTEGER,
  LSTMODDT TEXT
);

-- The tree of user groups.
CREATE TABLE T_USRGR (
  USRGRUID INTEGER PRIMARY KEY,  -- USRUID of the group's row in T_USR
  ORD INTEGER,
  NM TEXT,
  DSCR TEXT,
  DEP INTEGER,                   -- depth, 0 for the root
  IHR TEXT,                      -- flag: start and expiry are the parent's
  PARENTUSRGRUID INTEGER
);

-- The root of all user groups, and the first operator, who gets a password when the server first starts.
INSERT INTO T_USRGR (USRGRUID, NM, DEP, IHR) VALUES (1, 'All Users', 0, 'N');
INSERT INTO T_USR (USRUID, USRID, LGNID, NM, IHR, ISUSRGR)
  VALUES (1, '_user_group_1', '_user_group_1', 'All Users', 'N', 'Y');
INSERT INTO T_USR (USRUID, USRID, LGNID, NM, USRGRUID, PERMUID, LSTMOD)
  VALUES (2, '1', 'admin', 'Administrator', 1, 1, 1);

-- How an operator likes the pages.
CREATE TABLE T_PRF (
  USRUID INTEGER PRIMARY KEY,
  LNG TEXT,      -- language
  TMZN TEXT,     -- time zone
  DPDONOS TEXT,  -- flag: as the browser's system has it
  DTFM TEXT,     -- formats of dates and times
  TMFM TEXT
);

CREATE TABLE T_USRPHOTO (USRUID INTEGER PRIMARY KEY, FLNM TEXT, IMG BLOB, MIMTYP TEXT, CHS TEXT);

-- What a user shows to identify, where that differs from what the device asks of everybody.
CREATE TABLE T_USROPRMD (
  USRUID INTEGER,
  OPRMTH INTEGER,
  IDX INTEGER,
  OPRMD INTEGER,
  UNIQUE (USRUID, OPRMTH, IDX)
);

-- Upgrade 6 adds types and checks.
CREATE TABLE T_FNGPTMPL (
  FNGPUID,
  USRUID,
  FNGPIDX,       -- finger 0 to 10, or 255
  DUR,           -- flag: the finger that tells of duress
  TMPL0, TMPL1,  -- enciphered
  CHS
);
CREATE UNIQUE INDEX FINGERPRINT_IX ON T_FNGPTMPL (USRUID, FNGPIDX);

CREATE TABLE T_FCTMPL (
  FCTMPLUID INTEGER PRIMARY KEY,
  USRUID INTEGER,
  FCIDX INTEGER,
  TMPLIDX INTEGER,
  TMPL BLOB,     -- enciphered
  CHS INTEGER,
  UNIQUE (USRUID, FCIDX, TMPLIDX)
);

-- Devices and device groups that the users of a group are sent to. USRUID is that user group.
CREATE TABLE T_ATMSYNDEVS (DEVUID INTEGER, USRUID INTEGER);
CREATE TABLE T_ATMSYNDEVGRS (DEVGRUID INTEGER, USRUID INTEGER);


-- Cards

-- How the bits that a card reader sends make up a number. 0 to 3 stay as they are.
CREATE TABLE T_WGDFMT (
  WGDFMUID INTEGER PRIMARY KEY AUTOINCREMENT,
  NM TEXT,
  DSCR TEXT,
  LEN INTEGER,   -- in bits
  IDFLDS TEXT,   -- up to four fields of 32 bytes, together in base64. Each marks the bits of one part of the
                 -- number; the first bit sent is the highest of the first byte. Zero bytes at the end may be
                 -- left out
  PRTFLDS TEXT,  -- in the same way the bits that each parity bit covers
  PRTTYP1 INTEGER, PRTTYP2 INTEGER, PRTTYP3 INTEGER, PRTTYP4 INTEGER,  -- 1 odd, 2 even, 0 no parity bit
  PRTPOS1 INTEGER, PRTPOS2 INTEGER, PRTPOS3 INTEGER, PRTPOS4 INTEGER   -- the parity bits, counted from 0
);
INSERT INTO T_WGDFMT VALUES
  (0, '26 bit', '8 bit facility, 16 bit number', 26,
   'f4AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAf/+A',
   'f/gAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAB/+A',
   2, 1, 0, 0,  0, 25, 0, 0),
  (1, '34 bit', '16 bit facility, 16 bit number', 34,
   'f/+AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAH//gAAA',
   'f/+AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAH//gAAA',
   2, 1, 0, 0,  0, 33, 0, 0),
  (2, '35 bit', '12 bit company, 20 bit number', 35,
   'P/wAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA///wAAA',
   'NttttsAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAABtttttgAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAH/////g',
   2, 1, 1, 0,  1, 34, 0, 0),
  (3, '37 bit', '16 bit facility, 19 bit number', 37,
   'f/+AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAH//8AAA',
   'f//gAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAD//8AAA',
   2, 1, 0, 0,  0, 36, 0, 0);

-- Card layouts. There are none, but T_DEV refers to them.
CREATE TABLE T_CRDLAY (CRDLAYUID INTEGER PRIMARY KEY);

CREATE TABLE T_CRDTYP (
  CRDTYPUID INTEGER PRIMARY KEY,
  NM TEXT,
  DSCR TEXT,
  TYP INTEGER,  -- the terminals' number for it
  MD TEXT,      -- A: the card holds its user's data, so it is blocked for one holder and issue
  CRDLAYUID INTEGER
);
INSERT INTO T_CRDTYP (CRDTYPUID, NM, TYP, MD) VALUES
  (0, 'CSN', 1, 'C'), (1, 'CSN Wiegand', 10, 'C'), (2, 'Secure', 2, 'S'), (3, 'Access on Card', 3, 'A');

-- All cards, given to somebody or not.
CREATE TABLE T_CRD (
  CRDUID INTEGER PRIMARY KEY AUTOINCREMENT,
  CRDTYPUID INTEGER,
  CRDCSN TEXT,       -- the card's number
  ASMUID INTEGER,    -- unused
  WGDFMUID INTEGER   -- for card type 1
);

-- Who has which card now.
CREATE TABLE T_USRCRD (
  CRDUID INTEGER NOT NULL UNIQUE,  -- as a primary key it would take NULL for the next free number
  USRUID INTEGER NOT NULL,
  IDX INTEGER,                     -- the user's slot for cards, 0 to 7
  ISSDDT TEXT,                     -- UTC
  EXPDT TEXT,
  CRDMSK INTEGER,
  ISSDCNT INTEGER                  -- counts the cards ever given to the user
);

-- Who had which card when, in UTC.
CREATE TABLE T_CRDISSHIS (
  CRDISSHISUID INTEGER PRIMARY KEY,
  CRDUID INTEGER,
  ISSDDT TEXT,
  USRUID INTEGER,
  ISSDCNT INTEGER,
  CNC TEXT DEFAULT 'N',
  CNCDT TEXT,
  ISSDDSCR TEXT,
  CNCDSCR TEXT
);

-- Blocked cards.
CREATE TABLE T_BLKL (
  CRDUID INTEGER NOT NULL UNIQUE,
  USRUID INTEGER,   -- holder and issue, for card types of mode A
  ISSDCNT INTEGER,
  RGDDT TEXT        -- UTC
);
-- Upgrade 24 adds T_RMBLKL: entries that terminals must forget.


-- Schedules

-- Days with parts of their time, in a round of a week or of another length, and what holidays change.
-- Schedule 0 means never and has no row.
CREATE TABLE T_SCH (
  SCHUID INTEGER PRIMARY KEY,
  NM TEXT,
  DSCR TEXT,
  USDLITER TEXT,      -- flag: the round has DYSOFITER days and begins at STTDT
  STTDT TEXT,
  DYSOFITER INTEGER,
  DEL TEXT NOT NULL DEFAULT 'N', DELDT TEXT, LSTMOD INTEGER, LSTMODDT TEXT
);
INSERT INTO T_SCH (SCHUID, NM, USDLITER, LSTMOD) VALUES (1, 'Always', 'N', 0);

CREATE TABLE T_SCHDL (
  SCHDLUID INTEGER PRIMARY KEY,
  DYIDX INTEGER,      -- day of the round; 0 is Sunday in a week
  SCHUID INTEGER
);
CREATE TABLE T_SCHDLTMPRDS (SCHDLUID INTEGER, IDX INTEGER, TMPRDUID INTEGER, PRIMARY KEY (SCHDLUID, IDX));

-- Parts of a day, in minutes from midnight.
CREATE TABLE T_TMPRD (TMPRDUID INTEGER PRIMARY KEY, STTTM INTEGER, ENDTM INTEGER);

-- What a schedule has in place of its day on the holidays of a group.
CREATE TABLE T_HOLSCH (HOLSCHUID INTEGER PRIMARY KEY, IDX INTEGER, SCHUID INTEGER, HOLGRUID INTEGER);
CREATE TABLE T_HOLSCHTMPRDS (HOLSCHUID INTEGER, IDX INTEGER, TMPRDUID INTEGER, PRIMARY KEY (HOLSCHUID, IDX));

CREATE TABLE T_HOLGR (
  HOLGRUID INTEGER PRIMARY KEY,
  NM TEXT,
  DSCR TEXT,
  DEL TEXT NOT NULL DEFAULT 'N', DELDT TEXT, LSTMOD INTEGER, LSTMODDT TEXT
);
CREATE TABLE T_HOL (
  HOLGRUID INTEGER,
  IDX INTEGER,
  NM TEXT,
  STTDT TEXT,
  RPTITV INTEGER,     -- 0 only on that day, 3 every year
  RPTTYP INTEGER, MON INTEGER, WK INTEGER, DYOFWK INTEGER, DY INTEGER, DRT INTEGER,  -- for the browser alone
  PRIMARY KEY (HOLGRUID, IDX)
);


-- Devices: the terminals

-- Upgrade 20 adds type 11 and the masks.
CREATE TABLE T_DEVTYP (
  DEVTYPUID INTEGER PRIMARY KEY,
  MODELNM TEXT,
  DSCR TEXT,
  MXCNCT INTEGER,               -- most connections
  SPTMST TEXT, SPTSLV TEXT,     -- as master and as slave on an RS-485 line
  INPPTNUM INTEGER, OUPPTNUM INTEGER, RELCNT INTEGER,  -- numbers of inputs, outputs and relays
  HSTMP TEXT,                   -- tamper switch
  TNAKEYNUM INTEGER, TNAEXTKEYNUM INTEGER,             -- numbers of time-and-attendance keys
  RS4CHNUM INTEGER, WGDCHNUM INTEGER,                  -- and of RS-485 and Wiegand channels
  JSNMSK INTEGER                -- sections of settings that it has
);
WITH TYPES (NUMBER) AS (VALUES (1), (2), (3), (4), (5), (6), (7), (8), (9), (10), (255))
  INSERT INTO T_DEVTYP
  SELECT NUMBER, 'Terminal ' || NUMBER, NULL, 1, 'Y', 'Y', 2, 0, 1, 'Y', 16, 0, 1, 1, NULL FROM TYPES;

CREATE TABLE T_DEVGR (
  DEVGRUID INTEGER PRIMARY KEY,
  NM TEXT,
  DSCR TEXT,
  DEP INTEGER,  -- depth, 0 for the root
  PARENTDEVGRUID INTEGER,
  ORD INTEGER,
  DEL TEXT NOT NULL DEFAULT 'N', DELDT TEXT
);
INSERT INTO T_DEVGR (DEVGRUID, NM, DEP) VALUES (1, 'All Devices', 0);

-- Upgrade 18 adds types, defaults, checks and foreign keys. Columns in brackets come with upgrades too.
CREATE TABLE T_DEV (
  DEVID,                      -- the terminal's own number
  DEVTYPUID,
  NM,
  DEVGRUID, PARENTDEVID,      -- a device is in a group, or the slave of another on an RS-485 line
  STA,                        -- 0 not connected, 1 connected, 2 connected with data still to be sent
  LSTLGID,                    -- the last event fetched from it
                              -- [UDTCNT] 0 until it has taken all data once, then the number of updates
                              -- [CFGDUE] blocks of settings that it still has to take, [CFGEDT] number of
                              -- their edits, [CFGSET] fields set before it told its own settings, then NULL
                              -- [TLDSLV, TLDOPR] what it told last of slaves and operators that the site
                              -- has otherwise
  DEL, DELDT,
  PRDTNM, HDWVER, FWVER, KRNVER, FWREV, KRNREV,  -- product; versions of hardware, firmware and kernel

  CNCTMD,                     -- who connects: D the device, S the server
  ENBDHCP, MCADR, IP, GW, SBNMSK, SRVIP, DEVPT, SRVPT, MTUSZ, LNSPD,
                              -- wireless: [WLNENB, WLNOPRMD, WLNATHTYP, WLNENCTYP, WLNESSID, WLNATHKEY]
  RS4MD, RS4BRT,              -- RS-485: M master, S slave; baud rate
  USBENBUSB, USBENBUSBMEM,

  ENBPRIATH,                  -- T_USROPRMD holds
  ENBSRVMCH, MCHTMOSS,        -- the server compares fingerprints
  ENBFLLACS,                  -- everybody may pass
  AUTHTMO,
  FNGPSECLVL, FNGPFSTMD, FNGPSST, FNGPVWIMG, FNGPSCNTMO, FNGPDTTFKFNG, FNGPTMPLFM, FNGPADVENR,  -- [FNGPSNSMD]
  FCSECLVL, FCENRSST, FCUSTMPLIMG, FCPROXLVL,
  CRDBTORD, ENBWGDFM,
  TNAMD, TNAKEYRQD,           -- time and attendance, [TNAFXDCD]

  SNDVOL, USVOC, LNG, DTFM, MNUTMOSS, BLTTMOSS, MSGTMOSS, BGRTYP, THM, DISCLK,  -- sound and display
  TZ, SYNTM,                  -- clock
  INTPTYP, VIPSRVIP, VIPSRVPT, VIPDISNM, VIPPW,  -- interphone

  -- unused
  CNCTTYP, RGDDT, VRS, LSTUDTDT, CHS, DEVLCKPW, LSTVRS, LSTUDT, CNCTSTA, FNGPUSRPRT, FNGPTHR, FNGPMFRMCH,
  CRDIDFM, CRDDSBMIF, CRDENBACSONCRD, CRDLAYUID, USSNDEFT, ENBBSCMD, WGDMD, WGDINOUT, WGDPLSWID, WGDPLSITV,
  ___CARDREADERID, VIPPHNO, VIPID, SPKGN, MICGN, BVPMD, BVPDRCTR, BVPPW
);

-- Wiegand connection of a device.
CREATE TABLE T_DEVWGD (
  DEVUID INTEGER PRIMARY KEY,
  WGDINOUT INTEGER,
  WGDPLSWID INTEGER, WGDPLSITV INTEGER,  -- width and interval of its pulses
  USWGDBPS TEXT,                         -- passes numbers on without looking at them
  WGDFMUID INTEGER,
  ENBFACD TEXT, WGDFACD INTEGER          -- code for a refused card
);

-- Who may use the menus on a device.
CREATE TABLE T_DEVOPRT (
  USRUID INTEGER,
  DEVUID INTEGER,
  USRMNUPERM TEXT, CFGMNUPERM TEXT,  -- menus of users and of settings
  RGDDT TEXT,
  UNIQUE (USRUID, DEVUID)
);

-- What a device asks users to show, and when.
CREATE TABLE T_DEVOPRMD (DEVUID INTEGER, OPRMD INTEGER, SCHUID INTEGER, UNIQUE (DEVUID, OPRMD, SCHUID));

-- Time-and-attendance keys. Upgrade 18 makes this table anew.
CREATE TABLE T_TAKEY (DEVUID, IDX);

-- Lights and sounds of a device in each of its states, in up to three steps.
CREATE TABLE T_LEDOUP (
  DEVUID INTEGER,
  DEVSTA INTEGER,
  CNT INTEGER,
  LED1CLR INTEGER, LED1DRTMS INTEGER, LED1DLYMS INTEGER,  -- colour, duration, delay
  LED2CLR INTEGER, LED2DRTMS INTEGER, LED2DLYMS INTEGER,
  LED3CLR INTEGER, LED3DRTMS INTEGER, LED3DLYMS INTEGER,
  UNIQUE (DEVUID, DEVSTA)
);
CREATE TABLE T_BZOUP (
  DEVUID INTEGER,
  DEVSTA INTEGER,
  CNT INTEGER,
  BZ1LVL INTEGER, BZ1DRTMS INTEGER, BZ1DLYMS INTEGER, BZ1FDOUT TEXT,  -- tone, duration, delay, fades out
  BZ2LVL INTEGER, BZ2DRTMS INTEGER, BZ2DLYMS INTEGER, BZ2FDOUT TEXT,
  BZ3LVL INTEGER, BZ3DRTMS INTEGER, BZ3DLYMS INTEGER, BZ3FDOUT TEXT,
  UNIQUE (DEVUID, DEVSTA)
);

-- How a relay is switched: after a delay, CNT times on and off.
CREATE TABLE T_OUPSIG (
  OUPSIGUID INTEGER PRIMARY KEY AUTOINCREMENT,
  NM TEXT,
  DLYMS INTEGER,
  CNT INTEGER,
  ONDRTMS INTEGER,
  OFFDRTMS INTEGER
);

-- What a device does by itself when an input is switched or an event happens.
CREATE TABLE T_TRGACT (
  DEVID INTEGER,
  IDX INTEGER,
  INPTYP INTEGER,     -- 0 an input, else an event
  INPDEVID INTEGER,
  INPPT INTEGER,
  INPSWT TEXT,        -- O normally open, C normally closed
  INPDRTMS INTEGER,
  INPSCHUID INTEGER,
  INPEVT INTEGER,
  OUPTYP INTEGER,     -- 0 a function of the device, 1 a relay
  OUPDEVID INTEGER,
  OUPPT INTEGER,
  OUPSIGUID INTEGER,
  OUPFNCMSK INTEGER,
  OUPPRIO INTEGER,    -- priority
  UNIQUE (DEVID, IDX)
);

-- The versions up to which a device has each kind of data; NULL for none. Upgrade 2 adds RMJB.
CREATE TABLE T_LSTSYNSTA (
  DEVID INTEGER PRIMARY KEY,
  USR INTEGER, ACSGR INTEGER, ACSLVL INTEGER, SCH INTEGER, HOLGR INTEGER, DR INTEGER,
  BLKL INTEGER        -- of T_BLKL, which has one version for all rows: that in T_SYSCFG
);


-- Doors

CREATE TABLE T_DRGR (
  DRGRUID INTEGER PRIMARY KEY,
  NM TEXT,
  DSCR TEXT,
  DEP INTEGER,  -- depth, 0 for the root
  PARENTDRGRUID INTEGER,
  ORD INTEGER,
  DEL TEXT NOT NULL DEFAULT 'N', DELDT TEXT
);
INSERT INTO T_DRGR (DRGRUID, NM, DEP) VALUES (1, 'All Doors', 0);

CREATE TABLE T_DR (
  DRUID INTEGER PRIMARY KEY,
  NM TEXT,
  DSCR TEXT,
  DRGRUID INTEGER,
  INSDEVUID INTEGER, OUSDEVUID INTEGER,        -- devices for entry and exit
  RELDEVIDX INTEGER, RELIDX INTEGER,           -- device and number of the relay that unlocks it,
  SNSDEVIDX INTEGER, SNSINPIDX INTEGER,        -- of the input that tells whether it is open,
  SNSTYP TEXT,
  EXTBTNDEVIDX INTEGER, EXTBTNINPIDX INTEGER,  -- and of the exit button
  EXTBTNTYP TEXT,                              -- both O normally open or C normally closed
  OPDRTSS INTEGER, OPTMOSS INTEGER,            -- how long it is unlocked, and how long it may stand open
  ISTLCK TEXT,                                 -- flag: opens only once
  RELOPCND INTEGER,
  ULDSCHUID INTEGER, LCKDSCHUID INTEGER,       -- schedules in which it stays unlocked, or locked
  APBTYP TEXT,                                 -- anti-passback: S soft, H hard
  APBRESMM INTEGER,
  APBOPWHNDSCN TEXT,                           -- flag: opens all the same when the device is cut off
  DBLMDSCHUID INTEGER,                         -- schedule in which two people must identify
  DBLMDTMOSS INTEGER, DBLMDDEVOPT INTEGER, DBLMDAPRVTYP INTEGER,
  STA INTEGER,                                 -- its alarms, one bit each
  DEL TEXT NOT NULL DEFAULT 'N', DELDT TEXT, LSTMOD INTEGER, LSTMODDT TEXT
);
-- Upgrade 3 adds T_RMJB: doors that a device must forget.

-- Access groups whose members may be the second to identify.
CREATE TABLE T_DBLMDACSGRS (ACSGRUID INTEGER, DRUID INTEGER);

-- What an alarm of a door sets off, as in T_TRGACT.
CREATE TABLE T_DRTRGACT (
  DRUID INTEGER,
  INPEVT INTEGER,
  OUPTYP INTEGER,
  OUPDEVID INTEGER,
  OUPPT INTEGER,
  OUPSIGUID INTEGER,
  OUPFNCMSK INTEGER
);

-- Groups and doors as one tree. Upgrade 5 makes this view anew.
CREATE VIEW V_DR AS SELECT DRGRUID FROM T_DRGR;


-- Access: the users of a group may pass the doors of its levels at their times

CREATE TABLE T_ACSGR (
  ACSGRUID INTEGER PRIMARY KEY,
  NM TEXT,
  DSCR TEXT,
  DEL TEXT NOT NULL DEFAULT 'N', DELDT TEXT, LSTMOD INTEGER, LSTMODDT TEXT
);
-- Users and user groups. The view V_ACSGR_USS of upgrade 23 has the users of those groups too.
CREATE TABLE T_ACSGRUSS (USRUID INTEGER, ACSGRUID INTEGER, RGDDT TEXT);

CREATE TABLE T_ACSLVL (
  ACSLVLUID INTEGER PRIMARY KEY,
  NM TEXT,
  DSCR TEXT,
  DEL TEXT NOT NULL DEFAULT 'N', DELDT TEXT, LSTMOD INTEGER, LSTMODDT TEXT
);
CREATE TABLE T_ACSGRLVLS (ACSGRUID INTEGER, ACSLVLUID INTEGER);

-- A schedule for the doors of a group, or for those that T_ACSLVLITMDRS lists.
CREATE TABLE T_ACSLVLITM (ACSLVLITMUID INTEGER PRIMARY KEY, DRGRUID INTEGER, SCHUID INTEGER);
CREATE TABLE T_ACSLVLITMS (ACSLVLUID INTEGER, ACSLVLITMUID INTEGER);
CREATE TABLE T_ACSLVLITMDRS (ACSLVLITMUID INTEGER, DRUID INTEGER);


-- Events and alarms

-- What terminals report. Upgrades 7 and 9 fill this table.
CREATE TABLE T_EVTTYP (
  EVT INTEGER PRIMARY KEY,
  NM TEXT,
  DSCR TEXT,
  PDFDALM TEXT,            -- flag: raises an alert
  ALTBL TEXT,              -- flag: may be made to raise one
  ALTNM TEXT, ALTMSG TEXT  -- name and message of the alert
);

-- The months of the event log. Each has tables of its own, made with its first event; "backup." stands before
-- the names of those in the archive.
CREATE TABLE T_LGTBIDX (
  TABLEIDXUID INTEGER PRIMARY KEY,
  LGTABLENM TEXT, LGIMGDATTABLENM TEXT, LGALMTRSTRCTABLENM TEXT, ALMEVTTABLENM TEXT,
  STTDT TEXT NOT NULL UNIQUE,
  ENDDT TEXT NOT NULL,
  ISCUR TEXT DEFAULT 'N'
);

-- Zones. There are none, but events can name them.
CREATE TABLE T_ZN (ZNUID INTEGER PRIMARY KEY, NM TEXT);

-- What the server does when certain devices or doors report certain events.
CREATE TABLE T_ALMSET (
  ALMSETUID INTEGER PRIMARY KEY,
  NM TEXT,
  PRIO INTEGER,            -- priority
  SCHUID INTEGER,
  ALMTYP INTEGER,          -- T_ALMSETOBJ lists 1 devices, 2 doors, 3 zones
  ALMACTUID INTEGER        -- T_ALMACT.ALMUID
);
CREATE TABLE T_ALMSETOBJ (ALMSETUID INTEGER, OBJUID INTEGER, PRIMARY KEY (ALMSETUID, OBJUID));
CREATE TABLE T_ALMSETEVT (
  EVT INTEGER,
  ALMSETUID INTEGER,
  SUBEVT INTEGER DEFAULT 0,  -- unused
  PRIMARY KEY (EVT, ALMSETUID)
);

-- It switches a relay, sends mails, plays a sound and shows a message.
CREATE TABLE T_ALMACT (
  ALMUID INTEGER PRIMARY KEY,
  NM TEXT,
  DSCR TEXT,
  DEVUID INTEGER, RELIDX INTEGER, OUPSIGUID INTEGER,
  SMTPSETUID INTEGER,
  ALMSNDUID INTEGER,
  ALMMSGUID INTEGER
);
CREATE TABLE T_ALMEML (ALMEMLUID INTEGER PRIMARY KEY, RECIPIENT TEXT, ALMUID INTEGER);
CREATE TABLE T_ALMMSG (ALMMSGUID INTEGER PRIMARY KEY AUTOINCREMENT, NM TEXT, MSG TEXT);
CREATE TABLE T_ALMSNDSET (
  ALMSNDUID INTEGER PRIMARY KEY AUTOINCREMENT,
  NM TEXT,
  DSCR TEXT,
  MIMTYP TEXT,
  DAT BLOB,
  SZ INTEGER,              -- size
  CHS INTEGER
);
CREATE TABLE T_ALMSMTPSET (
  SMTPSETUID INTEGER PRIMARY KEY AUTOINCREMENT,
  NM TEXT,
  DSCR TEXT,
  SMTPSRVADR TEXT, SMTPSRVPT INTEGER,  -- the mail server's address and port
  SMTPUSN TEXT, SMTPPW TEXT,           -- user name, enciphered password
  SMTPSEC TEXT,                        -- N plain, S TLS, T STARTTLS
  SDR TEXT                             -- sender
);


-- Stands last: without it the schema counts as cut short.
INSERT INTO T_SYSCFG VALUES (1000, 'Schema Version', '0');
