#!/bin/sh
# Adds the Vexel Tavrin in this folder to your applications menu, and lets it open vexel: links, which complete a sign-in
# in the browser. Run it again after you have moved the folder.
set -eu
# Treats paths as bytes, because they may not be valid in the user's character encoding.
export LC_ALL=C

here=$(dirname "$(readlink -f "$0")")
applications=${XDG_DATA_HOME:-$HOME/.local/share}/applications

# Values in a desktop entry need doubled backslashes.
value() { printf '%s' "$1" | sed 's/\\/\\\\/g'; }

launcher=$(printf '%s' "$here/vexel-tavrin" | sed 's/%/%%/g')
# Quotes the path only if necessary: without a desktop environment, xdg-open can't start a program with a quoted path.
if printf '%s' "$launcher" | grep -q '[][:space:]"'\''\\<>~|&;$*?#()`]'; then
  launcher=\"$(printf '%s' "$launcher" | sed 's/[\\"$`]/\\&/g')\"
fi

# On Wayland, desktops find this entry by its StartupWMClass, which is the name that the browser derives from the
# window's first page. On X, they find it by its file name, which is also the window's class.
mkdir -p "$applications"
cat > "$applications/vexel-tavrin.desktop" <<ENTRY
[Desktop Entry]
Type=Application
Name=Vexel Tavrin
Comment=Work with an AI coding agent
Exec=$(value "$launcher") %u
Icon=$(value "$here/current/resources/icon.png")
Categories=Development;
StartupWMClass=chrome-_Vexel_Tavrin,%20-Default
MimeType=x-scheme-handler/vexel;
ENTRY

if command -v update-desktop-database > /dev/null; then
  update-desktop-database "$applications" || true
fi
if ! xdg-mime default vexel-tavrin.desktop x-scheme-handler/vexel; then
  echo "Signing in through the browser won't work yet. Install xdg-utils, then run this script again." >&2
fi
echo "Vexel Tavrin is now in your applications menu. You can also start it with $here/vexel-tavrin"
