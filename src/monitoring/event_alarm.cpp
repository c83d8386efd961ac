#include "monitoring/event_alarm.h"

#include "common/logger.h"
#include "common/smtp_client.h"

namespace monitoring {

using namespace quorvex;
using data::AlarmAction;
using data::AlarmMessage;
using data::AlarmSmtp;

void EventAlarm::executeAction(AlarmAction& action) {
  AlarmSmtp& smtp = action.getAlarmSmtp();
  if (!smtp.isSet(AlarmSmtp::_ID)) {
    log(Warning, "SYS") << "no smtp server exists";
    return;
  }
  AlarmMessage& message = action.getAlarmDisplayMessage();
  std::string subject = message.getValueString(AlarmMessage::_NM);
  if (subject.empty()) subject = action.getValueString(AlarmAction::_NM);
  if (subject.empty()) subject = "Alarm";
  try {
    SmtpClient client({smtp.getValueString(AlarmSmtp::_SMTPSRVADR),
                       static_cast<SmtpServer::Security>(smtp.getValueInt(AlarmSmtp::_SMTPSEC)),
                       static_cast<int>(smtp.getValueInt(AlarmSmtp::_SMTPSRVPT)),
                       smtp.getValueString(AlarmSmtp::_SMTPUSN), smtp.getValueString(AlarmSmtp::_SMTPPW)});
    for (const std::string& recipient : action.getAlarmEmails()) {
      try {
        client.send(smtp.getValueString(AlarmSmtp::_SENDER), recipient, subject,
                    message.getValueString(AlarmMessage::_MSG));
      } catch (const std::exception& e) {
        log(Error, "SYS") << "Smtp error: " << recipient << ": " << e.what();
      }
    }
  } catch (const std::exception& e) {
    log(Error, "SYS") << "Smtp error: " << e.what();
  }
}

}  // namespace monitoring
