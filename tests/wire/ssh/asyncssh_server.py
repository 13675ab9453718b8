"""An SSH server for one connection, on standard input: python3 asyncssh_server.py HOST_KEY AUTHORIZED_KEYS [ALGORITHM]

It gives back what a session is sent. The user "guest" needs no proof, "alice" has the key or the password "old", which
has run out. User keys sign with ALGORITHM alone, if given.
"""
import asyncio
import socket
import sys
import warnings

warnings.simplefilter("ignore")  # the cipher library's own, about old ciphers
import asyncssh


class Server(asyncssh.SSHServer):
    def begin_auth(self, username):
        return username != "guest"

    def password_auth_supported(self):
        return True

    def validate_password(self, username, password):
        if password == "old":
            raise asyncssh.PasswordChangeRequired("Choose a new one")
        return False


async def echo(process):
    process.stdout.write(await process.stdin.read())
    process.stdout.write_eof()
    process.exit_with_signal("USR1", True, "as you wished")


async def main():
    host_key, authorized_keys, *algorithms = sys.argv[1:]
    options = asyncssh.SSHServerConnectionOptions(
        server_factory=Server,
        server_host_keys=[host_key],
        authorized_client_keys=authorized_keys,
        process_factory=echo,
        encoding=None,
        **({"signature_algs": algorithms} if algorithms else {}),
    )
    loop = asyncio.get_running_loop()
    _, connection = await loop.connect_accepted_socket(
        lambda: asyncssh.SSHServerConnection(loop, options), socket.socket(fileno=0)
    )
    await connection.wait_closed()


asyncio.run(main())
