/*
 * Turns one HTTP request into one answer, with JSON-RPC messages as the content. answer_mcp
 * refuses other HTTP methods before it reads the body, then parses it, settles notifications, and
 * makes a Call of what remains. check_version sets the call's generation, which shapes the status
 * codes and extra members of later answers, so it has to run before route. route answers by itself
 * except for tools/call, which waits for the callbacks in ToolCalls. No state is kept here between
 * requests.
 */
#include "agents/mcp/mcp.h"

#include <algorithm>
#include <array>

#include "agents/mcp/catalogue.h"
#include "base/encoding.h"
#include "base/log.h"
#include "rt/threads.h"

namespace vostel::agents {
namespace {

constexpr Log log{"vostel_lib::agents::server"};

// Versions are dates written year first, so comparing them as text also orders them by time.
// check_version and initialize depend on that when they test `version >= modern`.
constexpr std::string_view modern = "2026-07-28", newest_with_initialize = "2025-11-25";
constexpr auto versions = std::to_array<std::string_view>(
    {"2024-11-05", "2025-03-26", "2025-06-18", newest_with_initialize, modern});

constexpr std::string_view meta_version = "io.modelcontextprotocol/protocolVersion";
constexpr std::string_view meta_capabilities = "io.modelcontextprotocol/clientCapabilities";
constexpr std::string_view meta_server = "io.modelcontextprotocol/serverInfo";

constexpr size_t large_body = 64 * 1024;  ///< parsed in the background, as it would block others for too long

/// The error codes of JSON-RPC and of the protocol.
enum Code {
  parse_error = -32700,
  invalid_request = -32600,
  unknown_method = -32601,
  invalid_parameters = -32602,
  header_mismatch = -32020,
  unsupported_version = -32022,
};

bool is_known(std::string_view version) { return std::ranges::count(versions, version) > 0; }

json::array supported_versions() { return json::array(versions.begin(), versions.end()); }

// Yields an empty view for a missing member and for one that isn't a string, so callers test just
// for empty. The view points into `object`, which must outlive it.
std::string_view text_at(const json::object& object, std::string_view key) {
  auto* value = object.if_contains(key);
  return value && value->is_string() ? std::string_view(value->get_string()) : std::string_view();
}

const json::object* object_at(const json::object& object, std::string_view key) {
  auto* value = object.if_contains(key);
  return value ? value->if_object() : nullptr;
}

HttpAnswer json_answer(unsigned status, const json::value& id, std::string_view kind, json::value content) {
  json::object answer{{"jsonrpc", "2.0"}, {"id", id}, {kind, std::move(content)}};
  return {status, "application/json", json::serialize(answer)};
}

HttpAnswer error_answer(unsigned status, const json::value& id, Code code, std::string_view message,
                        json::value data = nullptr) {
  json::object error{{"code", code}, {"message", message}};
  if (!data.is_null()) error["data"] = std::move(data);
  return json_answer(status, id, "error", std::move(error));
}

/// Decodes a header. Values that aren't plain text are sent as =?base64?…?=.
std::string decoded(std::string_view header) {
  constexpr std::string_view begin = "=?base64?", end = "?=";
  // The size check keeps the two markers from sharing a character: "=?base64?=" has 10 characters,
  // starts with the first marker and ends with the second, but the length 10 - 9 - 2 would wrap
  // around below zero.
  if (header.size() < begin.size() + end.size() || !header.starts_with(begin) || !header.ends_with(end))
    return std::string(header);
  auto bytes = from_base64(header.substr(begin.size(), header.size() - begin.size() - end.size()));
  return bytes ? std::string(as_text(*bytes)) : std::string(header);
}

/// A parsed request.
struct Call {
  json::value id;
  std::string method;
  json::object parameters;
  // Stays false until check_version has run, so errors made through the call before that would get
  // status 200.
  bool is_modern = false;

  HttpAnswer result(json::object result) const {
    if (is_modern) result["resultType"] = "complete";
    return json_answer(200, id, "result", std::move(result));
  }
  /// Tells the client not to cache the result.
  HttpAnswer fresh_result(json::object result) const {
    if (is_modern) {
      result["ttlMs"] = 0;
      result["cacheScope"] = "private";
    }
    return this->result(std::move(result));
  }
  HttpAnswer error(Code code, std::string_view message, json::value data = nullptr) const {
    // Older clients get errors inside a 200 response. For modern ones the status shows the failure
    // too, with 404 kept for unknown methods.
    unsigned status = !is_modern ? 200 : code == unknown_method ? 404 : 400;
    return error_answer(status, id, code, message, std::move(data));
  }
  HttpAnswer not_offered() const { return error(unknown_method, method); }
};

/// Returns the names of the required members that are missing from a modern request's metadata.
std::string missing_meta(const json::object& meta) {
  std::string missing;
  auto check = [&](std::string_view key, bool is_there) {
    if (!is_there) missing += (missing.empty() ? "" : ", ") + std::string(key);
  };
  // An empty version counts as missing, while an empty capabilities object is enough.
  check(meta_version, !text_at(meta, meta_version).empty());
  check(meta_capabilities, object_at(meta, meta_capabilities) != nullptr);
  return missing;
}

/// Returns the first header that doesn't match the message.
std::optional<std::string_view> wrong_header(const HttpHead& head, const Call& call,
                                             std::string_view version) {
  // A header that is absent counts as a mismatch. Its value is decoded first, then compared
  // exactly, including case.
  auto says = [&](std::string_view name, std::string_view expected) {
    auto* value = head.find(name);
    return value && decoded(*value) == expected;
  };
  if (!says("MCP-Protocol-Version", version)) return "MCP-Protocol-Version";
  if (!says("Mcp-Method", call.method)) return "Mcp-Method";
  bool named = call.method == "tools/call" || call.method == "prompts/get";
  if (named && !says("Mcp-Name", text_at(call.parameters, "name"))) return "Mcp-Name";
  if (call.method == "resources/read" && !says("Mcp-Name", text_at(call.parameters, "uri")))
    return "Mcp-Name";
  return {};
}

/// Determines the protocol generation of a request. Returns a response if the request is rejected.
std::optional<HttpAnswer> check_version(const HttpHead& head, Call& call) {
  auto* meta = object_at(call.parameters, "_meta");
  auto version = meta ? text_at(*meta, meta_version) : std::string_view();
  // initialize is let through with any version here, since it settles the version from its own
  // parameter. The answer is built without call.error, which would send 200 while is_modern is
  // still false.
  if (call.method != "initialize" && !version.empty() && !is_known(version))
    return error_answer(400, call.id, unsupported_version, "Unsupported protocol version",
                        {{"requested", version}, {"supported", supported_versions()}});
  // An empty version sorts before every date, so a request without one counts as older.
  // server/discover is modern even then, and missing_meta reports the gap.
  call.is_modern = call.method == "server/discover" || version >= modern;
  if (!call.is_modern || call.method == "initialize") {
    call.is_modern = false;
    auto* header = head.find("MCP-Protocol-Version");
    if (!header || is_known(*header)) return {};
    return error_answer(400, call.id, invalid_request, "Unsupported protocol version");
  }
  // Runs before the header check, so that `version` is known and not empty by the time the headers
  // are compared with it.
  if (auto missing = missing_meta(meta ? *meta : json::object()); !missing.empty())
    return call.error(invalid_parameters,
                      "request _meta is missing or has malformed required fields: " + missing);
  if (auto header = wrong_header(head, call, version))
    return call.error(header_mismatch, "The header " + std::string(*header) + " does not match the request");
  return {};
}

json::object server_info() { return {{"name", "vostel"}, {"version", "0.6.0"}}; }
json::object capabilities() { return {{"tools", json::object()}}; }

json::object initialize(const json::object& parameters) {
  auto version = text_at(parameters, "protocolVersion");
  // The reply names a version that works with initialize: "2025-03-26" comes back unchanged, while
  // "2026-07-28", an unknown or a missing one becomes "2025-11-25".
  if (version >= modern || !is_known(version)) {
    log.debug(
        "client requested a protocol version unavailable over initialize; falling back to a supported "
        "version");
    version = newest_with_initialize;
  }
  return {{"protocolVersion", version},
          {"capabilities", capabilities()},
          {"serverInfo", server_info()},
          {"instructions", agent_instructions}};
}

json::object discover() {
  return {{"supportedVersions", supported_versions()},
          {"capabilities", capabilities()},
          {"instructions", agent_instructions},
          {"_meta", {{meta_server, server_info()}}}};
}

Task<HttpAnswer> call_tool(const Call& call, const ToolCalls& calls) {
  auto* name = call.parameters.if_contains("name");
  auto* arguments = call.parameters.if_contains("arguments");
  // Null counts as no arguments, and the tool then gets an empty object.
  if (arguments && arguments->is_null()) arguments = nullptr;
  if (!name || !name->is_string() || (arguments && !arguments->is_object()))
    co_return call.error(invalid_parameters, "tools/call requires a name and an arguments object");
  // The id is passed in serialized form, which keeps the number 7 and the string "7", with its
  // quotes, apart. answer_mcp serializes the id to cancel in the same way, so the two match.
  auto result = co_await calls.run(json::serialize(call.id), std::string(name->get_string()),
                                   arguments ? arguments->get_object() : json::object());
  // A failed tool call is still a JSON-RPC result, marked by isError; call.error is left for
  // malformed parameters.
  auto answer = call.result({{"content", json::array{{{"type", "text"}, {"text", std::move(result.text)}}}},
                             {"isError", result.is_error}});
  answer.sent = std::move(result.sent);
  co_return answer;
}

Task<HttpAnswer> route(const Call& call, const ToolCalls& calls) {
  auto& method = call.method;
  if (method == "tools/call") co_return co_await call_tool(call, calls);
  if (method == "tools/list") co_return call.fresh_result({{"tools", agent_tool_list()}});
  if (method == "initialize") co_return call.result(initialize(call.parameters));
  if (method == "server/discover") co_return call.fresh_result(discover());
  if (method == "ping" && !call.is_modern) co_return call.result({});
  if (method == "completion/complete") co_return call.result({{"completion", {{"values", json::array()}}}});
  if (method == "prompts/list") co_return call.fresh_result({{"prompts", json::array()}});
  if (method == "resources/list") co_return call.fresh_result({{"resources", json::array()}});
  if (method == "resources/templates/list")
    co_return call.fresh_result({{"resourceTemplates", json::array()}});
  co_return call.not_offered();
}

Task<Result<json::value>> parse(std::string body) {
  // A body of 65535 bytes is parsed right here, one of 65536 in the background. It is moved into
  // the closure, which keeps it alive there.
  if (body.size() < large_body) co_return record::parse(body);
  co_return co_await rt::run_blocking([body = std::move(body)] { return record::parse(body); });
}

}  // namespace

Task<HttpAnswer> answer_mcp(HttpRequest request, ToolCalls calls) {
  if (request.head.method != "POST") {
    auto answer = plain_text_answer(405, "Use POST to send messages.");
    answer.fields = {{"Allow", "POST"}};
    co_return answer;
  }
  auto body = co_await request.read_body();
  if (!body) co_return plain_text_answer(413, "The message is too large or did not arrive in time.");
  auto message = co_await parse(std::move(*body));
  if (!message) co_return error_answer(400, nullptr, parse_error, "Parse error");

  constexpr std::string_view not_a_request = "Invalid request";
  auto* object = message->if_object();
  // An array fails here as well, so several messages in one body are refused.
  if (!object || text_at(*object, "jsonrpc") != "2.0" || text_at(*object, "method").empty())
    co_return error_answer(400, nullptr, invalid_request, not_a_request);
  auto* id = object->if_contains("id");
  if (!id) {  // a notification
    auto* about = object_at(*object, "params");
    auto* cancelled = about ? about->if_contains("requestId") : nullptr;
    if (cancelled && text_at(*object, "method") == "notifications/cancelled")
      calls.cancel(json::serialize(*cancelled));
    // Other notifications are accepted and dropped, without a JSON-RPC answer even if they are
    // unknown.
    co_return HttpAnswer{202};
  }
  // An id of null gets here, as it is present, and is refused like fractions and other types.
  if (!id->is_string() && !id->is_int64() && !id->is_uint64())
    co_return error_answer(400, nullptr, invalid_request, not_a_request);
  auto* parameters = object->if_contains("params");
  if (parameters && parameters->is_null()) parameters = nullptr;
  if (parameters && !parameters->is_object())
    co_return error_answer(400, *id, invalid_request, not_a_request);

  // `id` and `parameters` point into `message` and are moved out, so later code must read them
  // from `call`.
  Call call{std::move(*id), std::string(text_at(*object, "method")),
            parameters ? std::move(parameters->get_object()) : json::object()};
  if (auto refused = check_version(request.head, call)) co_return std::move(*refused);
  co_return co_await route(call, calls);
}

}  // namespace vostel::agents
