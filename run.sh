#!/bin/bash
# Installs the packages that are missing, builds the viewer, makes its sample anatomy and starts it.
#
#   ./run.sh [OPTION...]     options go to the program; --help after -- lists its own
#   ./run.sh --help          this text
#
# Works on Debian 12, as root or with sudo; neither is needed once the packages are there.
# The program and all files that it writes lie in build/program/.
. "$(dirname "$0")/build.sh"

[ "$1" = --help ] && { help_of run.sh; exit; }
[ "$1" = -- ] && shift
[ -n "$DISPLAY$WAYLAND_DISPLAY$SDL_VIDEODRIVER" ] || stop "There is no display for the viewer's window: DISPLAY is not set. Start it from a desktop."

install_packages run
build default osmara make_content
say "Making the sample anatomy, where it is missing or old"
build/content/make_content build/program || exit 1
say "Starting"
# The system may take seconds to hand over a large scan's memory in small pages.
export GLIBC_TUNABLES=${GLIBC_TUNABLES-glibc.malloc.hugetlb=1}
exec build/program/osmara "$@"
