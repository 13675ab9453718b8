# Does for chmod.sh what that says: chmod.py NAME SHOWN MODE MASK LISTED_UID. Runs after ownership.py. The environment
# has the error texts of enter_folder.sh and chmod_words.sh.
name, shown, mode, mask, listed_uid = sys.argv[1:]


def stop(message, status):
    sys.stdout.buffer.write(os.fsencode(message) + b'\n')
    sys.stdout.flush()
    sys.exit(status)


def refuse(reason):
    stop(os.environ[reason] + shown, 5)


def check(found):
    """Refuses a file that another account may have put there, by a hard link, to have root change it."""
    if listed_uid and found.st_uid != int(listed_uid):
        stop(os.environ['owner_changed'], 4)
    if not stat.S_ISREG(found.st_mode):
        return
    if found.st_nlink > 1 and not listed_uid:
        refuse('hard_link_unlisted')
    if (found.st_nlink > 1 or foreign_links()) and not only_owner_writes(os.stat('.'), found.st_uid):
        refuse('hard_link_shared_folder' if found.st_nlink > 1 else 'foreign_link_shared_folder')


try:
    listed = os.lstat(name)
    if stat.S_ISLNK(listed.st_mode):
        refuse('is_link')
    if not stat.S_ISREG(listed.st_mode) and not stat.S_ISDIR(listed.st_mode):
        refuse('is_special')
    opened = os.open(name, os.O_RDONLY | os.O_NOFOLLOW | os.O_NONBLOCK | os.O_NOCTTY)
    found = os.fstat(opened)
    if not os.path.samestat(found, listed):
        stop(os.environ['folder_moved'], 4)
    check(found)
    kept = 0o777 & ~int(mask, 8) | (0o7000 if stat.S_ISDIR(found.st_mode) else 0)
    os.fchmod(opened, found.st_mode & kept | int(mode, 8))
except FileNotFoundError:
    stop('No such file or directory: ' + shown, 2)
except OSError as error:
    stop(error.strerror + ': ' + shown, 1)
except Exception as error:
    stop('Changing permissions failed: ' + repr(error), 1)
