/*
 * Checks how sessions hold their ids: a reservation blocks the id, opening it lets the session be
 * found by id and type, and the id is free again once the reservation is gone. A change of account
 * closes open sessions and makes reservations from before useless. The tests get `Sessions` from
 * the current scope of `keys`, which begin_session replaces.
 */
#include "sessions/session.h"

#include "account/key_manager.h"
#include "support/command_test.h"
#include "support/must.h"

namespace vostel::sessions {
namespace {

// Two types, to show that find() gives nothing for an id whose session has the other type.
struct Shell : Session {};
struct Files : Session {};

class SessionPlaces : public test::CommandTest {
 protected:
  SessionPlaces() {
    keys.make_states_with([](account::Scope& scope) { scope.make<Sessions>(scope); });
  }
  account::KeyManagerState keys{context.get_executor()};
};

TEST_F(SessionPlaces, ReserveAnIdUntilTheSessionsLastEvent) {
  auto scope = keys.scope();
  auto& sessions = scope->get<Sessions>();
  {
    auto reserved = test::must(sessions.reserve("s1"));
    EXPECT_EQ(sessions.reserve("s1").error().text, "SSH session 's1' is already open.");
    EXPECT_FALSE(sessions.find<Shell>("s1")) << "it isn't open yet";
    auto shell = std::make_shared<Shell>();
    test::must(reserved.open(shell));
    EXPECT_EQ(sessions.find<Shell>("s1"), shell);
    EXPECT_FALSE(sessions.find<Files>("s1"));
    EXPECT_EQ(sessions.all<Shell>().size(), 1);
    shell->close();
    EXPECT_FALSE(sessions.find<Shell>("s1"));
    EXPECT_FALSE(sessions.reserve("s1")) << "its last events are still to come";
  }
  EXPECT_TRUE(sessions.reserve("s1"));
}

TEST_F(SessionPlaces, CantBeOpenedAfterTheAccountHasChanged) {
  auto scope = keys.scope();
  auto reserved = test::must(scope->get<Sessions>().reserve("s1")),
       late = test::must(scope->get<Sessions>().reserve("s2"));
  auto shell = std::make_shared<Shell>();
  test::must(reserved.open(shell));
  keys.begin_session({"u1", crypto::Key32::random(), 1, {}});
  EXPECT_FALSE(shell->is_open());
  EXPECT_FALSE(late.open(std::make_shared<Shell>()));
  // The new scope starts without ids, though `reserved` still holds "s1" in the old one.
  EXPECT_TRUE(keys.scope()->get<Sessions>().reserve("s1"));
}

}  // namespace
}  // namespace vostel::sessions
