#include "rest/device_search_handler.h"

#include "rest/resource.h"

void DeviceSearchHandler::assignMapper() {
  using rest::postTask;
  assign("/api/devices/udp_search", postTask(TASK_UDP_DISCOVER));
  assign("/api/devices/udp_reset", postTask(TASK_UDP_RESET));
  assign("/api/devices/udp_get", postTask(TASK_UDP_GET_CONFIG));
  assign("/api/devices/udp_put", postTask(TASK_UDP_SET_CONFIG));
  assign("/api/devices/tcp_search", postTask(TASK_TCP_DISCOVER));
  assign("/api/devices/discover", postTask(TASK_DISCOVER_DEVICES));
}
