# shellcheck shell=sh
# shellcheck disable=SC2154 # vostel_stat sets them
# Changes permissions of the entry $name of the working folder as root, if it still belongs to $listed_uid. Those in
# $mask become as in $mode; $changes says the same in chmod's words. Folders keep their other bits, and files lose them.
# Runs after guards.sh and chmod_words.sh. Without Python, a file is changed through a hard link in the private folder
# $q, where no other account can replace it.
: "${name:?}" "${shown:?}" "${mode:?}" "${mask:?}" "${changes:?}" "${q:?}" "${python_program:?}" "${missing_tools:?}"
: "${listed_uid=}" "${is_link:?}" "${is_special:?}" "${owner_changed:?}" "${hard_link_unlisted:?}"
: "${hard_link_shared_folder:?}" "${foreign_link_shared_folder:?}"

vostel_chmod_ready() {
  for tool in ls ln mkdir rmdir rm chmod awk; do command -v "$tool" >/dev/null || return; done
  vostel_anchor
}

vostel_chmod_dir() (
  vostel_enter "$name"
  case $? in
    0) ;;
    2) vostel_refuse "No such file or directory: $shown" 2 ;;
    *) exit 4 ;;
  esac
  [ -n "$listed_uid" ] || vostel_refuse "As root without Python 3, a folder's permissions are changed only when the \
listing showed its owner. List the folder again, then try again." 5
  vostel_stat . || exit 1
  [ "$st_uid" = "$listed_uid" ] || vostel_refuse "$owner_changed" 4
  chmod "$changes" .
)

vostel_chmod_file() (
  vostel_enter_private "$q" || exit
  trap 'rm -f ./file' EXIT
  if ! ln -- "../$name" ./file 2>/dev/null; then
    vostel_exists "../$name" || vostel_refuse "No such file or directory: $shown" 2
    vostel_refuse "As root without Python 3, permissions are changed through a hard link, which this file system \
does not allow: $shown" 1
  fi
  vostel_stat ./file || exit 1
  case $st_mode in
    -*) ;;
    l*) vostel_refuse "$is_link$shown" 5 ;;
    *) vostel_refuse "$is_special$shown" 5 ;;
  esac
  [ -z "$listed_uid" ] || [ "$st_uid" = "$listed_uid" ] || vostel_refuse "$owner_changed" 4
  owner=$st_uid links=$st_links # one of them is ours
  [ "$links" -le 2 ] || [ -n "$listed_uid" ] || vostel_refuse "$hard_link_unlisted$shown" 5
  if [ "$links" -gt 2 ] || vostel_foreign_links; then
    vostel_stat .. || exit 1
    if ! vostel_only_owner_writes "$owner"; then
      [ "$links" -le 2 ] || vostel_refuse "$hard_link_shared_folder$shown" 5
      vostel_refuse "$foreign_link_shared_folder$shown" 5
    fi
  fi
  chmod "$changes,a-st" ./file
)

vostel_chmod() {
  [ ! -L "./$name" ] || vostel_refuse "$is_link$shown" 5
  if [ -d "./$name" ]; then
    vostel_chmod_dir
    return
  fi
  vostel_exists "$name" || vostel_refuse "No such file or directory: $shown" 2
  mkdir -m 700 -- "./$q" || return 1
  vostel_chmod_file
  done=$?
  rmdir -- "./$q" 2>/dev/null
  return "$done"
}

if command -v python3 >/dev/null; then
  python3 -I -c "$python_program" "$name" "$shown" "$mode" "$mask" "$listed_uid"
elif vostel_chmod_ready; then
  vostel_chmod
else
  vostel_refuse "$missing_tools" 3
fi
