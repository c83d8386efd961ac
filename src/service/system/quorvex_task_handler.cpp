#include "service/system/quorvex_task_handler.h"

#include "common/logger.h"
#include "common/smtp_client.h"
#include "database/alarm_helper.h"
#include "database/connection_manager.h"
#include "report/report.h"
#include "service/service_manager.h"
#include "service/system/csv_tasks.h"
#include "service/system/database_tasks.h"

using namespace quorvex;
using data::AlarmAction;
using data::AlarmMessage;
using data::AlarmSmtp;
using data::OutputSignal;
using database::AlarmSettings;

namespace {

// With a dead mail server there would be ever more.
constexpr int MOST_WAITING_MAILS = 1000;

// The relay that the action switches, as the device service takes it; empty when there is none.
ptree outputOf(AlarmAction& action) {
  const std::int64_t device = action.getValueInt(AlarmAction::_DEVUID);
  if (device == 0) return {};
  if (!action.getOutputSignal().isSet(OutputSignal::_ID)) {
    log(Warning, "SYS") << "alarm action " << action.getValueInt(AlarmAction::_ID) << " switches no relay of "
                        << device << ": it has no output signal";
    return {};
  }
  ptree output, rows, result;
  output.put("output_type", 1);
  output.put("output_device_id.id", device);
  output.put("output_relay", action.getValueInt(AlarmAction::_OUPRLYIDX));
  action.getOutputSignal().save(output.put_child("output_signal_id", ptree()));
  rows.push_back({"", output});
  result.put("ActionCollection.total", 1);
  result.put_child("ActionCollection.rows", rows);
  return result;
}

// The mail server of the action's setting. Its task carries no password, so the setting is read again;
// without one of its own, the action takes the first.
AlarmSmtp smtpOf(AlarmAction& action) {
  database::Connection* const connection = database::connection();
  AlarmSmtp smtp =
      AlarmSettings<AlarmSmtp>::one(connection, action.getAlarmSmtp().getValueInt(AlarmSmtp::_ID));
  if (smtp.isSet(AlarmSmtp::_ID)) return smtp;
  const std::vector<AlarmSmtp> all = AlarmSettings<AlarmSmtp>::all(connection);
  return all.empty() ? AlarmSmtp() : all.front();
}

// Mails the message of the action to each of its recipients, which may take a minute. What fails is logged
// and holds up none of the others.
void mail(AlarmAction action) {
  const AlarmSmtp smtp = smtpOf(action);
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

}  // namespace

QuorvexTaskHandler::QuorvexTaskHandler() {
  mails_.start(1);
}

QuorvexTaskHandler::~QuorvexTaskHandler() {
  mails_.stop();
  if (waitingMails_ > 0) log(Warning, "SYS") << "alarm mails that were not sent: " << waitingMails_;
}

void QuorvexTaskHandler::handleRequest(const ServiceTaskPtr& task) {
  switch (task->command()) {
    case TASK_EXECUTE_TRIGGER_ACTION:
      executeTriggerAction(task);
      break;
    case TASK_BACKUP_DB:
      backUpDatabase(*task);
      break;
    case TASK_ENCRYPT_DB:
      encryptDatabase(*task);
      break;
    case TASK_GENERATE_REPORT:
      generateReport(*task);
      break;
    case TASK_IMPORT_USERS_FROM_CSV:
      importUsers(*task);
      break;
    case TASK_EXPORT_USERS_TO_CSV:
      exportUsers(*task);
      break;
    default:
      log(Warning, "SYS") << "command is not defined: " << task->command();
      task->setResponseCode(103);
  }
  log(Info, "DBG") << "void QuorvexTaskHandler::handleRequest(ServiceTaskPtr) - complete";
}

void QuorvexTaskHandler::executeTriggerAction(const ServiceTaskPtr& task) {
  auto action = data::fromJson<AlarmAction>(task->parameter());
  const ptree output = outputOf(action);
  if (!output.empty()) {
    post(TASK_RUN_ACTION, output);
    task->setResult(output);
  }
  if (action.getAlarmEmails().empty()) return;
  if (waitingMails_ >= MOST_WAITING_MAILS) {
    log(Error, "SYS") << "Smtp error: too many alarm mails are waiting";
    return;
  }
  ++waitingMails_;
  mails_.post([this, action] {
    --waitingMails_;
    mail(action);
  });
}

// The front web server has the files under "/report/".
void QuorvexTaskHandler::generateReport(ServiceTask& task) {
  const ptree& parameter = task.parameter();
  int count = 0;
  char** const names =
      generate_report("list", parameter.get("view", ""), parameter.get_child("data", ptree()).data(), count,
                      "report/report_config.ini", "svg");
  log(Info, "SYS") << "total-page: " << count;
  ptree result;
  result.put("FileCollection.total", count);
  ptree& rows = result.put_child("FileCollection.rows", ptree());
  for (int i = 0; i < count && names[i]; ++i) {
    ptree& file = rows.push_back({"", ptree()})->second;
    file.put("uri", std::string("/report/") + names[i]);
    file.put("type", "image/svg+xml");
  }
  free_result(names, count);
  task.setResult(std::move(result));
}
