#include "desk/gtk/session_client.h"

#include <X11/ICE/ICElib.h>
#include <X11/SM/SMlib.h>
#include <glib.h>
#include <gtest/gtest.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <thread>

#include "desk/gtk/main_thread.h"

namespace vostel::desk {
namespace {

bool cancels = false;  ///< the session manager stops the logout while the program asks the user, and ends

/// Asks a program whether the session may end, until it agrees. Then tells it that the session ends.
Status manage(SmsConn, SmPointer, unsigned long* mask, SmsCallbacks* callbacks, char**) {
  static auto ask = [](SmsConn program) {
    SmsSaveYourself(program, SmSaveBoth, True, SmInteractStyleAny, False);
  };
  *mask = SmsRegisterClientProcMask | SmsInteractRequestProcMask | SmsInteractDoneProcMask |
          SmsSaveYourselfRequestProcMask | SmsSaveYourselfP2RequestProcMask | SmsSaveYourselfDoneProcMask |
          SmsCloseConnectionProcMask | SmsSetPropertiesProcMask | SmsDeletePropertiesProcMask |
          SmsGetPropertiesProcMask;
  *callbacks = {};
  callbacks->register_client.callback = [](SmsConn program, SmPointer, char*) -> Status {
    char id[] = "1";
    SmsRegisterClientReply(program, id);
    ask(program);
    return True;
  };
  callbacks->interact_request.callback = [](SmsConn program, SmPointer, int) {
    SmsInteract(program);
    if (cancels) SmsShutdownCancelled(program);
  };
  callbacks->interact_done.callback = [](SmsConn program, SmPointer, Bool cancelled) {
    if (cancelled) SmsShutdownCancelled(program);
  };
  callbacks->save_yourself_done.callback = [](SmsConn program, SmPointer, Bool agreed) {
    if (cancels) _exit(0);
    agreed ? SmsDie(program) : ask(program);
  };
  callbacks->set_properties.callback = [](SmsConn, SmPointer, int, SmProp**) {};
  callbacks->close_connection.callback = [](SmsConn, SmPointer, int, char**) { _exit(0); };
  return True;
}

/// Runs a session manager for one program, and writes its address to a pipe.
[[noreturn]] void run_manager(int pipe) {
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  auto allow = [](char*) -> Bool { return True; };
  char error[256];
  int count = 0;
  IceListenObj* sockets = nullptr;
  if (!SmsInitialize("test", "1", manage, nullptr, allow, sizeof error, error) ||
      !IceListenForConnections(&count, &sockets, sizeof error, error))
    _exit(1);
  std::string address;
  auto is_local = [&](IceListenObj socket) {
    address = IceGetListenConnectionString(socket);
    return address.starts_with("unix");
  };
  auto* socket = std::find_if(sockets, sockets + count, is_local);
  if (socket == sockets + count) _exit(1);
  IceSetHostBasedAuthProc(*socket, allow);
  if (::write(pipe, address.data(), address.size()) < 0) _exit(1);
  ::close(pipe);
  IceAcceptStatus status;
  auto program = IceAcceptConnection(*socket, &status);
  while (IceProcessMessages(program, nullptr, nullptr) == IceProcessMessagesSuccess);
  _exit(1);
}

/// Starts a session manager for this program.
pid_t start_manager() {
  int pipe[2];
  EXPECT_EQ(::pipe(pipe), 0);
  auto manager = ::fork();
  if (manager == 0) run_manager(pipe[1]);
  ::close(pipe[1]);
  char address[256] = "";
  EXPECT_GT(::read(pipe[0], address, sizeof address - 1), 0);
  ::close(pipe[0]);
  ::setenv("SESSION_MANAGER", address, true);
  return manager;
}

TEST(SessionClient, LetsTheSessionEndOnceTheUserAgrees) {
  auto manager = start_manager();
  auto* loop = g_main_loop_new(nullptr, false);
  int questions = 0;
  auto client = SessionClient::connect(
      std::make_shared<MainThread>(),
      {.may_end = [&](bool may_ask, auto answer) { answer(may_ask && ++questions == 3); },
       .end = [&] { g_main_loop_quit(loop); }});
  g_main_loop_run(loop);
  EXPECT_EQ(questions, 3);
  client.reset();
  int status = 0;
  ::waitpid(manager, &status, 0);
  EXPECT_EQ(status, 0) << "the client hasn't closed its connection";
  g_main_loop_unref(loop);
  ::unsetenv("SESSION_MANAGER");
}

TEST(SessionClient, EndsTheProgramIfTheUserAgreesAfterTheLogoutWasCancelled) {
  cancels = true;
  auto manager = start_manager();
  auto* loop = g_main_loop_new(nullptr, false);
  std::thread user;
  auto may_end = [&](bool may_ask, auto answer) {
    if (!may_ask) return answer(false);
    user = std::thread([=] {
      ::waitpid(manager, nullptr, 0);
      answer(true);
    });
  };
  auto client = SessionClient::connect(std::make_shared<MainThread>(),
                                       {.may_end = may_end, .end = [&] { g_main_loop_quit(loop); }});
  g_main_loop_run(loop);
  user.join();
  client.reset();
  g_main_loop_unref(loop);
  ::unsetenv("SESSION_MANAGER");
  cancels = false;
}

}  // namespace
}  // namespace vostel::desk
