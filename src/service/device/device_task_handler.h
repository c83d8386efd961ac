#pragma once

#include "service/device/device_request.h"

class DeviceConnectionManager;

// Turns the tasks of the device service into requests to terminals. Keeps nothing between tasks.
class DeviceTaskHandler {
 public:
  explicit DeviceTaskHandler(DeviceConnectionManager& links) : links_(links) {}

  // Sends the frames of requests that are still being built.
  DeviceCallbackRequest::Callback callback;

  // Null, or a request without frames and without a terminal to dial: the task is to be answered with the
  // code that it has.
  DeviceRequestPtr handleTask(const ServiceTaskPtr& task) const;

  // Tasks whose frames are too many to be built before the first one leaves. False: it is none of them.
  // Otherwise the callback has the request, also when it failed.
  bool handleCallbackTask(const ServiceTaskPtr& task) const;

 private:
  DeviceConnectionManager& links_;
};
