# Shared by ./run and ./test.
set -euo pipefail
cd "$(dirname "${BASH_SOURCE[0]}")/.."

say() { printf '\n== %s\n' "$*"; }
fail() {
  printf '\n%s\n' "$*" >&2
  exit 1
}

# install_packages section...: asks for the password only when something is missing.
install_packages() {
  local wanted missing as_root=()
  wanted=$(awk -v sections=" $* " '/^#/ {next} /^\[/ {on = index(sections, " " substr($0, 2, length($0) - 2) " "); next} on' \
    tools/packages)
  # One question for all of them; it fails when one is unknown.
  missing=$({ dpkg-query -W -f='${db:Status-Abbrev} ${Package}\n' $wanted 2>/dev/null || true; } |
    awk -v wanted="$wanted" '/^ii/ {have[$2]} END {n = split(wanted, w); for (i = 1; i <= n; ++i) if (!(w[i] in have)) print w[i]}')
  # Other makers' nodejs brings npm along and refuses Debian's.
  if command -v npm >/dev/null; then missing=$(grep -vxE 'nodejs|npm' <<<"$missing" || true); fi
  [ -z "$missing" ] && return
  say "Installing" $missing
  if [ "$(id -u)" != 0 ]; then
    command -v sudo >/dev/null || fail "Install these packages as root, then start again: $(echo $missing)"
    as_root=(sudo)
  fi
  "${as_root[@]}" apt-get update -q || fail "The package lists could not be read. Is there a network?"
  "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -q --no-install-recommends $missing ||
    fail "Not everything could be installed. What apt-get said stands above."
}

# build tree [cmake option...] [-- target...]
build() {
  local tree=build/$1 options=() log set_up
  shift
  while [ $# -gt 0 ] && [ "$1" != -- ]; do
    options+=("$1")
    shift
  done
  [ "${1-}" = -- ] && shift
  log=$(mktemp)
  set_up=(cmake -G Ninja -S . -B "$tree" "${options[@]}")
  # With another compiler than before it begins anew, and forgets the options.
  { "${set_up[@]}" && { ! grep -q 'cache to be deleted' "$log" || "${set_up[@]}"; }; } >"$log" 2>&1 || {
    cat "$log"
    rm -f "$log"
    fail "The build could not be set up in $tree. What CMake said stands above."
  }
  rm -f "$log"
  NINJA_STATUS="[%f/%t, %es] " ninja -C "$tree" "$@" || fail "The build in $tree failed. The first error stands above."
}
