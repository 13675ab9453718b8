/*
 * Checks how answer_mcp turns an HTTP request into a response, and the list of tools, all without
 * a network. The helper send builds the request and runs answer_mcp to its end, with one callback
 * that echoes a tool's name and arguments and another that notes cancelled ids. legacy and modern
 * wrap it for the protocol's two generations: the first sends a bare JSON-RPC request, the second
 * adds the version and capabilities to its metadata and repeats version and method in headers.
 */
#include "agents/mcp/mcp.h"

#include <gmock/gmock.h>

#include "agents/mcp/catalogue.h"
#include "base/encoding.h"
#include "rt/threads.h"

namespace vostel::agents {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;

// Shared by the whole program and never cleared, so the test that compares it relies on no other
// test passing on an id.
std::vector<std::string> cancelled;

Task<ToolResult> repeat(std::string, std::string name, json::object arguments) {
  co_return ToolResult{name + " " + json::serialize(arguments), name == "bad"};
}

HttpAnswer send(std::string body, std::vector<std::pair<std::string, std::string>> fields = {},
                std::string method = "POST") {
  // Refers to the parameter body, which lives until rt::run has finished the answer.
  auto read_body = [&]() -> Task<std::optional<std::string>> { co_return body; };
  return rt::run(answer_mcp({{method, "/mcp", std::move(fields)}, read_body},
                            {repeat, [](std::string id) { cancelled.push_back(std::move(id)); }}));
}

/// Sends a request of the generation that begins with "initialize", and returns its "result" or "error".
json::value legacy(std::string method, json::object parameters = {}) {
  auto answer = send(json::serialize(
      json::object{{"jsonrpc", "2.0"}, {"id", "a"}, {"method", method}, {"params", std::move(parameters)}}));
  EXPECT_EQ(answer.status, 200);
  auto message = json::parse(answer.body).as_object();
  EXPECT_EQ(message["id"], "a");
  return message.contains("error") ? message["error"] : message["result"];
}

struct Modern {
  unsigned status;
  json::object content;
};
Modern modern(std::string method, json::object parameters = {},
              std::vector<std::pair<std::string, std::string>> fields = {}) {
  parameters["_meta"] = {{"io.modelcontextprotocol/protocolVersion", "2026-07-28"},
                         {"io.modelcontextprotocol/clientCapabilities", json::object()}};
  fields.emplace_back("mcp-protocol-version", "2026-07-28");
  fields.emplace_back("mcp-method", method);
  auto answer =
      send(json::serialize(json::object{
               {"jsonrpc", "2.0"}, {"id", 7}, {"method", method}, {"params", std::move(parameters)}}),
           std::move(fields));
  auto message = json::parse(answer.body).as_object();
  EXPECT_EQ(message["id"], 7);
  return {answer.status, (message.contains("error") ? message["error"] : message["result"]).as_object()};
}

TEST(Mcp, NegotiatesTheVersionOnInitialize) {
  // The first two versions are returned as asked. The others get 2025-11-25, even 2026-07-28,
  // which belongs to the generation whose requests name their version themselves.
  for (auto [asked, given] : std::initializer_list<std::pair<std::string_view, std::string_view>>{
           {"2024-11-05", "2024-11-05"},
           {"2025-06-18", "2025-06-18"},
           {"2026-07-28", "2025-11-25"},
           {"2025-01-01", "2025-11-25"},
           {"2030-01-01", "2025-11-25"},
       })
    EXPECT_EQ(legacy("initialize", {{"protocolVersion", asked}}).at("protocolVersion").as_string(), given);
  auto answer = legacy("initialize");
  EXPECT_EQ(answer.at("serverInfo"), json::parse(R"({"name":"vostel","version":"0.6.0"})"));
  EXPECT_EQ(answer.at("capabilities"), json::parse(R"({"tools":{}})"));
  // Only the length is compared, so a change to the text that alters it must be repeated here.
  EXPECT_EQ(answer.at("instructions").as_string().size(), 616);
}

TEST(Mcp, AnswersEveryMethod) {
  EXPECT_EQ(legacy("ping"), json::object());
  EXPECT_EQ(legacy("prompts/list"), json::parse(R"({"prompts":[]})"));
  EXPECT_EQ(legacy("completion/complete"), json::parse(R"({"completion":{"values":[]}})"));
  // The status stays 200 in this generation, as legacy expects; the newer one answers an unknown
  // method with 404, as the ping below shows.
  for (std::string method :
       {"logging/setLevel", "prompts/get", "resources/read", "tasks/get", "skills/list", "x"})
    EXPECT_EQ(legacy(method), (json::object{{"code", -32601}, {"message", method}}));
  // The single field leaves no room for a cursor to a next page.
  EXPECT_EQ(legacy("tools/list", {{"cursor", "x"}}).as_object().size(), 1);
  EXPECT_EQ(legacy("tools/call", {{"name", "good"}, {"arguments", nullptr}}),
            legacy("tools/call", {{"name", "good"}}));
  EXPECT_EQ(legacy("tools/call", {{"name", "good"}, {"arguments", {{"a", 1}}}}),
            json::parse(R"({"content":[{"type":"text","text":"good {\"a\":1}"}],"isError":false})"));
  EXPECT_EQ(legacy("tools/call", {{"name", "bad"}}).at("isError"), true);

  auto ping = modern("ping");
  EXPECT_EQ(ping.status, 404);
  EXPECT_EQ(ping.content["message"], "ping");
  auto list = modern("tools/list").content;
  EXPECT_EQ(list["resultType"], "complete");
  EXPECT_EQ(list["ttlMs"], 0);
  EXPECT_EQ(list["cacheScope"], "private");
  auto discovered = modern("server/discover").content;
  EXPECT_EQ(discovered["supportedVersions"].as_array().size(), 5);
  EXPECT_EQ(discovered["_meta"].at("io.modelcontextprotocol/serverInfo").at("name"), "vostel");
}

TEST(Mcp, PassesOnWhichCallIsCancelled) {
  // Each part completes the JSON text begun below. Only the first names a cancelled request, and
  // its number 7 reaches the callback as text. The second has no id, and the third is another
  // notification, whose id 8 must be left alone. All three get 202.
  for (std::string_view rest : {R"(cancelled","params":{"requestId":7}})", R"(cancelled"})",
                                R"(progress","params":{"requestId":8}})"})
    EXPECT_EQ(send(R"({"jsonrpc":"2.0","method":"notifications/)" + std::string(rest)).status, 202);
  EXPECT_THAT(cancelled, ElementsAre("7"));
}

TEST(Mcp, ChecksHeadersAndMetadataOfModernRequests) {
  auto called = [](std::string header) {
    return modern("tools/call", {{"name", "Ä"}}, {{"Mcp-Name", std::move(header)}});
  };
  // A letter outside ASCII comes in Base64: the UTF-8 bytes C3 84 give "=?base64?w4Q=?=". After
  // decoding, the header must equal the name in the body.
  EXPECT_EQ(called("=?base64?" + to_base64(as_bytes("Ä")) + "?=").status, 200);
  EXPECT_EQ(called("other").content["code"], -32020);
  EXPECT_EQ(called("other").status, 400);

  // No header is sent here, so the metadata alone marks the request as one of the newer
  // generation.
  auto error_of = [](std::string_view meta) {
    auto answer = send(R"({"jsonrpc":"2.0","id":1,"method":"tools/list","params":{"_meta":)" +
                       std::string(meta) + "}}");
    EXPECT_EQ(answer.status, 400);
    return json::parse(answer.body).at("error");
  };
  auto incomplete = error_of(R"({"io.modelcontextprotocol/protocolVersion":"2026-07-28"})");
  EXPECT_EQ(incomplete.at("code"), -32602);
  EXPECT_THAT(std::string(incomplete.at("message").as_string()),
              EndsWith(": io.modelcontextprotocol/clientCapabilities"));
  // The capabilities are missing here too, but the version is judged first.
  auto unknown = error_of(R"({"io.modelcontextprotocol/protocolVersion":"1999-01-01"})");
  EXPECT_EQ(unknown.at("code"), -32022);
  EXPECT_EQ(unknown.at("data").at("requested"), "1999-01-01");
}

TEST(Mcp, AcceptsOnlyASingleValidMessage) {
  struct Case {
    std::string body;
    unsigned status;
    std::string part;
  };
  // Arrays are refused, both as a message and as parameters, and so is a fractional id. Parameters
  // of null count as none. An id that could be read is returned with the error, as with 3. The
  // last id is 2^64 - 1, which a double would round, so it must be kept as an integer.
  for (auto& [body, status, part] : std::vector<Case>{
           {"{", 400, R"("id":null,"error":{"code":-32700)"},
           {"[]", 400, "-32600"},
           {R"({"jsonrpc":"2.0","id":1})", 400, "-32600"},
           {R"({"jsonrpc":"2.0","id":1.5,"method":"ping"})", 400, "-32600"},
           {R"({"jsonrpc":"2.0","id":3,"method":"ping","params":[]})", 400, R"("id":3)"},
           {R"({"jsonrpc":"2.0","id":3,"method":"ping","params":null})", 200, R"("result":{})"},
           {R"({"jsonrpc":"2.0","method":"notifications/cancelled"})", 202, ""},
           {R"({"jsonrpc":"2.0","id":18446744073709551615,"method":"ping"})", 200, "18446744073709551615"},
       }) {
    auto answer = send(body);
    EXPECT_EQ(answer.status, status) << body;
    EXPECT_THAT(answer.body, HasSubstr(part));
  }
  EXPECT_EQ(
      send(R"({"jsonrpc":"2.0","id":1,"method":"ping"})", {{"MCP-Protocol-Version", "1999-01-01"}}).status,
      400);
  auto stream = send("", {}, "GET");
  EXPECT_EQ(stream.status, 405);
  EXPECT_THAT(stream.fields, ElementsAre(std::pair("Allow", "POST")));
}

TEST(Catalogue, ListsTenTools) {
  auto tools = agent_tool_list();
  std::vector<std::string> names;
  std::vector<size_t> lengths;
  for (auto& tool : tools) {
    names.emplace_back(tool.at("name").as_string());
    lengths.push_back(tool.at("description").as_string().size());
  }
  EXPECT_THAT(names,
              ElementsAre("list_servers", "run_command", "await_request", "list_directory", "read_file",
                          "write_file", "open_terminal", "terminal_send", "terminal_read", "close_terminal"));
  EXPECT_THAT(lengths, ElementsAre(481, 316, 167, 80, 75, 177, 169, 214, 254, 58));
  // The indices follow the order above: 1 is run_command, 4 read_file and 7 terminal_send.
  EXPECT_EQ(tools[0].at("inputSchema"), json::parse(R"({"type":"object","properties":{}})"));
  EXPECT_EQ(tools[1].at("annotations"), json::parse(R"({"readOnlyHint":false,"destructiveHint":true})"));
  EXPECT_EQ(tools[4].at("inputSchema").at("required"), json::parse(R"(["server","path"])"));
  EXPECT_EQ(tools[7].at("inputSchema").at("properties").at("key").at("enum").as_array().size(), 12);
}

}  // namespace
}  // namespace vostel::agents
