#include "service/device/device_connection_manager.h"

#include <algorithm>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/strand.hpp>
#include <list>
#include <sstream>

#include "common/logger.h"
#include "service/device/device_connection.h"
#include "service/device/device_request.h"
#include "service/work_queue.h"

namespace asio = boost::asio;
using asio::ip::tcp;
using boost::system::error_code;

namespace {

bool isReady(const DeviceSession& session) {
  return session.link && session.link->status() == DeviceConnection::Ready;
}

}  // namespace

struct DeviceConnectionManager::Acceptor {
  // Each takes an open file. All terminals of a site may come at once.
  static constexpr std::size_t mostStrangers = 1024;

  tcp::acceptor socket;
  LinkSettings settings;
  // Were not registered when the last one came: anybody can shake hands with a made-up number.
  std::list<std::weak_ptr<DeviceConnection>> strangers = {};

  // Hangs up on the one who has been silent for longest.
  void makeRoom() {
    strangers.remove_if([](const auto& stranger) {
      const DeviceConnectionPtr link = stranger.lock();
      return !link || link->status() == DeviceConnection::Closed || link->status() == DeviceConnection::Ready;
    });
    if (strangers.size() < mostStrangers) return;
    if (const DeviceConnectionPtr oldest = strangers.front().lock()) oldest->close();
    strangers.pop_front();
  }
};

DeviceConnectionManager::DeviceConnectionManager(WorkQueue& queue, ConnectionListener& listener)
    : queue_(queue), listener_(listener) {}

DeviceConnectionManager::~DeviceConnectionManager() = default;

void DeviceConnectionManager::listen(const std::string& address, int port, const LinkSettings& settings) {
  try {
    const tcp::endpoint here(asio::ip::make_address(address), port);
    tcp::acceptor socket(queue_.context(), here.protocol());
    // A server that is started again would else fail on its own old links.
    socket.set_option(tcp::acceptor::reuse_address(true));
    error_code error;
    socket.bind(here, error);
    if (error == boost::system::errc::address_not_available) {
      log(Error, "NET") << "no terminal gets in until this board has the address " << address
                        << ", or server_addr names another";
      const int on = 1;  // it listens all the same: browsers must get in to set that right
      setsockopt(socket.native_handle(), IPPROTO_IP, IP_FREEBIND, &on, sizeof on);
      socket.bind(here, error);
    }
    if (error) throw boost::system::system_error(error);
    socket.listen();
    acceptor_.reset(new Acceptor{std::move(socket), settings});
  } catch (const std::exception& e) {
    throw std::runtime_error("failed to listen on port " + std::to_string(port) + " of " + address + ": " +
                             e.what());
  }
}

int DeviceConnectionManager::port() const {
  return acceptor_->socket.local_endpoint().port();
}

void DeviceConnectionManager::accept() {
  acceptor_->socket.async_accept(asio::make_strand(queue_.context()), [this](const error_code& error,
                                                                             tcp::socket socket) {
    if (error == asio::error::operation_aborted) return;  // stopped
    if (error) {
      log(Error, "NET") << "failed to accept a device: " << error.message();
      return queue_.postAfter(acceptor_->settings.second, [this] { accept(); });
    }
    const auto link = std::make_shared<DeviceConnection>(std::move(socket), listener_, acceptor_->settings);
    {
      const std::lock_guard<std::mutex> lock(mutex_);
      links_.insert(link);
    }
    acceptor_->makeRoom();
    acceptor_->strangers.push_back(link);
    link->start();
    accept();
  });
}

void DeviceConnectionManager::stop() {
  if (acceptor_) acceptor_->settings.turns->stop();
  acceptor_.reset();
  for (const auto& link : links_) link->hangUp();
  links_.clear();
  sessions_.clear();
}

void DeviceConnectionManager::connect(std::uint32_t device, const std::string& ip, int port,
                                      std::function<void(int code)> opened) {
  if (const DeviceConnectionPtr link = findLink(device)) {
    log(Debug, "NET") << "already has connection: " << device;
    if (link->status() >= DeviceConnection::Waiting) listener_.statusChanged(link, DeviceConnection::Ready);
    return link->whenOpened(opened);
  }
  error_code error;
  const auto address = asio::ip::make_address(ip, error);
  if (error || port < 1 || port > 65535) {
    log(Warning, "NET") << "can not connect: device=" << device << ",ip=" << ip << ",port=" << port;
    return opened(1005);
  }
  const auto link = std::make_shared<DeviceConnection>(tcp::socket(asio::make_strand(queue_.context())),
                                                       listener_, acceptor_->settings, device);
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    links_.insert(link);
  }
  link->whenOpened(opened);
  link->dial({address, static_cast<std::uint16_t>(port)});
}

void DeviceConnectionManager::connect(const quorvex::ptree& device, std::function<void(int code)> opened) {
  connect(device.get<std::uint32_t>("id", 0), device.get("lan.ip", ""), device.get("lan.device_port", 0),
          std::move(opened));
}

DeviceConnectionPtr DeviceConnectionManager::findLink(std::uint32_t device) const {
  const std::lock_guard<std::mutex> lock(mutex_);
  const auto found = std::find_if(links_.begin(), links_.end(), [device](const auto& link) {
    return device != 0 && link->id() == device && link->status() != DeviceConnection::Closed;
  });
  return found == links_.end() ? nullptr : *found;
}

void DeviceConnectionManager::sendRequest(DeviceRequest& request) {
  for (const packet_ptr& frame : request.requestPackets()) send(request, frame);
}

void DeviceConnectionManager::send(DeviceRequest& request, const packet_ptr& frame) {
  const DeviceSession session = findSession(frame->getUInt32(QX2_DEVICE));
  // Who is about to be accepted is sent all that he lacks right after that. Until then he refuses nothing.
  const bool early =
      request.records == Records::Sent && session.link && session.link->status() == DeviceConnection::Waiting;
  if (!session.link || early) return request.refused(frame, NotConnected);
  const SendingPtr sending = request.sendingOver(frame, session.link);
  if (!session.link->send(frame, sending))
    request.refused(frame, session.link->status() == DeviceConnection::Closed ? NotConnected : NotAccepted);
}

// Sessions

bool DeviceConnectionManager::addSession(const DeviceConnectionPtr& link) {
  DeviceConnectionPtr first;
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    DeviceSession& session = sessions_[link->id()];
    const bool taken = session.link && session.master == 0 && session.link != link &&
                       session.link->status() != DeviceConnection::Closed;
    if (!taken)
      session = {0, link};
    else
      first = session.link;
  }
  if (!first) return true;
  log(Warning, "NET") << "duplicated connection: device=" << link->id();
  // If the first link is dead, it goes now, and the terminal's next attempt succeeds. If the newest link won,
  // two terminals with one id would throw each other out for ever.
  first->checkAlive();
  link->close();
  return false;
}

std::vector<std::uint32_t> DeviceConnectionManager::removeLink(const DeviceConnectionPtr& link) {
  const std::lock_guard<std::mutex> lock(mutex_);
  links_.erase(link);
  std::vector<std::uint32_t> gone;
  for (auto session = sessions_.begin(); session != sessions_.end();) {
    if (session->second.link != link) {
      ++session;
      continue;
    }
    gone.insert(session->second.master == 0 ? gone.begin() : gone.end(), session->first);
    session = sessions_.erase(session);
  }
  return gone;
}

bool DeviceConnectionManager::addRs485Session(std::uint32_t slave, std::uint32_t master) {
  const std::lock_guard<std::mutex> lock(mutex_);
  const auto found = sessions_.find(master);
  if (found == sessions_.end() || found->second.master != 0) return false;
  const DeviceConnectionPtr link = found->second.link;
  DeviceSession& session = sessions_[slave];
  // The master may be back before its last link has gone.
  if (session.link && session.link->status() != DeviceConnection::Closed) return false;
  session = {master, link};
  return true;
}

bool DeviceConnectionManager::removeRs485Session(std::uint32_t slave) {
  const std::lock_guard<std::mutex> lock(mutex_);
  const auto found = sessions_.find(slave);
  if (found == sessions_.end() || found->second.master == 0) return false;
  sessions_.erase(found);
  return true;
}

std::vector<std::uint32_t> DeviceConnectionManager::removeSlaves(std::uint32_t master) {
  const std::lock_guard<std::mutex> lock(mutex_);
  std::vector<std::uint32_t> gone;
  for (auto session = sessions_.begin(); session != sessions_.end();) {
    if (session->second.master == master) {
      gone.push_back(session->first);
      session = sessions_.erase(session);
    } else {
      ++session;
    }
  }
  return gone;
}

DeviceSession DeviceConnectionManager::findSession(std::uint32_t device) const {
  const std::lock_guard<std::mutex> lock(mutex_);
  const auto found = sessions_.find(device);
  return found == sessions_.end() ? DeviceSession() : found->second;
}

std::vector<DeviceSession> DeviceConnectionManager::directSessions() const {
  const std::lock_guard<std::mutex> lock(mutex_);
  std::vector<DeviceSession> direct;
  for (const auto& [device, session] : sessions_)
    if (session.master == 0) direct.push_back(session);
  return direct;
}

std::vector<std::uint32_t> DeviceConnectionManager::getConnectedDevices() const {
  std::vector<std::uint32_t> devices;
  for (const DeviceSession& session : directSessions())
    if (isReady(session)) devices.push_back(session.link->id());
  return devices;
}

bool DeviceConnectionManager::isReachable(std::uint32_t device) const {
  return isReady(findSession(device));
}

bool DeviceConnectionManager::isConnectedDevice(std::uint32_t device) const {
  const DeviceSession session = findSession(device);
  return isReady(session) && session.master == 0;
}

quorvex::ptree DeviceConnectionManager::getDevices(int status) const {
  quorvex::ptree rows;
  for (const DeviceSession& session : directSessions()) {
    const DeviceConnection& link = *session.link;
    if (link.status() != status) continue;
    quorvex::ptree& row = rows.push_back({"", {}})->second;
    row.put("id", link.id());
    row.put("device_type_id.id", link.type());
    row.put("connection.status", status);
    row.put("lan.ip", link.ip());
    row.put("lan.connection_mode", link.dialled() ? 0 : 1);
  }
  quorvex::ptree devices;
  devices.put("DeviceCollection.total", rows.size());
  devices.put_child("DeviceCollection.rows", rows);
  return devices;
}

std::string DeviceConnectionManager::dump() const {
  std::ostringstream text;
  const std::lock_guard<std::mutex> lock(mutex_);
  for (const auto& [device, session] : sessions_) {
    text << device;
    if (session.master != 0) text << " over " << session.master;
    text << " ";
  }
  return text.str();
}
