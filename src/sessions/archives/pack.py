# Packs entries of the working folder: pack.py zip|tar_gz ARCHIVE SESSION_UID NAME...
# Python 2 runs it too, without SESSION_UID. Runs after ownership.py.
#
# Links are stored as links; devices, pipes and sockets are left out. With SESSION_UID this runs as root for that
# account, in folders that other accounts may change at the same time: folders are entered one by one and never through
# a link, and files are left out that another account may have linked there to make root read them. The environment has
# the error text for when nothing is left.
import errno
import shutil
import struct
import time

format_name, output_name, session_uid = sys.argv[1:4]
names = sys.argv[4:]
SESSION_UID = int(session_uid) if session_uid else None
FOREIGN = SESSION_UID is not None and foreign_links()


class TarGz:
    def __init__(self, handle):
        import tarfile

        self.types = tarfile
        # Names are stored as bytes, so that extracting restores every name exactly.
        self.archive = tarfile.open(fileobj=handle, mode='w:gz', format=tarfile.GNU_FORMAT)
        self.names = self.archive.getnames

    def add(self, name, found, kind, target='', source=None):
        member = self.types.TarInfo(name)
        member.type = kind
        member.mode = stat.S_IMODE(found.st_mode)
        member.mtime = int(found.st_mtime)
        member.uid, member.gid = found.st_uid, found.st_gid
        member.linkname = target
        member.size = found.st_size if source else 0
        self.archive.addfile(member, source)

    def add_link(self, name, found, target):
        self.add(name, found, self.types.SYMTYPE, target)

    def add_folder(self, name, found):
        self.add(name, found, self.types.DIRTYPE)

    def add_file(self, name, found, source):
        self.add(name, found, self.types.REGTYPE, source=source)


class Zip:
    def __init__(self, handle):
        import zipfile

        self.types = zipfile
        self.archive = zipfile.ZipFile(handle, 'w', zipfile.ZIP_DEFLATED, allowZip64=True)
        self.names = self.archive.namelist

    def member(self, name, found):
        if sys.version_info[0] > 2:  # names in a ZIP file must be text
            name = os.fsencode(name).decode('utf-8', 'backslashreplace')
        if '\\' in name and '/' not in name:
            name = './' + name  # otherwise, many programs take the backslash for a slash
        date = time.localtime(found.st_mtime)[:6]
        member = self.types.ZipInfo(name, min(max(date, (1980, 1, 1, 0, 0, 0)), (2107, 12, 31, 23, 59, 58)))
        member.create_system = 3  # Unix
        if 0 <= found.st_mtime < 1 << 31:  # the date is in the host's time zone
            member.extra = struct.pack('<HHBl', 0x5455, 5, 1, int(found.st_mtime))
        member.external_attr = (found.st_mode & 0xFFFF) << 16
        return member

    def add_link(self, name, found, target):
        content = target if isinstance(target, bytes) else os.fsencode(target)
        self.archive.writestr(self.member(name, found), content)

    def add_folder(self, name, found):
        self.archive.writestr(self.member(name.rstrip('/') + '/', found), b'')

    def add_file(self, name, found, source):
        member = self.member(name, found)
        member.compress_type = self.types.ZIP_DEFLATED
        if sys.version_info < (3, 6):  # can only read a file by its name, or as a whole
            if member.filename.startswith('./') or not 1980 <= time.localtime(found.st_mtime)[0] <= 2107:
                self.archive.writestr(member, source.read())  # write() would change the name, or refuse the date
            else:
                self.archive.write('/dev/fd/%d' % source.fileno(), member.filename)
            return
        member.file_size = found.st_size
        with self.archive.open(member, 'w') as target:
            shutil.copyfileobj(source, target, 1 << 20)


def may_read(found):
    """Whether root may pack a file, which somebody may have linked here to have root read it."""
    if SESSION_UID is None or found.st_uid == SESSION_UID:
        return True
    if found.st_nlink == 1 and not FOREIGN:
        return True
    folder = os.stat('.')
    if only_owner_writes(folder, found.st_uid):
        return True
    return found.st_nlink == 1 and only_owner_writes(folder, SESSION_UID)


def add_file(archive, name, path):
    opened = os.open(name, os.O_RDONLY | os.O_NOFOLLOW | os.O_NONBLOCK)
    with os.fdopen(opened, 'rb') as source:
        found = os.fstat(opened)
        if stat.S_ISREG(found.st_mode) and may_read(found):
            archive.add_file(path, found, source)


def add_folder(archive, name, path):
    parent = os.open('.', os.O_RDONLY)
    try:
        folder = os.open(name, os.O_RDONLY | os.O_NOFOLLOW | os.O_DIRECTORY)
        os.fchdir(folder)
        os.close(folder)
        archive.add_folder(path, os.stat('.'))
        for entry in sorted(os.listdir('.')):
            try:
                add(archive, entry, path + '/' + entry)
            except OSError as error:
                # Other accounts may remove files while root packs. Missing ones are left out.
                if SESSION_UID is None or error.errno not in (errno.ENOENT, errno.ELOOP, errno.ENOTDIR):
                    raise
    finally:
        os.fchdir(parent)
        os.close(parent)


def add(archive, name, path):
    try:
        found = os.lstat(name)
        if stat.S_ISLNK(found.st_mode):
            archive.add_link(path, found, os.readlink(name))
        elif stat.S_ISDIR(found.st_mode):
            add_folder(archive, name, path)
        elif stat.S_ISREG(found.st_mode):
            add_file(archive, name, path)
    except EnvironmentError as error:
        is_damaged = error.errno == errno.EIO and not error.filename
        if is_damaged or error.filename == name:
            error.filename = path
        raise


try:
    output = os.open(output_name, os.O_WRONLY | os.O_CREAT | os.O_EXCL | os.O_NOFOLLOW, 0o644)
    with os.fdopen(output, 'wb') as handle:
        archive = {'zip': Zip, 'tar_gz': TarGz}[format_name](handle)
        for name in names:
            add(archive, name, os.path.normpath(name))
        if SESSION_UID is not None and not archive.names():
            raise EnvironmentError(os.environ['nothing_archived'])
        archive.archive.close()
except EnvironmentError as error:
    sys.stderr.write('%s: %s\n' % (error.strerror, error.filename) if error.filename else str(error))
    sys.stderr.flush()
    os._exit(1)  # skips closing the incomplete archive, which would print more errors
