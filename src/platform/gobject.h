#pragma once

#include <glib-object.h>

#include <memory>

namespace vostel::platform {

struct Unref {
  void operator()(void* object) const { g_object_unref(object); }
};

/// Owns a reference to an object of GLib, GTK and the libraries around them.
template <class T>
using GObjectRef = std::unique_ptr<T, Unref>;

}  // namespace vostel::platform
