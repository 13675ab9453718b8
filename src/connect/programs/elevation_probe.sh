PATH="$PATH:/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin"
printf 'user=%s\n' "$(id -un 2>/dev/null)"
for tool in sudo doas; do
  found=$(command -v "$tool" 2>/dev/null) && printf '%s=%s\n' "$tool" "$found"
done
configured=$(awk 'tolower($1) == "subsystem" && $2 == "sftp" { print $3 }' \
  /etc/ssh/sshd_config /etc/ssh/sshd_config.d/*.conf 2>/dev/null)
for candidate in $configured $(command -v sftp-server 2>/dev/null) \
  /usr/lib/openssh/sftp-server /usr/libexec/openssh/sftp-server /usr/lib/ssh/sftp-server \
  /usr/libexec/ssh/sftp-server /usr/lib64/ssh/sftp-server /usr/lib64/misc/sftp-server \
  /usr/lib/misc/sftp-server /usr/libexec/sftp-server /usr/local/libexec/sftp-server; do
  if [ -f "$candidate" ] && [ -x "$candidate" ]; then
    printf 'sftp-server=%s\n' "$candidate"
    break
  fi
done
