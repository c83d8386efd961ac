#pragma once

#include <memory>

#include "service/work_queue.h"

// Work that is done one after another, on whichever thread of the queue is free.
class WorkLane {
 public:
  explicit WorkLane(WorkQueue& queue);
  ~WorkLane();

  void post(WorkQueue::Work work);

 private:
  struct Strand;
  const std::unique_ptr<Strand> strand_;
};
