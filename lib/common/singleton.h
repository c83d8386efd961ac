#pragma once

#include <memory>
#include <mutex>

namespace quorvex::common {

// Base of the process-wide objects: the first accessor runs create() through the once flag, and the object is
// never destroyed, because threads may still use it while the process ends. When create() throws, the next
// accessor tries again.
template <class T>
class Singleton {
 public:
  Singleton() = default;
  virtual ~Singleton() = default;
  Singleton(const Singleton&) = delete;
  Singleton& operator=(const Singleton&) = delete;

  static T* get() {
    std::call_once(onceFlag, create);
    return instance.get();
  }

 protected:
  static void create() {
    instance = std::shared_ptr<T>(new T, [](T*) {});
  }

  static inline std::shared_ptr<T> instance;
  static inline std::once_flag onceFlag;
};

}  // namespace quorvex::common
