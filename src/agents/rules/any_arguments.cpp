#include "agents/rules/any_arguments.h"

#include <algorithm>
#include <ranges>
#include <string>
#include <vector>

#include "agents/rules/characters.h"

namespace vostel::agents {
namespace {

using Words = std::vector<std::string>;

// Programs that are there to run others. The command that follows is what counts.
constexpr std::string_view launchers =
    "sudo doas env nohup time timeout nice ionice setsid stdbuf exec command builtin busybox";

// Programs that run the file which they are given first: a rule has to name it.
constexpr std::string_view interpreters =
    "sh bash dash ash zsh ksh csh tcsh fish python perl ruby node nodejs deno bun php lua tclsh java";

// Programs that run anything, by arguments in a language of their own.
constexpr std::string_view runners =
    "ssh xargs parallel watch awk gawk mawk nawk eval source . trap alias su runuser script expect at batch "
    "gdb strace ltrace flock chroot unshare nsenter systemd-run screen tmux npx psql mysql mariadb sqlite3 "
    "ftp nc ncat netcat socat";

/// What "*" doesn't cover, by program:
///   --word  this long option, however much of it is written out
///   -x      this letter, also among others behind one dash
///   -word   what begins so
///   word    this very word
///   +       a single sign: what begins with it; "=" and ":" anywhere in a word
struct Program {
  std::string_view names, uncovered;
};
constexpr Program programs[] = {
    {"apt apt-get apt-cache aptitude", "-o --option -c --config-file"},
    {"certbot",
     "-c --config --pre-hook --post-hook --deploy-hook --renew-hook --manual-auth-hook "
     "--manual-cleanup-hook"},
    {"crontab", "-e -r"},
    {"curl",
     "-o --output --output-dir -O --remote-name --remote-name-all -K --config -T --upload-file -F --form -d "
     "--data --data-ascii --data-binary --data-raw --data-urlencode --json -D --dump-header -c --cookie-jar "
     "--trace --trace-ascii --libcurl --stderr --etag-save --hsts --alt-svc -E --engine -x --unix-socket"},
    {"date", "-s --set 0 1"},
    {"dmesg", "-c -C -D -E -n --clear --read-clear --console-off --console-on --console-level"},
    {"docker podman",
     "-H --host -c --context --config run exec cp build buildx create commit up plugin --url --connection"},
    {"dpkg", "--pre-invoke --post-invoke --status-logger --root --instdir --admindir"},
    {"fd fdfind", "-x -X --exec --exec-batch"},
    {"file", "-C --compile"},
    {"find", "-exec -ok -delete -fprint -fls"},
    {"git",
     "-c --config --config-env --exec-path --exec -x --extcmd --ext-diff --output --output-directory -O -o "
     "--open-files-in-pager --upload-pack --receive-pack --template --git-dir --work-tree bisect clone "
     "config daemon difftool filter-branch instaweb mergetool send-email submodule"},
    {"hostname domainname", "-F --file -b --boot"},
    {"journalctl",
     "--cursor-file --rotate --flush --sync --vacuum-size --vacuum-time --vacuum-files --relinquish-var "
     "--smart-relinquish-var --setup-keys --update-catalog"},
    {"kubectl",
     "-s --server --kubeconfig --as attach apply cp create debug edit exec plugin port-forward proxy replace "
     "run"},
    {"less more most", "+ -o -O --log-file --LOG-FILE -k --lesskey-file --lesskey-src --lesskey-content"},
    {"make gmake", "-f --file --makefile -C --directory -E --eval -I --include-dir ="},
    {"man", "-P --pager -H --html -C --config-file -X --gxditview"},
    {"nginx", "-c -e -g -p -s"},
    {"npm", "exec x explore edit --script-shell --prefix --userconfig --globalconfig --git"},
    {"openssl", "-out --out -engine --engine -provider --provider -config --config"},
    {"rg", "--pre --hostname-bin"},
    {"rpm dnf yum",
     "-E --eval -D --define --pipe --rcfile --macros --load --root -c --config --setopt --installroot"},
    {"rsync", "-e --rsh --rsync-path --log-file --write-batch --only-write-batch"},
    {"scp sftp", "-o -S -F -D -b"},
    {"sort", "-o --output --compress-program"},
    {"ss", "-K --kill -D --diag"},
    {"sysctl", "-w --write -p --load --system ="},
    {"systemctl loginctl timedatectl hostnamectl localectl",
     "-H --host -M --machine --root --image edit link set-environment import-environment /"},
    {"tar",
     "-C --directory --one-top-level -P --absolute-names -I --use-compress-program -F --info-script "
     "--new-volume-script -T --files-from -g --listed-incremental --checkpoint-action --to-command "
     "--rsh-command --rmt-command --index-file --volno-file --remove-files :"},
    {"tcpdump", "-w -z"},
    {"tree", "-o --output"},
    {"unzip", "-d"},
    {"vi vim nvim view ex vimdiff rvim nano pico emacs emacsclient ed joe micro mcedit", "- +"},
    {"wget",
     "-O --output-document -o --output-file -a --append-output -P --directory-prefix -e --execute --config "
     "--use-askpass --post-file --body-file"},
    {"zip", "-T --test --unzip-command"},
};

bool is_one_of(std::string_view list, std::string_view word) {
  return std::ranges::count(words(list), word) > 0;
}

bool is_option(std::string_view word) { return word.starts_with('-'); }

/// Words as a program gets them from a shell.
std::string without_quotes(std::string_view word) {
  std::string plain(word);
  std::erase_if(plain, [](char sign) { return sign == '\'' || sign == '"'; });
  return plain;
}
Words without_quotes(std::span<const std::string_view> words) {
  Words plain;
  for (auto word : words) plain.push_back(without_quotes(word));
  return plain;
}

/// Whether a word is what a program's row names.
bool is_meant(std::string_view uncovered, std::string_view word) {
  if (uncovered == "=" || uncovered == ":") return word.contains(uncovered);
  if (uncovered.size() == 1 && !std::isalpha(uint8_t(uncovered[0]))) return word.starts_with(uncovered);
  if (uncovered.starts_with("--")) {
    auto name = word.substr(0, word.find('='));
    return name.size() > 2 && uncovered.starts_with(name);
  }
  if (!uncovered.starts_with('-')) return word == uncovered;
  if (uncovered.size() > 2) return word.starts_with(uncovered);
  return is_option(word) && !word.starts_with("--") && word.contains(uncovered[1]);
}

/// Whether quotes make one argument of this word and the next one.
bool goes_on(std::string_view word) {
  char open = 0;
  for (char sign : word) {
    if (open == sign)
      open = 0;
    else if (!open && (sign == '\'' || sign == '"'))
      open = sign;
  }
  return open != 0;
}

/// Whether a shell may make an option of a word, by a file's name.
bool may_become_an_option(std::string_view word) {
  bool in_quotes =
      word.size() > 1 && (word[0] == '\'' || word[0] == '"') && word.find(word[0], 1) == word.size() - 1;
  if (in_quotes) return false;
  auto plain = without_quotes(word);
  size_t pattern = plain.find_first_of("*?[");
  return pattern == 0 || (pattern != plain.npos && (is_option(plain) || plain.starts_with('+')));
}

/// Whether a script of sed's does nothing but choose and replace: "10,20p", "/error/p", "s/a/b/g".
bool only_edits_text(std::string_view script) {
  auto consists_of = [](std::string_view text, std::string_view signs) {
    return text.find_first_not_of(signs) == text.npos;
  };
  if (script.empty()) return false;
  if (consists_of(script, "0123456789,+~pdq=")) return true;
  auto slashes = std::ranges::count(script, '/');
  auto command = script.substr(script.rfind('/') + 1);
  if (script.starts_with('/')) return slashes == 2 && (command == "p" || command == "d");
  return script.starts_with("s/") && slashes == 3 && consists_of(command, "gpiI0123456789");
}

/// The script is the first argument that is no option.
bool sed_only_prints(const Words& arguments) {
  auto is_known = [](const std::string& word) {
    return !is_option(word) || word.find_first_not_of("nErsuz", 1) == word.npos;
  };
  auto script = std::ranges::find_if_not(arguments, is_option);
  return std::ranges::all_of(arguments, is_known) && (script == arguments.end() || only_edits_text(*script));
}

/// An "e" without a dash shows the secrets in the environment of others' programs. So does one behind a dash,
/// when what is there makes no sense otherwise.
bool ps_hides_environments(const Words& arguments) {
  constexpr std::string_view plain_options = "efFlLjAHTw", letters = "acefghjlmnrsuvwxLSTVXZ";
  bool names_columns = false;  // "-eo user,pid"
  for (std::string_view word : arguments) {
    if (std::exchange(names_columns, false) || word.starts_with("--")) continue;
    if (is_option(word)) {
      size_t other = word.find_first_not_of(plain_options, 1);
      names_columns = other == word.size() - 1 && word[other] == 'o';
      if (word.contains('e') && other != word.npos && !names_columns) return false;
    } else if (word.substr(0, word.find_first_not_of(letters)).contains('e')) {
      return false;
    }
  }
  return true;
}

/// "ip OBJECT" and "ip OBJECT show".
bool ip_only_shows(const Words& arguments) {
  std::vector<std::string_view> plain;
  for (auto& word : arguments) {
    if (word.starts_with("-b") && word != "-br" && word != "-brief") return false;  // a batch
    if (!is_option(word)) plain.push_back(word);
  }
  return plain.size() < 2 || is_one_of("show sh list ls get", plain[1]);
}

bool are_options(const Words& arguments) { return std::ranges::all_of(arguments, is_option); }

/// Programs that no list of words describes, with what must hold for all of their arguments.
struct Special {
  std::string_view names;
  bool (*is_covered)(const Words& arguments);
};
constexpr Special specials[] = {
    {"sed", sed_only_prints},
    {"ps", ps_hides_environments},
    {"ip", ip_only_shows},
    {"crontab hostname domainname uniq", are_options},  // another word is what they write, or where
};

/// The program that a command starts in the end; what came before it is taken away. Empty when the rule
/// leaves it open.
std::string take_program(Words& said) {
  for (bool launched = false;; launched = true) {
    // "sudo -n", "timeout 10", "nice -n 5"
    while (launched && !said.empty() && (said[0] == "-n" || std::isdigit(uint8_t(said[0][0]))))
      said.erase(said.begin());
    if (said.empty() || is_option(said[0]) || said[0].contains('=')) return {};
    auto name = said[0].substr(said[0].rfind('/') + 1);
    said.erase(said.begin());
    if (!is_one_of(launchers, name)) return name;
  }
}

}  // namespace

bool any_arguments_cover(std::span<const std::string_view> said, std::span<const std::string_view> further) {
  auto named = without_quotes(said), open = without_quotes(further);
  auto name = take_program(named);
  if (name.empty() || is_one_of(runners, name)) return false;
  auto family = name.substr(0, name.find_last_not_of("0123456789.") + 1);  // "python3.11"
  if (is_one_of(interpreters, family) && (named.empty() || is_option(named[0]))) return false;

  // Its first argument may do without the dash.
  if (name == "tar" && named.empty() && !open.empty() && !is_option(open[0])) open[0].insert(0, "-");
  bool from_file_names = std::ranges::any_of(further, may_become_an_option);
  for (auto& program : programs) {
    if (!is_one_of(program.names, name)) continue;
    auto uncovered = words(program.uncovered);
    auto is_uncovered = [&](std::string_view word) {
      return std::ranges::any_of(uncovered, [&](auto each) { return is_meant(each, word); });
    };
    if (from_file_names || std::ranges::any_of(open, is_uncovered)) return false;
  }
  named.insert(named.end(), open.begin(), open.end());
  bool unclear =
      from_file_names || std::ranges::any_of(said, goes_on) || std::ranges::any_of(further, goes_on);
  return std::ranges::none_of(specials, [&](auto& special) {
    return is_one_of(special.names, name) && (unclear || !special.is_covered(named));
  });
}

}  // namespace vostel::agents
