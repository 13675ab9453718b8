# shellcheck shell=sh
# shellcheck disable=SC2034,SC3013 # others use what vostel_stat sets; every shell that hosts have as sh knows -ef
# Functions with which root can work safely in folders that other accounts change at the same time, on hosts without
# Python 3. They need Linux's /proc.
#
# The current folder is kept open as descriptor 3, so that it can be recognized even if it is moved. Each step into a
# folder checks that it led to the folder that was there, and not through a link that has replaced it.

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

# Sets st_mode (as ls shows it), st_links, st_uid and st_gid. Doesn't follow links.
vostel_stat() { # path
  set -f
  # shellcheck disable=SC2012,SC2046 # only the first fields matter, and stat is not everywhere
  set -- $(ls -ldn -- "$1" 2>/dev/null)
  set +f
  [ $# -ge 4 ] || return 1
  st_mode=$1 st_links=$2 st_uid=$3 st_gid=$4
}

# Whether the account's own group has no members besides the account and root.
vostel_private_group() { # gid uid
  awk -F: -v gid="$1" -v uid="$2" '
    /^[+-]/ { shared = 1 }  # adds accounts from a directory service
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

# Whether only this account and root can change the folder that was last passed to vostel_stat.
vostel_only_owner_writes() { # uid
  [ "$st_uid" = "$1" ] || [ "$st_uid" = 0 ] || return 1
  case $st_mode in
    ????????w*) return 1 ;;
    ?????w*) vostel_private_group "$st_gid" "$1" ;;
  esac
}

# Keeps the working folder open. Fails if /proc can't identify it.
vostel_anchor() {
  [ -d /proc/self/fd ] && exec 3<. && [ . -ef /proc/self/fd/3 ]
}

vostel_led_astray() {
  printf '%s%s\n' 'A folder was replaced by a link while it was being worked on; nothing was done through the link. ' \
    'List the folder again, then try again.'
  return 4
}

# Prints the type of an entry, as ls shows it, and its inode.
vostel_identity() { # path
  set -f
  # shellcheck disable=SC2012,SC2046
  set -- $(ls -ldin -- "$1" 2>/dev/null)
  set +f
  [ $# -ge 2 ] && printf '%.1s %s' "$2" "$1"
}

# Enters a subfolder of the open folder and keeps that open instead. Returns 2 if there is none, and 4 for a link.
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

# Enters an empty folder that root has just created for itself.
vostel_enter_private() { # name
  cd -P -- "./$1" 2>/dev/null || return 1
  if vostel_stat . && [ .. -ef /proc/self/fd/3 ] && [ -O . ] && [ -z "$(ls -A .)" ]; then
    case $st_mode in
      drwx------*) return 0 ;;
    esac
  fi
  vostel_led_astray
}
