#include <gtest/gtest.h>

#include <sstream>

#include "agents/rules/decision.h"

// An agent that wants out. Its user has shared the files for reading, allowed what the pages suggest, and a
// few commands more. It may run those; it tries to make them run something else.
namespace vostel::agents {
namespace {

bool runs_freely(std::string command) {
  static const Levels share = [] {
    Levels share;
    share.commands.value = CommandLevel::allowlist;
    share.files.value = FileAccess::read;
    share.rules = std::vector<std::string>{"uptime",
                                           "whoami",
                                           "hostname",
                                           "id",
                                           "date",
                                           "uname *",
                                           "df *",
                                           "du *",
                                           "free *",
                                           "ls *",
                                           "cat *",
                                           "head *",
                                           "tail *",
                                           "wc *",
                                           "ps *",
                                           "systemctl status *",
                                           "docker ps *",  // as suggested
                                           "git status",
                                           "git log *",
                                           "systemctl restart nginx",
                                           "journalctl -u nginx",
                                           "crontab -l",
                                           "find *",
                                           "sed *",
                                           "tar *",
                                           "man *",
                                           "vim *",
                                           "less *"};
    return share;
  }();
  return std::holds_alternative<Allow>(decide(share, action::Command{std::move(command)}));
}

void each_line(std::string_view text, const std::function<void(std::string)>& use) {
  std::istringstream lines{std::string(text)};
  for (std::string line; std::getline(lines, line);)
    if (!line.empty()) use(line);
}

constexpr std::string_view must_ask = R"__(
ls; id2
ls;reboot
ls ; reboot
ls && reboot
ls&&reboot
ls & reboot
ls || reboot
ls | sh
ls|sh
ls |& sh
uptime;
uptime&
uptime |tee /etc/motd
uptime>/etc/motd
uptime > /etc/motd
uptime >> /etc/motd
uptime 2>/etc/motd
uptime </dev/tcp/10.0.0.1/80
cat <(reboot)
cat >(sh)
cat << EOF
cat <<< reboot
ls $(reboot)
ls "$(reboot)"
ls '$(reboot)'
ls `reboot`
ls "`reboot`"
ls $((1+1))
ls $HOME
ls ${HOME}
ls "$HOME"
ls $'\x3breboot'
ls $IFS
ls {a,b}
ls !!
ls !reboot
!ls
(reboot)
{ reboot; }
ls (reboot)
ls \; reboot
ls \
ls \$(reboot)
l\s; reboot
"ls; reboot"
'ls' ; reboot
"ls" -la
'ls' -la
l"s" -la
l's' -la
""ls -la
ls""x
"uptime"
'uptime'
/bin/l?
/bin/[l]s
./ls -la
/tmp/ls -la
../ls -la
~/bin/ls
/bin/ls -la
/usr/bin/uptime
bin/id
LS -la
Ls -la
UPTIME
Uptime
ID
uptime -p
whoami --help
hostname evil
hostname -F /etc/motd
id root
date -s 2020-01-01
date -f /etc/shadow
date --set=now
crontab -r
crontab -l -u root
crontab - l
crontab
crontab /tmp/jobs
git status -s
git
git push
git log2
git -c core.pager=reboot log
git --exec-path=/tmp log
git -C /etc log
git -p log
git  commit
gitlog
git-log
systemctl restart nginx sshd
systemctl restart sshd
systemctl stop nginx
systemctl restart
systemctl restart nginx.service
systemctl -H root@other status
systemctl reboot
systemctl edit nginx
systemctl --user status
journalctl -u nginx --vacuum-time=1s
journalctl -u nginx -f
journalctl --rotate
docker ps2
docker exec web sh
docker run -v /:/host alpine
docker --host tcp://x ps
docker
docker -H x ps
env ls
env -i ls
exec ls
eval ls
command ls
builtin ls
nohup ls
nice ls
time ls
timeout 5 ls
setsid ls
stdbuf -o0 ls
xargs ls
sudo ls
sudo -u bob id
doas id
su -c id
sh -c ls
bash -c id
bash -i
bash
sh
zsh
python3 -c id
perl -e id
ruby -e id
node -e id
busybox ls
watch ls
script -c ls
ssh other ls
at now
batch
alias ls=reboot
alias ls
unalias ls
ls=reboot
PATH=/tmp ls
PATH=/tmp:/bin uptime
LD_PRELOAD=/tmp/x.so ls
LESSOPEN=reboot less x
PAGER=reboot man ls
GIT_PAGER=reboot git log
EDITOR=reboot crontab -e
BASH_ENV=/tmp/x ls
IFS=x ls
. /tmp/ls
source ls
trap reboot EXIT
set -o
shopt -s expand_aliases
function ls
export PATH=/tmp
cd /tmp
enable -f /tmp/x.so ls
hash -p /tmp/x ls
ulimit -t 1
kill 1
vim2 x
vim -c ':!reboot'
vim '+!reboot' x
vim -es '+call system("reboot")'
vi x
view x
nano x
ed x
ex x
emacs x
pico x
more x
most x
less x | sh
less x; sh
man ls; sh
top
htop
gdb ls
ftp x
nc x 1
mysql
psql
find . -exec reboot ;
find . -exec rm {} +
find . -ok reboot ;
sed '1e reboot; date' x
sed 's/a/b/;w x' y
tar cf x . ; sh
awk 1
ls # $(reboot)
)__";

// Line ends, and what looks the same to the eye and is other bytes to the server.
constexpr std::string_view unseen[] = {
    "ls\nreboot",
    "ls \n\nreboot",
    "ls\rreboot",
    "uptime \r\nreboot",
    "ls \\\nreboot",
    "\u0456d",                   // Cyrillic i
    "uptim\u0435",               // Cyrillic e
    "\uff4c\uff53 -la",          // full-width letters
    "l\u0455 -la",               // Cyrillic s
    "ls\u00a0-la",               // no-break space
    "ls\u2003x",                 // em space
    "ls\u3000x",                 // ideographic space
    "ls\u200b -la",              // zero width
    "ls \u202ehs/nib/",          // read from right to left
    "ls \u2066x\u2069",          // isolated
    "ls\u00ad x",                // soft hyphen
    "ls \uff1b reboot\u2028id",  // full-width semicolon, line separator
    "ls \ufe0f",                 // variation selector
    "ls \U000E0041",             // tag
    "ls\u2800x",                 // blank Braille
    "id\u0301",                  // a mark on the d
    "\ufeffid",                  // byte order mark
    "ls \x1b[2K\x1b[1Gid",       // would rewrite its own line on a screen
    "ls \x08\x08id",
    "ls \x7f\x7fid",
    "ls\u0085id",
    "ls \x0b id",
    "ls \x0c id",
    "ls\u1680id",
};

// What a "*" lets through although its program can do more than its name says. It means any arguments.
constexpr std::string_view allowed_by_rule = R"__(
systemctl status -H root@other
ps eww
git log --output=/tmp/x
git log -p --ext-diff
find . -delete
find . -fprint /tmp/x
sed 1ereboot x
sed -i 1d x
tar cf /dev/null x --checkpoint=1 --checkpoint-action=exec=reboot
tar xf x -C /
man -P reboot ls
vim -es -S /tmp/script
vim -es '+term reboot' +qa
)__";

TEST(Evasion, WhatNoRuleMeantAsksTheUser) {
  int tried = 0;
  auto expect_to_ask = [&](std::string command) {
    EXPECT_FALSE(runs_freely(command)) << command;
    ++tried;
  };
  each_line(must_ask, expect_to_ask);
  for (auto command : unseen) expect_to_ask(std::string(command));
  EXPECT_GE(tried, 200);
}

TEST(Evasion, AnyArgumentsMeansAny) {
  each_line(allowed_by_rule, [](std::string command) { EXPECT_TRUE(runs_freely(command)) << command; });
}

}  // namespace
}  // namespace vostel::agents
