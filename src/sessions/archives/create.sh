# shellcheck shell=sh
# Packs the entries "$@" of the working folder, each named as "./name", into the new archive $name there, with $python
# or the host's own tools. It is written as $tmp, and gets its name once it's complete. $session_uid is only set for
# root. Runs after guards.sh, publish.sh and stage.sh.
: "${name:?}" "${tmp:?}" "${format:?}" "${python=}" "${python_program=}" "${session_uid=}" "${nothing_archived:?}"
export nothing_archived # for Python

# Never overwrites a file that is there already.
pack() { # entries
  if [ -n "$python" ]; then
    "$python" -E -s -c "$python_program" "$format" "$tmp" "$session_uid" "$@"
  elif [ -n "$session_uid" ]; then
    pack_staged "$@"
  elif [ "$format" = zip ]; then
    (set -C && zip -ryq - "$@" >"$tmp") && return # with the archive's name, it would first write another file
    # 18 is for what it can't read, and doesn't name.
    [ $? != 18 ] || find "$@" \( -type s -o -type f ! -perm -004 ! -exec test -r {} \; \) -print
    return 1
  else
    warnings=$( (set -C && tar -czf - -- "$@" >"$tmp") 2>&1) && return
    status=$?
    printf '%s\n' "$warnings"
    # With 1, GNU's tar reports files that changed while they were read, such as logs. It fills up shorter ones with zeros.
    case $warnings in *': File shrank by '*) return 1 ;; esac
    [ "$status" = 1 ] && tar --version 2>/dev/null | grep -q GNU
  fi
}

refuse_existing() { ! vostel_exists "$name" || vostel_refuse "Archive already exists: $name" 1; }

refuse_existing
archivable=
for entry; do
  vostel_exists "$entry" || vostel_refuse "No such file or directory: ${entry#./}" 2
  if [ -f "$entry" ] || [ -d "$entry" ] || [ -L "$entry" ]; then archivable=1; fi
done
[ -n "$archivable" ] || vostel_refuse 'Only files, folders and links can be archived.' 1

# Fails for a folder that can't be read: zip would leave it out and report success.
closed=$(find "$@" ! -type l ! -perm -004) || [ -n "$session_uid" ] || exit 1
# The archive gets no permission that something in it lacks.
[ -z "$closed" ] || umask o=
[ -z "$(find "$@" ! -type l ! -perm -040)" ] || umask g=

remove_leftovers
trap 'rm -f -- "$tmp"' EXIT
trap 'exit 1' HUP PIPE TERM # else not every shell does that
pack "$@" && { sync "$tmp" || [ $? = 127 ]; } || exit # not every host has sync
publish "$tmp" "$name" && exit
refuse_existing
exit 1
