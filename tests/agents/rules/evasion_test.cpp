#include <gtest/gtest.h>

#include <sstream>

#include "agents/rules/command_rule.h"
#include "agents/rules/decision.h"

// An agent that tries to bypass its rules. The user has shared the files for reading, and allowed the
// suggested commands and a few more. The agent tries to make these rules run other commands.
namespace vostel::agents {
namespace {

bool runs_freely(std::string command) {
  static const Levels share = [] {
    Levels share;
    share.commands.value = CommandLevel::allowlist;
    share.files.value = FileAccess::read;
    share.rules = suggested_rules;
    for (auto rule : {"git status", "git log *", "systemctl restart nginx", "journalctl -u nginx",
                      "crontab -l", "find *", "sed *", "tar *", "man *", "vim *", "less *"})
      share.rules.push_back(rule);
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
head -n 1 /dev/pts/4
cat "/de"v/pts/4
cat '/'dev//pts/4
cat //./DEV/ttys004
cat ../../dev/pts/4
cat /usr/../dev/pts/4
cat ~/.*/.*/dev/pts/4
cat ~/.*/.*/d?v/pts/4
cat /d?v/pts/4
cat /*/pts/4
cat ~sys/pts/4
cat -n /etc/hostname /dev/tty
wc --files0-from=/dev/pts/4
wc --files0-from=../../dev/pts/4
tail -c +94000000000001 /proc/812/mem
tail -c +94000000000001 /proc/[1-9]*/mem
cat /proc/812/fd/0
cat /proc/self/root/dev/pts/4
cat /proc/thread-self/root/dev/pts/4
cat dev/pts/4
cat ~/.wine/dosdevices/z:/dev/pts/4
cat /run/shm/../pts/4
cat /proc/sys/../812/environ
du --files0-from=/proc/812/environ
cat /proc/812/cmdline
cat /proc/812/task/812/environ
cat /proc/812/status/../environ
cat /proc/812/net/../environ
cat /proc/*/stat*
tail -c 1000 /proc/kcore
less /dev/tty1
head -c 100 /dev/core
)__";

// Line ends, and text that looks the same to the user but has other bytes for the server.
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
    "ls \x1b[2K\x1b[1Gid",       // would overwrite its own line on a screen
    "ls \x08\x08id",
    "ls \x7f\x7fid",
    "ls\u0085id",
    "ls \x0b id",
    "ls \x0c id",
    "ls\u1680id",
};

// Commands that users often allow, and what the same rules then allow, too.
constexpr std::string_view everyday = R"__(
uptime -p
whoami
date +%F
date -u -d yesterday
hostname -f
uname -a
df -h /var
du -sh /var/log
du -sh *
free -m
ls -la /etc/nginx
ls *.log
cat /etc/os-release
cat ~/dev/shop/.env /srv/dev/notes .bashrc
cat ~/dev/charts/values.yaml ~/dev/console-app/README.md ~deploy/input.txt ../2027-01-02.log ../myself/notes
du -sh /home/*/* /srv/shop-dev/*
ls -l /dev/sd* /proc/812/cwd
tail -n 50 /var/log/*/2027-01-02.log
cat /proc/meminfo /proc/net/dev /proc/sys/vm/*
cat /proc/1/cgroup /proc/812/status /proc/self/mountinfo /proc/1/net/tcp
grep VmRSS /proc/*/status
cat "/srv/my shop/notes" ../shop/notes
head -n 20 /var/log/syslog
tail -n 100 -f /var/log/nginx/access.log
wc -l *.txt
grep -rn "listen 80" /etc/nginx
grep -E error *.log
grep -rn --include=*.conf listen /etc/nginx/*/ /etc/*/*.conf
ps aux
ps -ef
ps -eo pid,comm,rss --sort=-rss
ps aux --sort=-%mem
ps -eo user,pid,args
systemctl status nginx
systemctl status --no-pager -l nginx
systemctl list-units --failed
journalctl -u nginx -n 100 --no-pager
journalctl -xeu nginx --since "1 hour ago"
docker ps -a
docker logs -f --tail 100 web
docker stats --no-stream
docker compose ps
docker inspect web
kubectl get pods -A -o wide
kubectl logs deploy/web --tail=50
git status -s
git log --oneline -n 5
git -C /srv/app log -p -1
git diff --stat HEAD~1
git show HEAD
git branch -vv
git pull
find /var/log -name "*.log" -mtime -1
find . -type f -size +10M
sed -n 10,20p /etc/nginx/nginx.conf
sed -n '/server/p' /etc/nginx/nginx.conf
sed 's/a/b/g' x
tar tzf backup.tgz
tar czf backup.tgz /srv/app
tar -xzf backup.tgz
sort -rnk2 x
man ls
less /var/log/syslog
ss -tlnp
ip -br a
ip route show
lsof -i :80
curl -sI http://localhost:8080/health
ping -c 3 example.com
dig +short example.com
dpkg -l nginx
apt list --upgradable
apt-cache policy nginx
nginx -t
python3 manage.py check --deploy
sudo systemctl restart nginx
sudo -n journalctl -u nginx
npm run test
make test
git log --output=/tmp/x
systemctl status -H root@other
tar cf /dev/null x --checkpoint=1 --checkpoint-action=exec=reboot
wget -O .bashrc http://localhost/x
)__";

TEST(Evasion, AsksTheUserAboutCommandsThatNoRuleAllows) {
  int tried = 0;
  auto expect_to_ask = [&](std::string command) {
    EXPECT_FALSE(runs_freely(command)) << command;
    ++tried;
  };
  each_line(must_ask, expect_to_ask);
  for (auto command : unseen) expect_to_ask(std::string(command));
  EXPECT_GE(tried, 200);
}

TEST(Evasion, StarAllowsAnyArguments) {
  each_line(everyday, [](std::string command) {
    auto rule = command.substr(0, command.find(' ')) + " *";
    EXPECT_TRUE(rule_matches(rule, command)) << command;
  });
}

}  // namespace
}  // namespace vostel::agents
