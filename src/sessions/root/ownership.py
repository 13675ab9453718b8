# Functions that tell which accounts can change a folder, so that root can't be tricked into changing other files.
import sys

sys.path[:] = [folder for folder in sys.path if folder not in ('', '.')]  # other accounts may have put modules there

import grp
import os
import pwd
import stat


def private_group(gid, uid):
    """Whether nobody but this account and root is in its own group."""
    try:
        account = pwd.getpwuid(uid)
        insiders = (account.pw_name, 'root')
        groups = [group for group in grp.getgrall() if group.gr_gid == gid]
        return (
            account.pw_gid == gid
            and bool(groups)
            and all(group.gr_name == account.pw_name for group in groups)
            and all(member in insiders for group in groups for member in group.gr_mem)
            and all(other.pw_name in insiders for other in pwd.getpwall() if other.pw_gid == gid)
        )
    except Exception:
        return False


def only_owner_writes(folder, owner):
    """Whether only this account and root can change a folder, by what stat tells of it."""
    if folder.st_uid not in (owner, 0) or folder.st_mode & stat.S_IWOTH:
        return False
    return not folder.st_mode & stat.S_IWGRP or private_group(folder.st_gid, owner)


def foreign_links():
    """Whether accounts may make hard links to files that they don't own."""
    try:
        with open('/proc/sys/fs/protected_hardlinks') as setting:
            return setting.read().strip() != '1'
    except Exception:
        return True
