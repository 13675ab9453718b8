# Deletes an entry of the working folder with everything in it. Follows no links: delete.py NAME MISSING_TOOLS
import os
import shutil
import stat
import sys

name, missing_tools = sys.argv[1:]
if not shutil.rmtree.avoids_symlink_attacks:
    print(missing_tools)
    sys.exit(3)
try:
    if stat.S_ISDIR(os.lstat(name).st_mode):
        shutil.rmtree(name)
    else:
        os.unlink(name)
except OSError as error:
    sys.exit(str(error))
