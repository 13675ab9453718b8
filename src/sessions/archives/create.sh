# shellcheck shell=sh
# Packs the entries "$@" of the working folder, each named as "./name", into the new archive $name there, by $method. It
# is written as $tmp and renamed at the end, if $name is still free. Runs after publish.sh.
: "${name:?}" "${tmp:?}" "${method:?}" "${python=}" "${python_program=}" "${session_uid=}" "${nothing_archived:?}"
export nothing_archived # for Python

exists() { [ -e "$1" ] || [ -L "$1" ]; }
refuse_existing() {
  printf '%s\n' "Archive already exists: $name"
  exit 1
}

pack() {
  case $method in
    # Never overwrites a file that is there already.
    tar) (set -C && tar -czf - -- "$@" >"$tmp") ;;
    zip) zip -ryq "$tmp" "$@" ;;
    python_*) "$python" -E -s -c "$python_program" "${method#python_}" "$tmp" "$session_uid" "$@" ;;
  esac
}

publish() {
  publish_archive "$tmp" "$out" && return
  ! exists "$out" || refuse_existing
  # Not every file system has hard links.
  (
    set -C
    exec 4>"$out" || exit 1
    [ -f /dev/fd/4 ] || exit 1 # a link to a device, put there meanwhile
    cat <"$tmp" >&4 || {
      rm -f -- "$out"
      exit 1
    }
  )
}

out=./$name
! exists "$out" || refuse_existing
for entry; do
  exists "$entry" && continue
  printf '%s\n' "No such file or directory: ${entry#./}"
  exit 2
done
trap 'rm -f -- "$tmp"' EXIT
pack "$@" && publish
