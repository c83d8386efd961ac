#include "service/system/alarm_mails.h"

#include "common/logger.h"
#include "database/alarm_helper.h"
#include "database/connection_manager.h"

using namespace quorvex;
using data::AlarmAction;
using data::AlarmMessage;
using data::AlarmSmtp;
using database::AlarmSettings;

namespace {

// With a dead mail server there would be ever more.
constexpr int MOST_WAITING_MAILS = 1000;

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

}  // namespace

AlarmMails::AlarmMails(Pauses pauses) : pauses_(std::move(pauses)) {
  queue_.start(1);
}

AlarmMails::~AlarmMails() {
  queue_.stop();
  if (waiting_ > 0) log(Warning, "SYS") << "alarm mails that were not sent: " << waiting_;
}

void AlarmMails::send(AlarmAction& action) {
  if (action.getAlarmEmails().empty()) return;
  const AlarmSmtp smtp = smtpOf(action);
  if (!smtp.isSet(AlarmSmtp::_ID)) {
    log(Warning, "SYS") << "no smtp server exists";
    return;
  }
  AlarmMessage& message = action.getAlarmDisplayMessage();
  std::string subject = message.getValueString(AlarmMessage::_NM);
  if (subject.empty()) subject = action.getValueString(AlarmAction::_NM);
  if (subject.empty()) subject = "Alarm";
  Delivery delivery;
  delivery.server = {smtp.getValueString(AlarmSmtp::_SMTPSRVADR),
                     static_cast<SmtpServer::Security>(smtp.getValueInt(AlarmSmtp::_SMTPSEC)),
                     static_cast<int>(smtp.getValueInt(AlarmSmtp::_SMTPSRVPT)),
                     smtp.getValueString(AlarmSmtp::_SMTPUSN), smtp.getValueString(AlarmSmtp::_SMTPPW)};
  for (const std::string& recipient : action.getAlarmEmails()) {
    try {
      delivery.mails.emplace_back(smtp.getValueString(AlarmSmtp::_SENDER), recipient, subject,
                                  message.getValueString(AlarmMessage::_MSG));
    } catch (const std::exception& e) {
      log(Error, "SYS") << "Smtp error: " << recipient << ": " << e.what();
    }
  }
  post(std::move(delivery), {});
}

void AlarmMails::post(Delivery delivery, std::chrono::milliseconds pause) {
  if (waiting_ >= MOST_WAITING_MAILS) {
    log(Error, "SYS") << "Smtp error: too many alarm mails are waiting";
    return;
  }
  ++waiting_;
  queue_.postAfter(pause, [this, delivery = std::move(delivery)] {
    --waiting_;
    deliver(delivery);
  });
}

void AlarmMails::deliver(Delivery delivery) {
  const std::vector<Mail> mails = std::move(delivery.mails);
  delivery.mails.clear();
  const auto fail = [&](const Mail& mail, const std::exception& e) {
    const auto* const refusal = dynamic_cast<const SmtpRefusal*>(&e);
    const bool again = refusal && refusal->temporary && delivery.tries < pauses_.size();
    log(again ? Warning : Error, "SYS")
        << "Smtp error: " << mail.recipient << ": " << e.what() << (again ? "; tried again later" : "");
    if (again) delivery.mails.push_back(mail);
  };

  std::unique_ptr<SmtpClient> client;
  for (std::size_t i = 0; i < mails.size(); ++i) {
    try {
      if (client && !client->isReady()) client.reset();
      if (!client) client = std::make_unique<SmtpClient>(delivery.server);
      client->send(mails[i]);
    } catch (const std::exception& e) {
      fail(mails[i], e);
      while (!client && ++i < mails.size()) fail(mails[i], e);  // without a link all fare alike
    }
  }
  client.reset();

  if (delivery.mails.empty()) return;
  const auto pause = pauses_[delivery.tries++];
  post(std::move(delivery), pause);
}
