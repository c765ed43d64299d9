# Shared by ./run and ./test.
set -euo pipefail
cd "$(dirname "${BASH_SOURCE[0]}")/.."

say() { printf '\n== %s\n' "$*"; }
fail() {
  printf '\n%s\n' "$*" >&2
  exit 1
}

# as_root command...
as_root() {
  if [ "$(id -u)" = 0 ]; then "$@"; else sudo "$@"; fi
}

# apt argument...: a fresh desktop installs things by itself, and only one can at a time.
apt() {
  local errors told= holder result
  errors=$(mktemp)
  until as_root env DEBIAN_FRONTEND=noninteractive LANGUAGE=C apt-get -q "$@" 2>"$errors"; do
    result=$?
    if ! grep -qF 'Could not get lock' "$errors"; then  # one that cannot be opened will never come free
      cat "$errors" >&2
      rm -f "$errors"
      return $result
    fi
    holder=$(grep -oE '[0-9]+ \([^)]+\)' "$errors" | head -1 || true)  # of another container it is unknown
    [ "$told" ] || say "Another installation is at work${holder:+: $holder}. This one waits for its end."
    told=yes
    sleep 3
  done
  cat "$errors" >&2
  rm -f "$errors"
}

# install_packages section...: asks for the password only when something is missing.
install_packages() {
  local wanted missing plan removed new unit
  wanted=$(awk -v sections=" $* " '/^#/ {next} /^\[/ {on = index(sections, " " substr($0, 2, length($0) - 2) " "); next} on' \
    tools/packages)
  # One question for all of them; it fails when one is unknown.
  missing=$({ dpkg-query -W -f='${db:Status-Abbrev} ${Package}\n' $wanted 2>/dev/null || true; } |
    awk -v wanted="$wanted" '/^ii/ {have[$2]} END {n = split(wanted, w); for (i = 1; i <= n; ++i) if (!(w[i] in have)) print w[i]}')
  # Other makers' nodejs brings npm along and refuses Debian's.
  if command -v npm >/dev/null; then missing=$(grep -vxE 'nodejs|npm' <<<"$missing" || true); fi
  [ -z "$missing" ] && return
  say "Packages of Debian are missing:" $missing
  [ "$(id -u)" = 0 ] || command -v sudo >/dev/null ||
    fail "Install them as root, then start again: apt-get install --no-install-recommends $(echo $missing)"
  apt update || fail "The package lists could not be read. Is there a network? What apt-get said stands above."

  plan=$(LC_ALL=C apt-get install --assume-no --no-install-recommends -o Debug::NoLocking=1 $missing 2>&1 || true)
  removed=$(awk '/^[^ ]/ {on = /REMOVED:$/; next} on' <<<"$plan")
  [ -z "$removed" ] || [ "${CI-}" ] ||
    fail "Nothing is installed, since apt-get would remove what you have:" $removed
  say "With what they need: $(sed -nE 's/.* ([0-9]+) newly installed.*/\1 packages/p
    s/^Need to get ([^/]*\/)?(.*) of archives\./, \2 to fetch/p
    s/^After this operation, (.*) of additional.*/, \1 on the disk/p' <<<"$plan" | tr -d '\n')"
  # Servers that only tests and the demo start must not start with the computer. Who has one of his own keeps it.
  new=" $(awk '/^[^ ]/ {on = /NEW packages/; next} on' <<<"$plan" | xargs) "
  for unit in dovecot-core:dovecot.service dovecot-core:dovecot.socket postfix:postfix.service sogo:sogo.service \
    memcached:memcached.service postgresql-common:postgresql.service; do
    if [[ $new == *" ${unit%:*} "* && ! -e /etc/systemd/system/${unit#*:} ]]; then
      as_root mkdir -p /etc/systemd/system
      as_root ln -sf /dev/null "/etc/systemd/system/${unit#*:}"  # masked
    fi
  done
  apt install -y --no-install-recommends $missing ||
    fail "Not everything could be installed. What apt-get said stands above."
}

# set_up tree [cmake option...]
set_up() {
  local tree=build/$1 log command
  shift
  log=$(mktemp)
  command=(cmake -G Ninja -S . -B "$tree" "$@")
  # With another compiler than before it begins anew, and forgets the options.
  { "${command[@]}" && { ! grep -q 'cache to be deleted' "$log" || "${command[@]}"; }; } >"$log" 2>&1 || {
    cat "$log"
    rm -f "$log"
    fail "The build could not be set up in $tree. What CMake said stands above."
  }
  rm -f "$log"
}

# compile tree [target...]: with one job for each free GB, since the compiler takes about as much.
compile() {
  local tree=build/$1 jobs free steps built minutes
  shift
  jobs=$(($(nproc) + 2))
  free=$(awk '/^MemAvailable/ {print int($2 / 1048576)}' /proc/meminfo)
  if [ "$free" -lt "$jobs" ]; then jobs=$((free > 0 ? free : 1)); fi
  # A step takes one processor about 4 s.
  steps=$(ninja -C "$tree" -t commands "${@:-all}" 2>/dev/null | wc -l || true)
  built=$(cat "$tree/.ninja_log" 2>/dev/null | wc -l || true)
  minutes=$(((steps - built) * 4 / 60 / (jobs < $(nproc) ? jobs : $(nproc))))
  [ "$minutes" -lt 2 ] || say "Building takes about $minutes minutes this first time."
  NINJA_STATUS="[%f/%t, %es] " ninja -C "$tree" -j "$jobs" "$@" || fail "The build in $tree failed. The first error stands above."
}
