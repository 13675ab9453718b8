// node web_socket_server.mjs CERTIFICATE KEY: prints its port and ends with its standard input.
import { createServer } from "node:https"
import { WebSocketServer } from "ws"

const [certificate, key] = process.argv.slice(2)
const server = createServer({ cert: certificate, key })

// The texts that have an effect instead of being echoed.
const words = {
  authorization: (socket, request) => socket.send(String(request.headers.authorization)),
  binary: (socket) => socket.send(Buffer.from([1, 2])),
  bye: (socket) => socket.close(4000, "bye"),
  deaf: (socket) => socket.pause(),
  huge: (socket) => socket.send("x".repeat(17 << 20)),
  ping: (socket) => {
    socket.once("pong", () => socket.send("pong"))
    socket.ping()
  },
}

new WebSocketServer({ server, maxPayload: 64 << 20 }).on("connection", (socket, request) => {
  socket.on("error", () => {})
  socket.on("message", (data, binary) => {
    const text = data.toString()
    if (text in words) words[text](socket, request)
    else socket.send(data, { binary })
  })
})

server.listen(0, "localhost", () => console.log(server.address().port))
process.stdin.on("end", () => process.exit()).resume()
