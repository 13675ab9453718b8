# shellcheck shell=sh
# Deletes the entry $name of the working folder with everything in it, as root. Deletes links, not their targets, even
# if another account replaces a folder by a link meanwhile. Runs after guards.sh.
: "${name:?}" "${shown:?}" "${python_program:?}" "${missing_tools:?}"

vostel_walk_ready() {
  command -v rm >/dev/null && command -v rmdir >/dev/null && vostel_anchor
}

vostel_remove() { # name
  if [ -L "./$1" ] || [ ! -d "./$1" ]; then
    rm -f -- "./$1"
    return
  fi
  (
    vostel_enter "$1"
    case $? in
      0) ;;
      2) if vostel_exists "$1"; then exit 1; else exit 0; fi ;;
      *) exit 4 ;;
    esac
    for entry in * .[!.]* ..?*; do
      if vostel_exists "$entry"; then vostel_remove "$entry" || exit; fi
    done
  ) || return
  rmdir -- "./$1" 2>/dev/null || ! vostel_exists "$1" || rmdir -- "./$1"
}

vostel_exists "$name" || vostel_refuse "No such file or directory: $shown" 2
if rm --version 2>/dev/null | grep -q 'GNU coreutils'; then
  rm -rf --one-file-system -- "./$name"
else
  case $(uname -s) in
    Darwin | FreeBSD | OpenBSD | NetBSD | DragonFly) rm -rf -- "./$name" ;;
    *)
      if command -v python3 >/dev/null; then
        python3 -I -c "$python_program" "$name" "$missing_tools"
      elif vostel_walk_ready; then
        vostel_remove "$name"
      else
        vostel_refuse "$missing_tools" 3
      fi
      ;;
  esac
fi
