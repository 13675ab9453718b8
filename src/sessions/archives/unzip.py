# For hosts without unzip: unzip.py list|extract ARCHIVE. Extracts into the working folder, which is new. Runs in Python
# 2 as well.
import sys

sys.path[:] = [folder for folder in sys.path if folder not in ('', '.')]

import os
import zipfile

task, archive_path = sys.argv[1:]
output = getattr(sys.stdout, 'buffer', sys.stdout)


def name_of(member):
    """Its name in bytes. What isn't marked as UTF-8 often is, and Python takes it for an old code page."""
    name = member.filename
    if isinstance(name, bytes):
        return name
    return name.encode('utf-8' if member.flag_bits & 0x800 else 'cp437', 'replace')


def extract(archive, member):
    if (member.external_attr >> 16) & 0o170000 == 0o120000:
        raise RuntimeError('Symbolic links in ZIP archives are not supported yet.')
    name = name_of(member)
    member.filename = name if sys.version_info[0] == 2 else os.fsdecode(name)
    archive.extract(member)


try:
    archive = zipfile.ZipFile(archive_path)
    for member in archive.infolist():
        if task == 'list':
            output.write(name_of(member) + b'\n')
        else:
            extract(archive, member)
except Exception as error:
    sys.exit(str(error))
