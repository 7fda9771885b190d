# Sourced by ./run and ./test: what they need, and how it gets installed and built.

# Of a|b one is enough. Qt's SVG plugins are a package of their own since Debian 13.
kavel_packages="
  libasound2-plugins fonts-vlgothic
  g++ cmake ninja-build ccache mold pkg-config|pkgconf python3
  qt6-base-dev qt6-image-formats-plugins libgl-dev
  libavcodec-dev libavfilter-dev libavformat-dev libavutil-dev libswresample-dev libswscale-dev
  libboost-dev libicu-dev libexpat1-dev libuchardet-dev zlib1g-dev libsecret-1-dev libudev-dev libasound2-dev libsm-dev
  libcurl4-openssl-dev|libcurl4-gnutls-dev
  qt6-qpa-plugins qt6-wayland qt6-gtk-platformtheme xdg-utils qt6-translations-l10n fonts-inter
  glib-networking qt6-svg-plugins|qt6-svg-dev fonts-dejavu-core"
# Who has installed Qt's SVG library there without recommended packages lacks them.
compgen -G '/usr/lib/*/libQt6Svg.so.6' >/dev/null && ! compgen -G '/usr/lib/*/qt6/plugins/imageformats/libqsvg.so' \
  >/dev/null && kavel_packages+=" qt6-svg-plugins"
# Processors without SSE2 get its operations from there.
[ "$(uname -m)" = x86_64 ] || kavel_packages+=" libsimde-dev"
kavel_test_packages="
  pulseaudio-utils libzvbi-dev
  xvfb openbox weston xdotool xclip x11-utils x11-xkb-utils at-spi2-core python3-pyatspi gir1.2-gtk-3.0
  libgtest-dev libgmock-dev ffmpeg mkvtoolnix dvdauthor genisoimage mjpegtools
  openssl python3-mutagen python3-pyftpdlib python3-openssl dbus gnome-keyring libsecret-tools libdvbpsi-dev"

# The packages' own compiler, tools and libraries are taken, not those of conda or Homebrew.
PATH=/usr/bin:$PATH
unset CXX

kavel_install() { # packages: installs those that are missing
  local package present missing=
  present=$(dpkg-query -W -f ' ${Package}=${db:Status-Status} ' ${*//|/ } 2>/dev/null || true)
  for package in "$@"; do
    [[ $present =~ " "(${package//+/[+]})"=installed " ]] || missing+=", $package"
  done
  [ -n "$missing" ] || return 0
  missing=${missing#, }
  echo "Installing $missing" >&2
  local root=
  if [ "$(id -u)" != 0 ]; then
    root=sudo
    # Debian's installer lets the first user use sudo only where root got no password.
    if ! command -v sudo >/dev/null || ! { [ -t 0 ] && sudo true || sudo -n true 2>/dev/null; }; then
      echo "This needs root. Please run as root: apt-get satisfy '$missing'" >&2
      return 1
    fi
  fi
  if [ -t 2 ]; then
    kavel_get "$missing" >&2
  else
    local log=/tmp/kavel-install.$$ result=0
    kavel_get "$missing" >$log 2>&1 || { result=1; tail -20 $log >&2; }
    rm -f $log
    return $result
  fi
}

kavel_get() { # packages: with the rights that kavel_install has found
  # Another program's source of packages may be out of order, and the desktop may be installing updates.
  $root apt-get update || [ $? -lt 128 ] || return  # unless it was ended with Ctrl-C
  $root env DEBIAN_FRONTEND=noninteractive \
    apt-get satisfy -y --no-install-recommends --no-remove -o DPkg::Lock::Timeout=600 "$1"
}

kavel_build() { # preset, target: configures once and builds, quiet when all is well
  local folder=build-$1 target=$2 log jobs
  [ "$1" = release ] && folder=build
  log=$folder/build.log
  mkdir -p "$folder"
  # A copied or moved folder would build what it was made from.
  if [ ! -f "$folder/build.ninja" ] ||
    [ ! . -ef "$(sed -n 's/^CMAKE_HOME_DIRECTORY:INTERNAL=//p' "$folder/CMakeCache.txt")" ]; then
    # What another generator or folder has left there is in the way.
    cmake --preset "$1" >"$log" 2>&1 || cmake --fresh --preset "$1" >"$log" 2>&1 || { cat "$log" >&2; return 1; }
  fi
  # About as many as ninja would start. But a compiler takes up to 800 MB, and is killed when memory runs out.
  jobs=$(awk -v most=$(($(nproc) + 1)) '/^MemAvailable/ { n = int($2 / 800000) + 1; print (n < most ? n : most) }' \
    /proc/meminfo)
  if [ -t 2 ]; then
    ninja -C "$folder" -j "$jobs" "$target" >&2
  else
    ninja -C "$folder" -j "$jobs" "$target" >"$log" 2>&1 || {
      { grep -E -A12 'error|FAILED' "$log" || tail -40 "$log"; } | head -100 >&2
      return 1
    }
  fi
}
