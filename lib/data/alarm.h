#pragma once

#include "data/event.h"
#include "data/output_signal.h"
#include "data/schedule.h"

namespace quorvex::data {

class Device;
class Door;

// A mail server.
class AlarmSmtp : public EntityOf<AlarmSmtp> {
 public:
  enum : int {
    _ID,
    _NM,
    _DSCR,
    _SMTPSRVADR,
    _SMTPSRVPT,
    _SMTPUSN,
    _SMTPPW,   // taken from JSON, never written into it
    _SMTPSEC,  // 0 none, 1 TLS, 2 STARTTLS
    _SENDER
  };
  static const Fields& fields();
};

class AlarmMessage : public EntityOf<AlarmMessage> {
 public:
  enum : int { _ID, _NM, _MSG };
  static const Fields& fields();
};

class AlarmSound : public EntityOf<AlarmSound> {
 public:
  enum : int {
    _ID,
    _NM,
    _DSCR,
    _MIMTYP,
    _DAT,
    _SZ,
    _CHKSUM  // the sum of its bytes
  };
  static const Fields& fields();
};

// A recipient of an alarm action's mails.
class AlarmEmail : public EntityOf<AlarmEmail> {
 public:
  enum : int { _ID, _REC, _ALM_ID };
  static const Fields& fields();
};

// What happens on an alarm: a relay of a device is switched, mails are sent, browsers play a sound and show a
// message.
class AlarmAction : public EntityOf<AlarmAction> {
 public:
  enum : int {
    _ID,
    _NM,
    _DSCR,
    _OUPSIGUID,
    _DEVUID,
    _OUPRLYIDX,
    _RECEIPIENTS,
    _SMTPSETUID,
    _SNDUID,
    _DISMSG
  };
  static const Fields& fields();

  OutputSignal& getOutputSignal() { return outputSignal_; }
  std::vector<std::string>& getAlarmEmails() { return emails_; }
  AlarmSmtp& getAlarmSmtp() { return smtp_; }
  AlarmSound& getAlarmSound() { return sound_; }
  AlarmMessage& getAlarmDisplayMessage() { return message_; }

 protected:
  void check(int index) override;
  bool written(int index) const override;

 private:
  OutputSignal outputSignal_;
  std::vector<std::string> emails_;
  AlarmSmtp smtp_;
  AlarmSound sound_;
  AlarmMessage message_;
};

// The events of certain devices or doors that set off an action while the schedule allows it. Browsers know
// it as "TriggerAction".
class AlarmSet : public EntityOf<AlarmSet> {
 public:
  enum : int {
    _ID,
    _NM,
    _PRIO,
    _SCHUID,
    _ALMTYP,  // 0 the server itself, 1 devices, 2 doors, 3 zones
    _ALMACTUID,
    _TRIGGER_DEVICE,
    _TRIGGER_DOOR,
    _TRIGGER_EVENT
  };
  static const Fields& fields();

  Schedule& getSchedule() { return schedule_; }
  AlarmAction& getAlarmAction() { return action_; }
  std::vector<std::shared_ptr<Device>>& getDevices() { return devices_; }
  std::vector<std::shared_ptr<Door>>& getDoors() { return doors_; }
  std::vector<EventType>& getEvents() { return events_; }

 private:
  Schedule schedule_;
  AlarmAction action_;
  std::vector<std::shared_ptr<Device>> devices_;
  std::vector<std::shared_ptr<Door>> doors_;
  std::vector<EventType> events_;
};
using AlarmSetPtr = std::shared_ptr<AlarmSet>;

}  // namespace quorvex::data
