#include "service/system/quorvex_task_handler.h"

#include "common/logger.h"
#include "report/report.h"
#include "service/service_manager.h"
#include "service/system/csv_tasks.h"
#include "service/system/database_tasks.h"

using namespace quorvex;
using data::AlarmAction;
using data::OutputSignal;

namespace {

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

}  // namespace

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
  mails_.send(action);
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
