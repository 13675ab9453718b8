# unzip.py list|extract ARCHIVE. Extracts into the working folder, which is new. Runs in Python 2 as well. Ends with 3 if
# another program may be able to read the archive.
import sys

sys.path[:] = [folder for folder in sys.path if folder not in ('', '.')]

import os
import stat
import struct
import time
import zipfile
import zlib

task, archive_path = sys.argv[1:]
output = getattr(sys.stdout, 'buffer', sys.stdout)
decoded = getattr(os, 'fsdecode', lambda name: name)
umask = os.umask(0)
os.umask(umask)


def name_of(member):
    """Its name in bytes."""
    is_from_windows = member.create_system == 0
    name = raw = member.orig_filename
    if not isinstance(name, bytes):
        raw = name.encode('utf-8' if member.flag_bits & 0x800 else 'cp437', 'replace')
    real_name = extra_of(member, 0x7075)  # in UTF-8, after the other one's checksum
    if real_name[1:5] == struct.pack('<L', zlib.crc32(raw) & 0xFFFFFFFF):
        name = real_name[5:]
    if not isinstance(name, bytes):
        try:
            raw.decode('utf-8')
        except UnicodeDecodeError:
            if is_from_windows:
                parts = name.split('/' if '/' in name else '\\')
                raw = b'/'.join(in_utf8(part) for part in parts)
        name = raw
    if is_from_windows and b'/' not in name:
        name = name.replace(b'\\', b'/')
    return name


def in_utf8(part):
    text = part.encode('utf-8')
    return text if len(text) <= 255 else part.encode('cp437', 'replace')  # others don't fit on a disk


def extra_of(member, wanted):
    extra = member.extra
    while len(extra) >= 4:
        kind, size = struct.unpack('<HH', extra[:4])
        if kind == wanted:
            return extra[4 : 4 + size]
        extra = extra[4 + size :]
    return b''


def time_of(member):
    seconds = extra_of(member, 0x5455)[1:5]  # as on Unix
    if len(seconds) == 4:
        return struct.unpack('<l', seconds)[0]
    return time.mktime(member.date_time + (0, 0, -1))


def extract(archive):
    members = {}
    for member in archive.infolist():
        member.filename = decoded(name_of(member))
        members[archive.extract(member, '.')] = member  # a path from the root could lead elsewhere by now
    # Later, as nothing may be extracted through a link, and nothing can be into a write-protected folder.
    for path in sorted(members, reverse=True):
        member = members[path]
        mode = member.external_attr >> 16
        if stat.S_ISLNK(mode):
            os.remove(path)
            os.symlink(decoded(archive.read(member)), path)
            continue
        if os.path.islink(path):  # the disk takes its name for that of a link
            continue
        is_folder = os.path.isdir(path)
        try:
            os.chmod(path, mode & 0o777 or (0o777 if is_folder else 0o666) & ~umask)
            os.utime(path, (time_of(member), time_of(member)))
        except OSError:  # only owners can, and not every disk has owners
            pass


try:
    archive = zipfile.ZipFile(archive_path)
    if task == 'list':
        output.write(b''.join(name_of(member) + b'\n' for member in archive.infolist()))
    else:
        extract(archive)
except (NotImplementedError, zipfile.BadZipfile) as error:
    sys.stderr.write('%s\n' % error)
    sys.exit(3)
except Exception as error:
    sys.exit(str(error))
