#!/bin/bash
# Runs a command with an X server of its own:  with-display.sh COMMAND...
# SIZE=1600x900 in the environment sets the size of its screen.
exec 3< <(exec setpriv --pdeathsig TERM Xvfb -displayfd 1 -screen 0 "${SIZE:-1280x1024}x24" -nolisten tcp -noreset 2>/dev/null)
server=$!
read -r number <&3 || { echo "Xvfb did not start" >&2; exit 1; }
trap 'kill $server 2>/dev/null' EXIT
DISPLAY=:$number "$@"
