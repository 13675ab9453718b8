# shellcheck shell=sh
# shellcheck disable=SC2154,SC3013 # vostel_stat sets them; every shell that hosts have as sh knows -ef
# Packs entries as root for the account $session_uid, without Python. Runs after guards.sh.
#
# First collects them in the private folder $q, files as hard links: only there can no other account replace them. The
# archive is written there, too. Descriptor 3 is the source folder, 5 the folder that receives the entries.
: "${q:?}" "${session_uid=}" "${missing_tools:?}"

# Prints the permissions that ls shows as a number.
vostel_perm() { # mode
  letters=${1#?} bits=0
  for value in 256 128 64 32 16 8 4 2 1; do
    letter=${letters%"${letters#?}"}
    letters=${letters#?}
    case $letter in [rwxst]) bits=$((bits + value)) ;; esac
    case $value$letter in
      64[sS]) bits=$((bits + 2048)) ;;
      8[sS]) bits=$((bits + 1024)) ;;
      1[tT]) bits=$((bits + 512)) ;;
    esac
  done
  printf '%o' "$bits"
}

vostel_stage_folder() ( # name
  vostel_enter "$1"
  case $? in
    0) ;;
    2)
      rmdir -- "/proc/self/fd/5/$1"
      if vostel_exists "$1"; then exit 1; else exit 0; fi
      ;;
    *) exit 4 ;;
  esac
  exec 5<"/proc/self/fd/5/$1"
  for entry in * .[!.]* ..?*; do
    if vostel_exists "$entry"; then vostel_stage "$entry" || exit; fi
  done
  vostel_stat . || exit 1
  chown "$st_uid:$st_gid" /proc/self/fd/5/. && chmod "$(vostel_perm "$st_mode")" /proc/self/fd/5/. || exit 1
  touch -r . /proc/self/fd/5/. 2>/dev/null
  exit 0
)

vostel_stage() { # name
  if [ -d "./$1" ] && [ ! -L "./$1" ]; then
    mkdir -m 700 -- "/proc/self/fd/5/$1" && vostel_stage_folder "$1"
    return
  fi
  if ! ln -- "./$1" "/proc/self/fd/5/$1" 2>/dev/null; then
    vostel_exists "$1" || return 0
    printf '%s\n' "As root without Python 3, an archive is built from hard links, which this file system does not \
allow (or the file is on another one): $1"
    return 1
  fi
  vostel_stat "/proc/self/fd/5/$1" || return 1
  case $st_mode in
    l*) return 0 ;;
    -*)
      [ "$st_uid" != "$session_uid" ] || return 0
      # One of its links is ours. Another account may have made the other one so that root reads the file.
      owner=$st_uid links=$st_links
      if [ "$links" -le 2 ] && ! vostel_foreign_links; then return 0; fi
      vostel_stat . || return 1
      if vostel_only_owner_writes "$owner"; then return 0; fi
      if [ "$links" -le 2 ] && vostel_only_owner_writes "$session_uid"; then return 0; fi
      ;;
  esac
  rm -f -- "/proc/self/fd/5/$1"
}

pack_staged() ( # entries
  vostel_anchor || vostel_refuse "$missing_tools" 3
  mkdir -m 700 -- "./$q" || exit
  trap 'rmdir -- "/proc/self/fd/3/$q"' EXIT
  trap 'exit 1' HUP PIPE TERM
  vostel_enter_private "$q" || exit
  exec 5<.
  trap 'cd -P /proc/self/fd/5 && find . ! -name . -prune -exec rm -rf {} +; rmdir "/proc/self/fd/3/$q"' EXIT
  cd -P /proc/self/fd/3 && [ . -ef /proc/self/fd/3 ] || exit 1
  for entry; do vostel_stage "${entry#./}" || exit; done

  cd -P /proc/self/fd/5 || exit 1
  for entry; do
    shift
    if vostel_exists "$entry"; then set -- "$@" "$entry"; fi
  done
  [ $# -gt 0 ] || vostel_refuse "$nothing_archived" 1
  session_uid=
  pack "$@" && ln -n -- "$tmp" "/proc/self/fd/3/$tmp"
)
