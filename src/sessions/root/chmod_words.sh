# shellcheck shell=sh
# The errors for entries whose permissions root doesn't change. chmod.py uses them too.
export is_link='Refusing to change the permissions of a symbolic link: '
export is_special='As root, permissions are changed on files and folders only: '
export owner_changed="The entry's owner is not the one that was listed: another file may have taken its place. \
List the folder again, then try again."
export hard_link_unlisted='As root, permissions are not changed on a file with more than one hard link whose owner '\
'was not listed: '
export hard_link_shared_folder='As root, permissions are not changed on a file with more than one hard link in a '\
'folder that other accounts can change: '
export foreign_link_shared_folder='As root, permissions are not changed on a file in a folder that other accounts '\
'can change, unless the host stops them from hard-linking files they do not own '\
'(Linux: fs.protected_hardlinks=1): '
