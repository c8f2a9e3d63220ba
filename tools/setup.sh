# Sourced by the project's commands: installs what the build needs, where it is missing.
set -euo pipefail
cd "$(dirname "${BASH_SOURCE[0]}")/.."

# quietly WHAT COMMAND...: says what goes on, and shows the command's output only when it fails.
quietly() {
  local output
  echo "$1 ..." >&2 && shift
  output=$("$@" 2>&1) || { echo "$output" >&2 && return 1; }
}

# need PACKAGES...
need() {
  local package missing=() as_root=()
  for package in "$@"; do
    dpkg-query -W -f '${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing+=("$package")
  done
  ((${#missing[@]})) || return 0
  [ "$(id -u)" = 0 ] || as_root=(sudo)
  quietly "Looking for packages" "${as_root[@]}" apt-get update
  quietly "Installing ${missing[*]}" \
    "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y --no-install-recommends "${missing[@]}"
}
need cmake g++ libcjson-dev libgmock-dev libgtest-dev libssl-dev ninja-build pkg-config

# build FOLDER TARGETS... -- CMAKE-OPTIONS...
build() {
  local folder=$1 targets=() && shift
  while (($#)) && [ "$1" != -- ]; do targets+=("$1") && shift; done
  (($#)) && shift
  cmake -S . -B "$folder" -G Ninja -DCMAKE_CXX_COMPILER_LAUNCHER="$(command -v ccache || true)" -DZORP_TESTS=ON "$@" >/dev/null &&
    cmake --build "$folder" ${targets[@]+--target "${targets[@]}"}
}
