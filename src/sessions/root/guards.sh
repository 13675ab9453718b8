# shellcheck shell=sh
# shellcheck disable=SC2034,SC3013 # others use what vostel_stat sets; every shell that hosts have as sh knows -ef
# What root needs to work safely in folders that other accounts change meanwhile, where there is no Python 3. Needs
# /proc of Linux.
#
# The folder at work is held open as descriptor 3, so that it can be recognised wherever it is moved. Each step into
# a folder proves that it led into the one that was there, and not through a link that has taken its place.

vostel_refuse() { # message status
  printf '%s\n' "$1"
  exit "$2"
}

vostel_exists() { [ -e "./$1" ] || [ -L "./$1" ]; }

# Whether accounts may make hard links to files that they don't own.
vostel_foreign_links() {
  protected=
  { read -r protected </proc/sys/fs/protected_hardlinks; } 2>/dev/null
  [ "$protected" != 1 ]
}

# Sets st_mode (as ls shows it), st_links, st_uid and st_gid; of a link itself.
vostel_stat() { # path
  set -f
  # shellcheck disable=SC2012,SC2046 # only the first fields matter, and stat is not everywhere
  set -- $(ls -ldn -- "$1" 2>/dev/null)
  set +f
  [ $# -ge 4 ] || return 1
  st_mode=$1 st_links=$2 st_uid=$3 st_gid=$4
}

# Whether nobody but this account and root is in its own group.
vostel_private_group() { # gid uid
  awk -F: -v gid="$1" -v uid="$2" '
    /^[+-]/ { shared = 1 }  # more accounts, from a directory service
    FILENAME == "/etc/passwd" {
      if ($3 == uid) { if (name != "") shared = 1; name = $1; primary = $4 }
      else if ($4 == gid && $3 != 0) shared = 1
    }
    FILENAME == "/etc/group" && $3 == gid {
      found = 1
      if ($1 != name) shared = 1
      for (i = split($4, members, ","); i > 0; --i) if (members[i] != name && members[i] != "root") shared = 1
    }
    END { exit shared || !found || name == "" || primary != gid }
  ' /etc/passwd /etc/group 2>/dev/null
}

# Whether only this account and root can change the folder that vostel_stat has looked at.
vostel_only_owner_writes() { # uid
  [ "$st_uid" = "$1" ] || [ "$st_uid" = 0 ] || return 1
  case $st_mode in
    ????????w*) return 1 ;;
    ?????w*) vostel_private_group "$st_gid" "$1" ;;
  esac
}

# Holds the working folder. Fails where /proc can't tell.
vostel_anchor() {
  [ -d /proc/self/fd ] && exec 3<. && [ . -ef /proc/self/fd/3 ]
}

vostel_led_astray() {
  printf '%s%s\n' 'A folder was replaced by a link while it was being worked on; nothing was done through the link. ' \
    'List the folder again, then try again.'
  return 4
}

# Prints the kind of an entry, as ls shows it, and its inode.
vostel_identity() { # path
  set -f
  # shellcheck disable=SC2012,SC2046
  set -- $(ls -ldin -- "$1" 2>/dev/null)
  set +f
  [ $# -ge 2 ] && printf '%.1s %s' "$2" "$1"
}

# Goes into a folder of the held one and holds it. Returns 2 when there is none, and 4 at a link.
vostel_enter() { # name
  identity=$(vostel_identity "./$1")
  case $identity in
    d*) ;;
    l*) vostel_led_astray || return ;;
    *) return 2 ;;
  esac
  cd -P -- "./$1" 2>/dev/null || return 2
  [ "$(vostel_identity .)" = "$identity" ] && [ .. -ef /proc/self/fd/3 ] || vostel_led_astray || return
  exec 3<.
}

# Goes into an empty folder that root has just made for itself.
vostel_enter_private() { # name
  cd -P -- "./$1" 2>/dev/null || return 1
  if vostel_stat . && [ .. -ef /proc/self/fd/3 ] && [ -O . ] && [ -z "$(ls -A .)" ]; then
    case $st_mode in
      drwx------*) return 0 ;;
    esac
  fi
  vostel_led_astray
}
