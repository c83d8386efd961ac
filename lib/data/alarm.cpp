#include "data/alarm.h"

#include <algorithm>

#include "data/device.h"
#include "data/door.h"

namespace quorvex::data {

const Fields& AlarmSmtp::fields() {
  static const Fields fields{{_ID, "SMTPSETUID", Int32, "id", Short},
                             {_NM, "NM", Text, "name", Short},
                             {_DSCR, "DSCR", Text, "description"},
                             {_SMTPSRVADR, "SMTPSRVADR", Text, "smtp_server_addr"},
                             {_SMTPSRVPT, "SMTPSRVPT", Int32, "smtp_server_port"},
                             {_SMTPUSN, "SMTPUSN", Text, "smtp_username"},
                             {_SMTPPW, "SMTPPW", Text, "smtp_password", NoSave},
                             {_SMTPSEC, "SMTPSEC", Code, "smtp_security", 0, codes({"N", "S", "T"}, 0, true)},
                             {_SENDER, "SDR", Text, "smtp_sender"}};
  return fields;
}

const Fields& AlarmMessage::fields() {
  static const Fields fields{{_ID, "ALMMSGUID", Int32, "id", Short | Always},
                             {_NM, "NM", Text, "name", Short | Always},
                             {_MSG, "MSG", Text, "message"}};
  return fields;
}

const Fields& AlarmSound::fields() {
  static const Fields fields{{_ID, "ALMSNDUID", Int32, "id", Short}, {_NM, "NM", Text, "name", Short},
                             {_DSCR, "DSCR", Text, "description"},   {_MIMTYP, "MIMTYP", Text, "mime_type"},
                             {_DAT, "DAT", Base64, "data"},          {_SZ, "SZ", Int32, "size"},
                             {_CHKSUM, "CHS", Int32, "checksum"}};
  return fields;
}

const Fields& AlarmEmail::fields() {
  static const Fields fields{{_ID, "ALMEMLUID", Int32, "id", Short},
                             {_REC, "RECIPIENT", Text, "receipient"},
                             {_ALM_ID, "ALMUID", Int32, "alarm_id"}};
  return fields;
}

const Fields& AlarmAction::fields() {
  static const Fields fields{
      {_ID, "ALMUID", Int32, "id", Short},
      {_NM, "NM", Text, "name", Short},
      {_DSCR, "DSCR", Text, "description"},
      {_DEVUID, "DEVUID", UInt32, "device_action_id.device_id.id"},
      {_OUPRLYIDX, "RELIDX", Int32, "device_action_id.relay_index"},
      {_OUPSIGUID, "OUPSIGUID", Reference, "device_action_id.relay_signal_id", 0,
       part<&AlarmAction::outputSignal_>(OutputSignal::_ID)},
      {_RECEIPIENTS, "", Relation, "email_action_id.receipients", 0, part<&AlarmAction::emails_>()},
      {_SMTPSETUID, "SMTPSETUID", Reference, "smtp_id", 0, part<&AlarmAction::smtp_>(AlarmSmtp::_ID)},
      {_SNDUID, "ALMSNDUID", Reference, "alarm_sound", 0, part<&AlarmAction::sound_>(AlarmSound::_ID)},
      {_DISMSG, "ALMMSGUID", Reference, "alarm_display_message", Always, part<&AlarmAction::message_>()}};
  return fields;
}

void AlarmAction::check(int index) {
  if (index == _RECEIPIENTS) emails_.erase(std::remove(emails_.begin(), emails_.end(), ""), emails_.end());
}

bool AlarmAction::written(int index) const {
  switch (index) {
    case _DEVUID:
    case _OUPRLYIDX:
    case _OUPSIGUID:
      return getValueInt(_DEVUID) > 0;
    case _DISMSG:  // either the one that was chosen or the text of an event alone
      return message_.isSet(AlarmMessage::_ID) || message_.isSet(AlarmMessage::_MSG);
    default:
      return true;
  }
}

const Fields& AlarmSet::fields() {
  static const Fields fields{
      {_ID, "ALMSETUID", Int32, "id", Short},
      {_NM, "NM", Text, "name", Short},
      {_PRIO, "PRIO", Int32, "priority", Short},
      {_ALMTYP, "ALMTYP", Int32, "trigger.source_type", Short},
      {_SCHUID, "SCHUID", Reference, "schedule_id", Short, part<&AlarmSet::schedule_>(Schedule::_ID)},
      {_ALMACTUID, "ALMACTUID", Reference, "action", Short, part<&AlarmSet::action_>(AlarmAction::_ID)},
      {_TRIGGER_DEVICE, "", Relation, "trigger.devices", 0, part<&AlarmSet::devices_>()},
      {_TRIGGER_DOOR, "", Relation, "trigger.doors", 0, part<&AlarmSet::doors_>()},
      {_TRIGGER_EVENT, "", Relation, "trigger.event_types", 0, part<&AlarmSet::events_>()}};
  return fields;
}

}  // namespace quorvex::data
