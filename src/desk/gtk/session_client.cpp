#include "desk/gtk/session_client.h"

#include <X11/ICE/ICElib.h>
#include <X11/SM/SMlib.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <glib-unix.h>

#include "base/log.h"
#include "desk/gtk/main_thread.h"
#include "rt/threads.h"

namespace vostel::desk {
namespace {

constexpr Log log{"vostel_lib::desk"};

/// Null if it isn't installed: only desktops with a session manager need it.
void* library() {
  static auto* library = dlopen("libSM.so.6", RTLD_LAZY);
  return library;
}

/// The library's function with this name.
#define LIBSM(function) (*reinterpret_cast<decltype(&function)>(dlsym(library(), #function)))

/// Without these, the library would end the program when the session manager ends first.
void survive_errors() {
  LIBSM(IceSetIOErrorHandler)([](IceConn) {});
  LIBSM(IceSetErrorHandler)([](IceConn, Bool, int, unsigned long, int, int, IcePointer) {});
  LIBSM(SmcSetErrorHandler)([](SmcConn, Bool, int, unsigned long, int, int, SmPointer) {});
}

/// Tells the session manager the name that it shows to the user. Without a command, it can't start the
/// program again with the next session.
void introduce(SmcConn connection) {
  char name[] = SmProgram, type[] = SmARRAY8, program[] = "vostel";
  SmPropValue value{int(strlen(program)), program};
  SmProp property{name, type, 1, &value};
  auto* properties = &property;
  LIBSM(SmcSetProperties)(connection, 1, &properties);
}

}  // namespace

std::shared_ptr<SessionClient> SessionClient::connect(std::shared_ptr<MainThread> main_thread, Hooks hooks) {
  auto client = std::make_shared<SessionClient>(std::move(main_thread), std::move(hooks));
  if (getenv("SESSION_MANAGER")) boost::asio::post(rt::blocking_pool(), [client] { client->open(); });
  return client;
}

SessionClient::SessionClient(std::shared_ptr<MainThread> main_thread, Hooks hooks)
    : main_thread_(std::move(main_thread)), hooks_(std::move(hooks)) {}

SessionClient::~SessionClient() { close(); }

void SessionClient::open() {
  if (!library()) return;
  survive_errors();
  auto save = [](SmcConn connection, SmPointer self, int, Bool ends, int questions, Bool) {
    // Session managers also call this when a program has connected.
    if (!ends || questions != SmInteractStyleAny) return LIBSM(SmcSaveYourselfDone)(connection, True);
    static_cast<SessionClient*>(self)->asked_ = true;
    static_cast<SessionClient*>(self)->decide(false);
  };
  auto die = [](SmcConn, SmPointer self) { static_cast<SessionClient*>(self)->hooks_.end(); };
  auto saved = [](SmcConn, SmPointer) {};
  auto cancelled = [](SmcConn connection, SmPointer self) {
    if (std::exchange(static_cast<SessionClient*>(self)->asked_, false))
      LIBSM(SmcSaveYourselfDone)(connection, False);
  };
  SmcCallbacks callbacks{{save, this}, {die, this}, {saved, this}, {cancelled, this}};
  char* id = nullptr;
  char error[256] = "";
  connection_ = LIBSM(SmcOpenConnection)(
      nullptr, nullptr, SmProtoMajor, SmProtoMinor,
      SmcSaveYourselfProcMask | SmcDieProcMask | SmcSaveCompleteProcMask | SmcShutdownCancelledProcMask,
      &callbacks, nullptr, &id, sizeof error, error);
  free(id);
  if (!connection_) return log.warn("[Windows] The session manager can't be reached: {}", error);
  main_thread_->post([self = shared_from_this()] { self->watch(); });
}

void SessionClient::watch() {
  auto* ice = LIBSM(SmcGetIceConnection)(connection_);
  int socket = LIBSM(IceConnectionNumber)(ice);
  ::fcntl(socket, F_SETFD, FD_CLOEXEC);
  introduce(connection_);
  auto read = [](int, GIOCondition, void* data) -> gboolean {
    auto* self = static_cast<SessionClient*>(data);
    auto* ice = LIBSM(SmcGetIceConnection)(self->connection_);
    if (LIBSM(IceProcessMessages)(ice, nullptr, nullptr) == IceProcessMessagesSuccess)
      return G_SOURCE_CONTINUE;
    self->source_ = 0;
    self->close();
    return G_SOURCE_REMOVE;
  };
  source_ = g_unix_fd_add(socket, GIOCondition(G_IO_IN | G_IO_HUP | G_IO_ERR), read, this);
}

void SessionClient::close() {
  if (source_) g_source_remove(std::exchange(source_, 0));
  if (!connection_) return;
  LIBSM(IceSetShutdownNegotiation)(LIBSM(SmcGetIceConnection)(connection_), False);
  LIBSM(SmcCloseConnection)(std::exchange(connection_, nullptr), 0, nullptr);
}

void SessionClient::decide(bool may_ask) {
  hooks_.may_end(may_ask, [may_ask, main_thread = main_thread_, client = weak_from_this()](bool may_end) {
    main_thread->post([client, may_ask, may_end] {
      if (auto self = client.lock()) self->answer(may_ask, may_end);
    });
  });
}

void SessionClient::answer(bool may_ask, bool may_end) {
  if (!connection_ || !asked_) {
    // The session goes on, or its manager has ended. But the user has chosen to quit.
    if (may_ask && may_end) hooks_.end();
    return;
  }
  if (!may_end && !may_ask) {
    auto now = [](SmcConn, SmPointer self) { static_cast<SessionClient*>(self)->decide(true); };
    LIBSM(SmcInteractRequest)(connection_, SmDialogNormal, now, this);
    return;
  }
  asked_ = false;
  if (may_ask) LIBSM(SmcInteractDone)(connection_, !may_end);
  LIBSM(SmcSaveYourselfDone)(connection_, may_end);
}

}  // namespace vostel::desk
