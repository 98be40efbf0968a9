#!/bin/sh
# Puts Vexel Tavrin, as it lies beside this file, into your applications menu and has it open vexel: addresses, which
# end a sign-in in the browser. Run it again when you have moved the folder.
set -eu
# Bytes, whatever the language.
export LC_ALL=C

here=$(dirname "$(readlink -f "$0")")
applications=${XDG_DATA_HOME:-$HOME/.local/share}/applications

# In a value of the entry a backslash is written twice.
value() { printf '%s' "$1" | sed 's/\\/\\\\/g'; }

launcher=$(printf '%s' "$here/vexel-tavrin" | sed 's/%/%%/g')
# Only where it must be: without a desktop environment, xdg-open can't start a program whose path is quoted.
if printf '%s' "$launcher" | grep -q '[][:space:]"'\''\\<>~|&;$*?#()`]'; then
  launcher=\"$(printf '%s' "$launcher" | sed 's/[\\"$`]/\\&/g')\"
fi

mkdir -p "$applications"
cat > "$applications/vexel-tavrin.desktop" <<ENTRY
[Desktop Entry]
Type=Application
Name=Vexel Tavrin
Comment=Work with an AI coding agent
Exec=$(value "$launcher") %u
Icon=$(value "$here/current/resources/icon.png")
Categories=Development;
StartupWMClass=vexel-tavrin
MimeType=x-scheme-handler/vexel;
ENTRY

if command -v update-desktop-database > /dev/null; then
  update-desktop-database "$applications" || true
fi
if ! xdg-mime default vexel-tavrin.desktop x-scheme-handler/vexel; then
  echo "Sign-ins in the browser can't come back to Vexel Tavrin: install xdg-utils, and run this again." >&2
fi
echo "Vexel Tavrin is in your applications menu. Its program is $here/vexel-tavrin"
