"""Carries out what the agent does on the desktop: one JSON request on each line, one answer on each line.

Only the standard library is needed to start. What else is there opens further ways: python3-dbus and python3-gi the
desktop's own portal for pointer and keys, python3-pyatspi what programs tell of their buttons, python3-pil smaller
pictures.
"""
import json
import os
import re
import shutil
import signal
import subprocess
import sys
import tempfile
import time
import urllib.request

STATE = os.environ.get("ZELK_HOME") or os.path.expanduser("~/.zelk")
TOKEN_FILE = os.path.join(STATE, "cu_portal_token")
SCREEN_FOLDER = os.path.join(STATE, "cache", "screen")
WAYLAND = bool(os.environ.get("WAYLAND_DISPLAY"))
PARENT = os.getppid()
LONGEST_TITLE = 300

KEYSYMS = {
    "return": 0xFF0D, "enter": 0xFF0D, "kp_enter": 0xFF8D, "tab": 0xFF09, "iso_left_tab": 0xFE20,
    "escape": 0xFF1B, "esc": 0xFF1B, "backspace": 0xFF08, "delete": 0xFFFF, "del": 0xFFFF, "space": 0x0020,
    "left": 0xFF51, "up": 0xFF52, "right": 0xFF53, "down": 0xFF54, "home": 0xFF50, "end": 0xFF57,
    "page_up": 0xFF55, "pageup": 0xFF55, "page_down": 0xFF56, "pagedown": 0xFF56, "insert": 0xFF63,
    "ctrl": 0xFFE3, "control": 0xFFE3, "control_l": 0xFFE3, "shift": 0xFFE1, "shift_l": 0xFFE1,
    "alt": 0xFFE9, "alt_l": 0xFFE9, "super": 0xFFEB, "meta": 0xFFEB, "cmd": 0xFFEB, "win": 0xFFEB, "super_l": 0xFFEB,
    "plus": 0x002B, "minus": 0x002D, "equal": 0x003D, "slash": 0x002F,
}
KEYSYMS.update({"f%d" % i: 0xFFBE + i - 1 for i in range(1, 13)})

# The names that command line tools know keys by.
KEY_NAMES = {
    0xFF0D: "Return", 0xFF8D: "KP_Enter", 0xFF09: "Tab", 0xFE20: "ISO_Left_Tab", 0xFF1B: "Escape",
    0xFF08: "BackSpace", 0xFFFF: "Delete", 0x0020: "space", 0xFF51: "Left", 0xFF52: "Up", 0xFF53: "Right",
    0xFF54: "Down", 0xFF50: "Home", 0xFF57: "End", 0xFF55: "Page_Up", 0xFF56: "Page_Down", 0xFF63: "Insert",
    0x002B: "plus", 0x002D: "minus", 0x003D: "equal", 0x002F: "slash",
}
KEY_NAMES.update({0xFFBE + i: "F%d" % (i + 1) for i in range(12)})
MODIFIERS = {0xFFE3: ("ctrl", "ctrl"), 0xFFE1: ("shift", "shift"), 0xFFE9: ("alt", "alt"), 0xFFEB: ("super", "logo")}

BUTTONS = {"click": 272, "double_click": 272, "right_click": 273, "middle_click": 274}
X_BUTTONS = {272: "1", 273: "3", 274: "2"}

CLICKABLE = {
    "push button", "toggle button", "radio button", "check box", "link", "menu item", "page tab", "entry", "text",
    "password text", "combo box", "list item", "tree item", "heading", "document web", "label", "table cell", "icon",
}
APPS = {
    "chrome": ["google-chrome", "google-chrome-stable", "chromium", "chromium-browser"],
    "google chrome": ["google-chrome", "google-chrome-stable", "chromium"],
    "firefox": ["firefox", "org.mozilla.firefox"],
    "brave": ["brave-browser", "brave"],
    "terminal": ["konsole", "gnome-terminal", "kitty", "alacritty", "wezterm"],
    "files": ["dolphin", "nautilus", "thunar"],
    "code": ["code", "codium"], "vscode": ["code", "codium"],
    "settings": ["systemsettings", "gnome-control-center"],
}
BROWSERS = {
    "firefox", "google-chrome", "google-chrome-stable", "chromium", "chromium-browser", "brave", "brave-browser",
    "microsoft-edge", "vivaldi",
}
BROWSER_KEYS = {
    "new_tab": "ctrl+t", "close_tab": "ctrl+w", "next_tab": "ctrl+tab", "prev_tab": "ctrl+shift+tab",
    "back": "alt+left", "forward": "alt+right", "refresh": "ctrl+r", "reload": "ctrl+r", "zoom_in": "ctrl+plus",
    "zoom_out": "ctrl+minus", "devtools": "ctrl+shift+i",
}


def text_of(value):
    return value.strip() if isinstance(value, str) else ""


def go_on():
    """Ends what is long where nobody is left who could say stop."""
    if os.getppid() != PARENT:
        sys.exit()


def run(*command, timeout=None, text=None, stays=False):
    """Status and output; None where the program is missing, hangs or can't start. One that `stays` isn't ended with
    us: the key that it holds would stay down, and what it keeps on the clipboard would be gone."""
    if not shutil.which(command[0]):
        return None
    try:
        done = subprocess.run(command, input=None if text is None else text.encode(), timeout=timeout,
                              stdin=subprocess.DEVNULL if text is None else None,
                              stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, start_new_session=stays)
        return done.returncode, done.stdout.decode("utf-8", "replace")
    except (OSError, ValueError, subprocess.TimeoutExpired):
        return None


def works(*command, **more):
    done = run(*command, **more)
    return done is not None and done[0] == 0


def gives(*command, **more):
    done = run(*command, **more)
    return done[1] if done and done[0] == 0 else None


def detach(*command):
    try:
        subprocess.Popen(command, stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL,
                         start_new_session=True)
        return True
    except OSError:
        return False


def keysym_of(character):
    code = ord(character)
    if character == "\n":
        return 0xFF0D
    if character == "\t":
        return 0xFF09
    return code if 0x20 <= code <= 0x7E else 0x01000000 + code


def keys_of(combo):
    keys = []
    for part in (piece.strip() for piece in combo.split("+")):
        if part:
            keys.append(KEYSYMS.get(part.lower(), keysym_of(part[0])))
    return keys


def key_name(keysym):
    if keysym in KEY_NAMES:
        return KEY_NAMES[keysym]
    return chr(keysym) if keysym < 0x100 else "U%04X" % (keysym - 0x01000000)


class Portal:
    """The desktop's own way to move the pointer and to type, after the person has allowed it once."""

    def __init__(self, screen):
        self.screen = screen
        self.bus = self.remote = self.cast = self.session = self.stream = None
        self.size = (1920, 1080)
        self.last_error = ""
        self.held = []  # what is pressed now: let go of it whatever happens

    def connect(self):
        if self.session:
            return True
        try:
            if self.bus is None:
                import dbus
                from dbus.mainloop.glib import DBusGMainLoop
                DBusGMainLoop(set_as_default=True)
                bus = dbus.SessionBus()
                desktop = bus.get_object("org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop")
                self.remote = dbus.Interface(desktop, "org.freedesktop.portal.RemoteDesktop")
                self.cast = dbus.Interface(desktop, "org.freedesktop.portal.ScreenCast")
                self.bus = bus
        except Exception as error:  # a package or the bus is missing
            self.last_error = "D-Bus portal init failed: %s" % error
            return False
        try:
            self.open_session()
            self.last_error = ""
            return True
        except Exception as error:
            self.last_error = str(error)
            self.session = None
            if any(word in self.last_error.lower() for word in ("declined", "failed")):
                try:
                    os.unlink(TOKEN_FILE)
                except OSError:
                    pass
            return False

    def open_session(self):
        import dbus
        name = "zelk_%d" % (time.time() * 1000)
        answer = self.ask(self.remote.CreateSession, [], {"session_handle_token": name}, "h1_" + name, 8)
        session = str(answer.get("session_handle", ""))
        if not session:
            raise RuntimeError("Portal returned empty session_handle")
        try:
            with open(TOKEN_FILE) as file:
                saved = {"restore_token": file.read().strip()}
        except OSError:
            saved = {}
        saved = {key: value for key, value in saved.items() if value}
        kept = dict(saved, persist_mode=dbus.UInt32(2))
        self.ask(self.remote.SelectDevices, [session], dict(kept, types=dbus.UInt32(3)), "h2_" + name, 8)
        try:
            self.ask(self.cast.SelectSources, [session],
                     dict(kept, types=dbus.UInt32(1), multiple=False, cursor_mode=dbus.UInt32(2)), "h3_" + name, 8)
        except Exception:
            pass  # only the pointer's absolute place is lost
        answer = self.ask(self.remote.Start, [session, ""], {}, "h4_" + name, 45)
        token = str(answer.get("restore_token", ""))
        if token:
            try:
                with open(os.open(TOKEN_FILE, os.O_WRONLY | os.O_CREAT | os.O_TRUNC | os.O_NOFOLLOW, 0o600), "w") as file:
                    file.write(token)
            except OSError:
                pass
        self.size, self.stream = self.screen(), None
        for node, properties in answer.get("streams", [])[:1]:
            self.stream = dbus.UInt32(node)
            if len(properties.get("size", ())) == 2:
                self.size = tuple(int(side) for side in properties["size"])
        self.session = session

    def ask(self, method, arguments, options, handle, seconds):
        from gi.repository import GLib
        loop, answer, signals = GLib.MainLoop(), [], []

        def take(code, results):
            answer.append((int(code), results))
            loop.quit()

        def listen(path):
            signals.append(self.bus.add_signal_receiver(
                take, "Response", "org.freedesktop.portal.Request", "org.freedesktop.portal.Desktop", path))

        caller = self.bus.get_unique_name()[1:].replace(".", "_")
        expected = "/org/freedesktop/portal/desktop/request/%s/%s" % (caller, handle)
        listen(expected)
        timer = GLib.timeout_add(int(seconds * 1000), lambda: loop.quit() or False)
        try:
            path = str(method(*arguments, dict(options, handle_token=handle), timeout=seconds))
            if path != expected:
                listen(path)
            if not answer:
                loop.run()
        finally:
            for each in signals:
                each.remove()
            if answer:
                GLib.source_remove(timer)
        if not answer:
            raise RuntimeError("Portal permission dialog timed out")
        if answer[0][0] != 0:
            raise RuntimeError("Portal request declined or failed (code=%d)" % answer[0][0])
        return answer[0][1]

    def forget(self):
        self.session = None
        self.held = []

    def move(self, x, y):
        if self.stream is not None:
            self.remote.NotifyPointerMotionAbsolute(self.session, {}, self.stream, float(x), float(y))
        else:
            self.remote.NotifyPointerMotion(self.session, {}, -10000.0, -10000.0)
            self.remote.NotifyPointerMotion(self.session, {}, float(x), float(y))

    def button(self, button, down):
        import dbus
        self.hold(("button", button), down)
        self.remote.NotifyPointerButton(self.session, {}, dbus.Int32(button), dbus.UInt32(1 if down else 0))

    def key(self, keysym, down):
        import dbus
        self.hold(("key", keysym), down)
        self.remote.NotifyKeyboardKeysym(self.session, {}, dbus.Int32(keysym), dbus.UInt32(1 if down else 0))

    def hold(self, what, down):
        if down:
            self.held.append(what)
        elif what in self.held:
            self.held.remove(what)

    def let_go(self):
        for kind, which in list(reversed(self.held)):
            try:
                self.button(which, False) if kind == "button" else self.key(which, False)
            except Exception:
                pass

    def click(self, button, count):
        for _ in range(count):
            self.button(button, True)
            time.sleep(0.025)
            self.button(button, False)
            if count > 1:
                time.sleep(0.06)

    def scroll(self, dy, dx):
        import dbus
        for axis, way, forwards in ((0, dy, dy < 0), (1, dx, dx > 0)):
            if way:
                steps = min(max(abs(way) // 80, 1), 20)
                self.remote.NotifyPointerAxisDiscrete(self.session, {}, dbus.UInt32(axis),
                                                      dbus.Int32(steps if forwards else -steps))

    def press(self, keysyms, pause=0.012):
        for keysym in keysyms:
            self.key(keysym, True)
            time.sleep(pause)
        for keysym in reversed(keysyms):
            self.key(keysym, False)
            time.sleep(pause)


class Desktop:
    def __init__(self):
        self.width, self.height = self.detected = self.detect_size()
        self.detected_at = time.monotonic()
        self.no_ydotool = False
        self.borrowed = []  # what the clipboard held before we used it
        self.owners = []    # the process of each element that was read last
        self.portal = Portal(lambda: (self.width, self.height))

    @staticmethod
    def detect_size():
        for command in (("kscreen-doctor", "-o"), ("wlr-randr",), ("hyprctl", "monitors"), ("xrandr", "--current")):
            for width, height in re.findall(r"\b(\d{3,5})x(\d{3,5})\b", gives(*command, timeout=2) or ""):
                if int(width) >= 640 and int(height) >= 480:
                    return int(width), int(height)
        return 1920, 1080

    def fit_screen(self):
        """Pictures tell the size best; where it changed since, they are old."""
        if time.monotonic() - self.detected_at < 3:
            return
        size = self.detect_size()
        if size != self.detected:
            self.width, self.height = self.detected = size
        self.detected_at = time.monotonic()

    # --- pointer and keys ---

    def place(self, request, x="x", y="y"):
        self.fit_screen()
        width, height = self.portal.size if self.portal.session else (self.width, self.height)
        first, second = float(request.get(x, 0.5)), float(request.get(y, 0.5))
        if not (abs(first) < 1e6 and abs(second) < 1e6):
            raise ValueError("Coordinates out of range")
        if 0 <= first <= 1 and 0 <= second <= 1:
            first, second = first * width, second * height
        return min(max(first, 0), width - 1), min(max(second, 0), height - 1)

    def move_by_ydotool(self, x, y):
        if self.no_ydotool:
            return False
        done = works("ydotool", "mousemove", "--absolute", "-x", str(x), "-y", str(y)) or \
            works("ydotool", "mousemove", str(x), str(y))
        self.no_ydotool = not done and not WAYLAND  # there is another way, which needs no second try of this one
        return done

    @staticmethod
    def xdotool(*words):
        """Under Wayland it ends well, and no window hears of it."""
        return not WAYLAND and works("xdotool", *words, stays=True)

    def move(self, request):
        if self.portal.connect():
            x, y = self.place(request)
            self.portal.move(x, y)
            return self.done("portal", x, y)
        x, y = self.place(request)
        at = int(x), int(y)
        via = "ydotool" if self.move_by_ydotool(*at) else "xdotool" if self.xdotool("mousemove", *map(str, at)) else ""
        return self.done(via, x, y) if via else self.fail(
            "RemoteDesktop portal declined and neither ydotool nor xdotool is installed.")

    def click(self, request, action="click"):
        button, count = BUTTONS[action], 2 if action == "double_click" else 1
        if self.portal.connect():
            x, y = self.place(request)
            self.portal.move(x, y)
            time.sleep(0.02)
            self.portal.click(button, count)
            return self.done("portal", x, y)
        x, y = self.place(request)
        if self.move_by_ydotool(int(x), int(y)):
            newer = {272: "0xC0", 273: "0xC1", 274: "0xC2"}[button]
            older = {272: "1", 273: "2", 274: "3"}[button]
            if all(works("ydotool", "click", newer) or works("ydotool", "click", older) for _ in range(count)):
                return self.done("ydotool", x, y)
        if self.xdotool("mousemove", str(int(x)), str(int(y)), "click", "--repeat", str(count), "--delay", "20",
                        X_BUTTONS[button]):
            return self.done("xdotool", x, y)
        return self.fail("Pointer control unavailable (approve KDE Remote Desktop permission or install "
                         "ydotool/xdotool).")

    def drag(self, request):
        by_portal = self.portal.connect()
        (x, y), (to_x, to_y) = self.place(request), self.place(request, "to_x", "to_y")
        reply = {"ok": True, "from": [round(x), round(y)], "to": [round(to_x), round(to_y)]}
        if by_portal:
            self.portal.move(x, y)
            time.sleep(0.03)
            self.portal.button(272, True)
            try:
                for i in range(1, 13):
                    self.portal.move(x + (to_x - x) * i / 12, y + (to_y - y) * i / 12)
                    time.sleep(0.015)
            finally:
                self.portal.button(272, False)
            return dict(reply, via="portal")
        if self.xdotool("mousemove", str(int(x)), str(int(y)), "mousedown", "1", "mousemove", str(int(to_x)),
                        str(int(to_y)), "mouseup", "1"):
            return dict(reply, via="xdotool")
        return self.fail("Drag unavailable.")

    def type(self, text):
        if not text:
            return {"ok": True, "via": "noop"}
        if self.portal.connect():
            if (len(text) > 48 or "\n" in text or not text.isascii()) and self.paste(text):
                return {"ok": True, "via": "portal"}
            for character in text:
                go_on()
                self.portal.press([keysym_of(character)], 0)
                time.sleep(0.008)
            return {"ok": True, "via": "portal"}
        for tool in (("wtype", "--", text), ("ydotool", "type", "--", text)):
            if tool[0] == "ydotool" and not text.isascii():
                continue  # it leaves such letters out and ends well
            if works(*tool):
                return {"ok": True, "via": tool[0]}
        # Few at once, since these are still typed after a stop. It would press "Linefeed", which isn't Enter. For a
        # letter that the keyboard hasn't it changes a key, and programs need time to hear of it.
        for some in re.findall(r"\n|[\x00-\x09\x0b-\x7f]{1,6}|[^\x00-\x7f]{1,3}", text.replace("\r\n", "\n")):
            go_on()
            pause = "12" if some.isascii() else "60"
            if not (self.xdotool("key", "--clearmodifiers", "Return") if some == "\n" else
                    self.xdotool("type", "--clearmodifiers", "--delay", pause, "--", some)):
                return self.fail("Typing unavailable.")
        return {"ok": True, "via": "xdotool"}

    def paste(self, text):
        """By way of the clipboard, which gets back what the person had there."""
        if not shutil.which("wl-copy"):
            return False
        before = self.clipboard()
        if before is None and gives("wl-paste", "--list-types", timeout=1.5):
            return False  # a picture, say, which we couldn't put back
        self.borrowed = [before]
        if works("wl-copy", timeout=2, text=text, stays=True):
            time.sleep(0.03)
            self.portal.press([KEYSYMS["ctrl"], ord("v")])
            time.sleep(0.25)  # until it was fetched
            self.give_back()
            return True
        self.give_back()
        return False

    def give_back(self):
        while self.borrowed:
            before = self.borrowed.pop()
            if before is None:
                works("wl-copy", "--clear", timeout=2)
            else:
                works("wl-copy", timeout=2, text=before, stays=True)

    def press(self, combo):
        keys = keys_of(combo)
        if not keys:
            return {"ok": True, "via": "noop"}
        if self.portal.connect():
            self.portal.press(keys)
            return {"ok": True, "via": "portal"}
        modifiers = [MODIFIERS[key] for key in keys if key in MODIFIERS]
        others = [key_name(key) for key in keys if key not in MODIFIERS]
        words = ["wtype"]
        for _, name in modifiers:
            words += ["-M", name]
        for name in others:
            words += ["-k", name]
        for _, name in reversed(modifiers):
            words += ["-m", name]
        if works(*words):
            return {"ok": True, "via": "wtype"}
        if self.xdotool("key", "+".join([name for name, _ in modifiers] + others)):
            return {"ok": True, "via": "xdotool"}
        return self.fail("Key combo unavailable.")

    def scroll(self, request):
        dy = -300 if request.get("dy") is None else int(request["dy"])
        dx = int(request.get("dx") or 0)
        if "x" in request and "y" in request:
            self.move(request)
        if self.portal.connect():
            self.portal.scroll(dy, dx)
            return {"ok": True, "via": "portal"}
        clicks = min(max(abs(dy) // 100, 1), 50)
        if works("ydotool", "mousemove", "-w", "--", "0", str(-clicks if dy < 0 else clicks)):
            return {"ok": True, "via": "ydotool"}
        if self.xdotool("click", "--repeat", str(clicks), "--delay", "8", "5" if dy < 0 else "4"):
            return {"ok": True, "via": "xdotool"}
        return self.fail("Scroll unavailable.")

    @staticmethod
    def clipboard():
        for command in (("wl-paste", "--no-newline", "--type", "text"), ("xclip", "-o", "-selection", "clipboard"), ("xsel", "-ob")):
            if WAYLAND == command[0].startswith("wl") or not WAYLAND:
                text = gives(*command, timeout=1.5)
                if text is not None:
                    return text
        return None

    def set_clipboard(self, text):
        for command in (("wl-copy",), ("xclip", "-i", "-selection", "clipboard"), ("xsel", "-ib")):
            if shutil.which(command[0]) and self.feed(command, text):
                return {"ok": True}
        return {"ok": False, "error": "Clipboard write unavailable"}

    @staticmethod
    def feed(command, text):
        # It goes on in the background, as the owner of what it was given.
        try:
            done = subprocess.run(command, input=text.encode(), timeout=1.5, stdout=subprocess.DEVNULL,
                                  stderr=subprocess.DEVNULL, start_new_session=True)
            return done.returncode == 0
        except (OSError, subprocess.TimeoutExpired):
            return False

    @staticmethod
    def done(via, x, y):
        return {"ok": True, "x": round(x), "y": round(y), "via": via}

    def fail(self, text):
        return {"ok": False, "error": self.portal.last_error or text}

    # --- windows ---

    def kwin(self, body):
        """What a script in the desktop's own window manager answers; None elsewhere."""
        qdbus = shutil.which("qdbus-qt6") or shutil.which("qdbus")
        if not qdbus or "KDE" not in os.environ.get("XDG_CURRENT_DESKTOP", "KDE"):
            return None
        shown = None
        try:
            import dbus
            import dbus.service
            from dbus.mainloop.glib import DBusGMainLoop
            from gi.repository import GLib
            DBusGMainLoop(set_as_default=True)
            bus = dbus.SessionBus()
            if not bus.name_has_owner("org.kde.KWin"):
                return None
            own = "app.zelk.ZelkKWin%d_%d" % (os.getpid(), time.time() * 1000 % 100000)
            loop, payload = GLib.MainLoop(), []

            class Result(dbus.service.Object):
                @dbus.service.method(own, in_signature="s")
                def report(self, text):
                    payload.append(str(text))
                    loop.quit()

            name = dbus.service.BusName(own, bus)
            shown = Result(name, "/Result")
            with tempfile.NamedTemporaryFile("w", suffix=".js", delete=False) as file:
                file.write('callDBus("%s", "/Result", "%s", "report", JSON.stringify((function () {%s})()));'
                           % (own, own, body))
            scripting = (qdbus, "org.kde.KWin", "/Scripting", "org.kde.kwin.Scripting.")
            plugin = "zelk_cu_%d" % (time.time() * 1000 % 1000000)
            try:
                if works(*scripting[:3], scripting[3] + "loadScript", file.name, plugin, timeout=2) and \
                        works(*scripting[:3], scripting[3] + "start", timeout=2):
                    GLib.timeout_add(2500, lambda: loop.quit() or False)
                    if not payload:
                        loop.run()
                works(*scripting[:3], scripting[3] + "unloadScript", plugin, timeout=1.5)
            finally:
                os.unlink(file.name)
            return json.loads(payload[0]) if payload else None
        except Exception:
            return None
        finally:
            if shown is not None:
                shown.remove_from_connection()

    def windows(self):
        self.fit_screen()
        found = self.all_windows()
        for each in found:
            each["title"] = each["title"][:LONGEST_TITLE]
        return found

    def all_windows(self):
        found = self.kwin("""
            var list = workspace.windowList ? workspace.windowList() : workspace.clientList ? workspace.clientList() : [];
            return list.filter(function (w) { return w && !w.skipTaskbar && !w.specialWindow; }).map(function (w) {
                var g = w.frameGeometry || w.geometry || {x: 0, y: 0, width: 0, height: 0};
                return {title: "" + w.caption, app: "" + (w.resourceClass || w.resourceName || ""), pid: w.pid || 0,
                        active: !!w.active, minimized: !!w.minimized, x: Math.round(g.x), y: Math.round(g.y),
                        width: Math.round(g.width), height: Math.round(g.height)};
            });""")
        if found:
            return found
        if shutil.which("hyprctl"):
            clients = self.hypr_clients()
            if clients is not None:
                return clients
        found = []
        active = (gives("xdotool", "getactivewindow", timeout=2) or "").strip()
        # A title may hold anything, also what looks like the end of a line.
        for line in (gives("wmctrl", "-lpGx", timeout=2) or "").split("\n"):
            fields = re.match(r"(0x[0-9a-f]+) +-?\d+ +(\d+) +(-?\d+) +(-?\d+) +(\d+) +(\d+) +(.*)", line, re.DOTALL)
            if not fields:
                continue
            window, pid, x, y, width, height, rest = fields.groups()
            rest = rest[:2 * LONGEST_TITLE]
            # Its class may have blanks; then comes where it runs, which some don't say.
            parts = re.match(r"(.*?) +(?:%s|N/A) (.*)" % re.escape(os.uname().nodename), rest + " ", re.DOTALL)
            app, title = parts.groups() if parts else re.split(" +", rest + "   ", maxsplit=2)[::2]
            found.append({"title": title.strip(), "app": self.class_of(app.strip()), "pid": int(pid),
                          "active": str(int(window, 16)) == active, "id": window,
                          "x": int(x), "y": int(y), "width": int(width), "height": int(height)})
        return found

    @staticmethod
    def class_of(app):
        """Of "gimp-2.10.Gimp-2.10" the second half; "Navigator.firefox" has two different ones."""
        half = len(app) // 2
        return app[half + 1:] if app[:half].lower() == app[half + 1:].lower() else app.partition(".")[2] or app

    @staticmethod
    def hypr_clients():
        try:
            clients = json.loads(gives("hyprctl", "clients", "-j", timeout=2) or "")
            return [{"title": text_of(each.get("title")), "app": text_of(each.get("class")),
                     "pid": int(each.get("pid") or 0), "active": each.get("focusHistoryID") == 0,
                     "address": text_of(each.get("address")),
                     "x": (each.get("at") or [0, 0])[0], "y": (each.get("at") or [0, 0])[1],
                     "width": (each.get("size") or [0, 0])[0], "height": (each.get("size") or [0, 0])[1]}
                    for each in clients]
        except (ValueError, AttributeError, TypeError, IndexError):
            return None

    def window_action(self, target, operation="focus", bounds=None, titles=True):
        """A program's name goes before a title, which any page may choose; without `titles` only that counts."""
        needle = target.strip().lower()
        if not needle:
            return {"ok": False, "error": "Missing app or window title"}
        bounds = bounds if isinstance(bounds, dict) else {}
        frame = {key: int(bounds.get(key) or 0) for key in ("x", "y", "width", "height")}
        answer = self.kwin("""
            var needle = %s, operation = %s, frame = %s, titles = %s;
            var list = workspace.windowList ? workspace.windowList() : workspace.clientList();
            function first(names) {
                return list.filter(function (w) { return w && !w.specialWindow && names(w)
                    .some(function (text) { return ("" + text).toLowerCase().indexOf(needle) >= 0; }); })[0];
            }
            var w = first(function (w) { return [w.resourceClass, w.resourceName]; }) ||
                (titles && first(function (w) { return [w.caption]; }));
            if (!w) return {ok: false, error: "Window not found: " + needle};
            if (operation == "close") w.closeWindow();
            else if (operation == "minimize") w.minimized = true;
            else {
                w.minimized = false;
                if (workspace.activeWindow !== undefined) workspace.activeWindow = w; else workspace.activeClient = w;
                if (operation == "maximize" && w.maximizable) w.setMaximize(true, true);
                if (operation == "move_resize" && frame.width && frame.height) w.frameGeometry = frame;
            }
            var g = w.frameGeometry || w.geometry;
            return {ok: true, title: "" + w.caption, app: "" + w.resourceClass, x: Math.round(g.x), y: Math.round(g.y),
                    width: Math.round(g.width), height: Math.round(g.height)};"""
                           % tuple(json.dumps(each) for each in (needle, operation, frame, titles)))
        if isinstance(answer, dict):
            return answer
        window = next((each for key in ("app", "title")[:2 if titles else 1] for each in self.windows()
                       if needle in each[key].lower()), None)
        if window is None:
            return {"ok": False, "error": "Window not found: %s" % needle}
        done = False
        if window.get("address"):
            address = "address:" + window["address"]
            commands = {"close": [("closewindow", address)], "minimize": [("movetoworkspacesilent", "special," + address)],
                        "maximize": [("focuswindow", address), ("fullscreen", "1")],
                        "move_resize": [("focuswindow", address)]}.get(operation, [("focuswindow", address)])
            if operation == "move_resize" and frame["width"] and frame["height"]:
                commands += [("movewindowpixel", "exact %(x)d %(y)d," % frame + address),
                             ("resizewindowpixel", "exact %(width)d %(height)d," % frame + address)]
            done = all([works("hyprctl", "dispatch", *command, timeout=2) for command in commands])
        elif window.get("id"):
            done = self.x_action(window["id"], operation, frame)
        if not done:
            return {"ok": False, "error": "Could not %s window '%s'" % (operation, target)}
        return {"ok": True, "target": target, "title": window["title"], "app": window["app"]}

    @staticmethod
    def x_action(window, operation, frame):
        by_id = ("wmctrl", "-i", "-r", window)
        if operation == "close":
            return works("wmctrl", "-i", "-c", window, timeout=2)
        if operation == "minimize":
            return works("xdotool", "windowminimize", str(int(window, 16)), timeout=2)
        if operation == "maximize":
            works(*by_id, "-b", "add,maximized_vert,maximized_horz", timeout=2)
        if operation == "move_resize" and frame["width"] and frame["height"]:
            works(*by_id, "-e", "0,%(x)d,%(y)d,%(width)d,%(height)d" % frame, timeout=2)
        return works("wmctrl", "-i", "-a", window, timeout=2)

    # --- what programs show ---

    def read_ui(self, app="", most=40, process=0):
        """Elements with their places on the desktop, as far as the program or the window manager tells them."""
        wanted, found, first = app.strip().lower(), [], ""
        self.owners = []
        self.patience = time.monotonic() + 4  # a page may have no end, and a program may hang
        try:
            import pyatspi
            from gi.repository import Atspi
            Atspi.set_timeout(500, 500)
            desktop = pyatspi.Registry.getDesktop(0)
            windows = self.windows() if WAYLAND else []
            for i in range(desktop.childCount):
                program = desktop.getChildAtIndex(i)
                if program is None or (process and self.pid_of(program) != process):
                    continue
                try:
                    name = (program.name or "").strip()
                except Exception:
                    continue  # it hangs
                if wanted and not process and wanted not in name.lower():
                    continue
                first = first or name
                # There programs know only their own window: its place has to come from elsewhere.
                shift = (0, 0)
                if WAYLAND:
                    window = next((each for each in windows if each["pid"] and each["pid"] == self.pid_of(program)), None)
                    shift = (window["x"], window["y"]) if window else None
                self.walk(pyatspi, program, 0, most, found, shift)
                self.owners += [self.pid_of(program)] * (len(found) - len(self.owners))
                if len(found) >= most:
                    break
            return {"ok": True, "app": first, "count": len(found), "elements": found}
        except Exception as error:
            return {"ok": False, "error": "AT-SPI2 unavailable: %s" % error, "elements": []}

    @staticmethod
    def pid_of(program):
        try:
            return program.get_process_id()
        except Exception:
            return 0

    def walk(self, pyatspi, node, depth, most, found, shift):
        if node is None or depth > 14 or len(found) >= most or time.monotonic() > self.patience:
            return
        try:
            role, name, text = node.getRoleName(), (node.name or "").strip(), ""
            try:
                content = node.queryText()
                text = content.getText(0, min(140, content.characterCount)).replace("\ufffc", "").strip()
            except NotImplementedError:
                pass
            # What is hidden has a place as well, where something else would be clicked.
            if role in CLICKABLE and (name or text) and node.getState().contains(pyatspi.STATE_SHOWING):
                box = node.queryComponent().getExtents(pyatspi.DESKTOP_COORDS)
                if box.width > 2 and box.height > 2 and box.x >= -10 and box.y >= -10:
                    element = {"role": role, "name": name[:80], "w": box.width, "h": box.height}
                    if shift is not None:
                        x, y = box.x + shift[0] + box.width / 2, box.y + shift[1] + box.height / 2
                        element.update(cx=round(x), cy=round(y), norm_x=round(x / self.width, 4),
                                       norm_y=round(y / self.height, 4))
                    if text and text != name:
                        element["text"] = text[:100]
                    found.append(element)
            for i in range(min(node.childCount, 40)):
                self.walk(pyatspi, node.getChildAtIndex(i), depth + 1, most, found, shift)
                if len(found) >= most:
                    return
        except Exception:
            return  # that part of it is gone, or hangs

    def click_text(self, request):
        needle = text_of(request.get("text")).lower()
        if not needle:
            return {"ok": False, "error": "Missing text to click"}
        shown = self.read_ui(text_of(request.get("app")), 120)
        if not shown["ok"]:
            return {"ok": False, "error": shown["error"]}

        def fits(element):
            """A button before a sentence that has the same word."""
            label = element["name"].lower() or element.get("text", "").lower()
            return (element["role"] in ("label", "heading", "icon", "text", "document web"), label != needle)

        for element in sorted((each for each in shown["elements"]
                               if needle in each["name"].lower() or needle in each.get("text", "").lower()), key=fits):
            if "cx" not in element:
                return {"ok": False, "error": "'%s' is there, but nobody tells where its window is" % element["name"]}
            self.uncover(self.owners[shown["elements"].index(element)], element)
            done = self.click({"x": max(element["cx"], 2), "y": max(element["cy"], 2)})
            return {"ok": done["ok"], "clicked": element, "via": done.get("via", done.get("error")),
                    "x": element["cx"], "y": element["cy"]}
        return {"ok": False, "error": "Could not find UI element containing '%s'" % needle}

    def uncover(self, process, element):
        """Another program's window may lie over it, and would be clicked."""
        windows = [each for each in self.windows() if process and each["pid"] == process]
        under = next((each for each in windows if 0 <= element["cx"] - each["x"] < each["width"] and
                      0 <= element["cy"] - each["y"] < each["height"]), None)
        if under and under.get("id") and not any(each.get("active") for each in windows):
            self.x_action(under["id"], "focus", {})
            time.sleep(0.05)

    def screenshot(self, most):
        os.makedirs(SCREEN_FOLDER, mode=0o700, exist_ok=True)
        try:
            from PIL import Image
        except ImportError:
            Image = None
        stamp = "%d-%s" % (time.time() * 1000, os.urandom(3).hex())
        raw, plain, small = (os.path.join(SCREEN_FOLDER, name % stamp)
                             for name in ("raw-%s.png", "raw-%s.ppm", "screen-%s.jpg"))
        quick = plain if Image else raw  # packing a large screen takes longer than all the rest
        for command in (("spectacle", "-b", "-n", "-f", "-o", raw), ("grim", raw), ("gnome-screenshot", "-f", raw),
                        ("scrot", quick), ("import", "-window", "root", quick)):
            if works(*command, timeout=5) and os.path.isfile(command[-1]) and os.path.getsize(command[-1]):
                raw = command[-1]
                break
        else:
            self.remove(raw, plain)
            return {"ok": False, "error": "No screenshot tool succeeded (tried spectacle, grim, gnome-screenshot, "
                                          "scrot, import)."}
        os.chmod(raw, 0o600)
        path, size = raw, (self.width, self.height)
        try:
            with Image.open(raw) as picture:
                self.width, self.height = size = picture.size
                if 0 < most < size[0]:
                    size = (most, max(1, size[1] * most // size[0]))
                    picture = picture.convert("RGB").reduce(max(1, picture.size[0] // most))
                    if picture.size != size:
                        picture = picture.resize(size, Image.LANCZOS)
                picture.convert("RGB").save(small, "JPEG", quality=82, optimize=True)
            os.chmod(small, 0o600)
            self.remove(raw)
            path = small
        except Exception as error:
            self.remove(small)
            if raw == plain:  # nobody can read it as it is
                self.remove(raw)
                return {"ok": False, "error": "The picture can't be kept: %s" % error}
            size = (self.width, self.height)
        # Their names have the time; another window may tidy up as well.
        pictures = sorted(os.listdir(SCREEN_FOLDER), key=lambda name: name.partition("-")[2], reverse=True)
        self.remove(*(os.path.join(SCREEN_FOLDER, old) for old in pictures[12:]))
        active = next((window for window in self.windows() if window.get("active")), None)
        return {"ok": True, "path": path, "image_width": size[0], "image_height": size[1], "screen_width": self.width,
                "screen_height": self.height, "active_window": active}

    @staticmethod
    def remove(*paths):
        for path in paths:
            try:
                os.unlink(path)
            except OSError:
                pass

    def inspect(self, most):
        windows = self.windows()
        compact = [{"app": each["app"], "title": each["title"][:70], "active": bool(each.get("active")),
                    "x": each["x"], "y": each["y"], "w": each["width"], "h": each["height"]} for each in windows[:18]]
        active = next((each for each in compact if each["active"]), None)
        process = next((each["pid"] for each in windows if each.get("active")), 0)
        shown = {"elements": []}
        if active and most > 0 and (process or active["app"]):
            shown = self.read_ui("", most, process) if process else shown
            if not shown["elements"] and active["app"]:
                shown = self.read_ui(active["app"], most)
        return {"ok": True, "screen_width": self.width, "screen_height": self.height, "active_window": active,
                "windows": compact, "ui_elements": shown["elements"]}

    # --- programs ---

    def open_app(self, name, titles=True):
        if not name:
            return {"ok": False, "error": "Missing app name"}
        focused = self.window_action(name, titles=False)
        if focused["ok"]:
            return dict(focused, already_open=True)
        for candidate in APPS.get(name.lower(), [name.lower(), name]):
            if not candidate.startswith("-") and shutil.which(candidate) and detach(candidate):
                return {"ok": True, "launched": candidate}
            entry = candidate if candidate.endswith(".desktop") else candidate + ".desktop"
            if works("gtk-launch", "--", entry, timeout=10):
                return {"ok": True, "launched": entry}
        focused = self.window_action(name, titles=titles)
        return dict(focused, already_open=True) if focused["ok"] else {"ok": False, "error": "Could not launch '%s'" % name}

    def browser(self, request, operation=""):
        operation = (operation or text_of(request.get("browser_action")) or text_of(request.get("op")) or "open_url").lower()
        browser = text_of(request.get("browser")) or text_of(request.get("app"))
        url, text = text_of(request.get("url")), text_of(request.get("text"))
        if operation == "history":
            if browser and "firefox" not in browser.lower():
                return {"ok": False, "error": "Browser history currently supports Firefox on Linux."}
            browser = "firefox"
        if operation in ("open_url", "navigate", "address_bar") and url:
            url, problem = self.web_address(url)
            if problem:
                return {"ok": False, "error": problem}
        if operation == "open_url":
            if not url:
                return {"ok": False, "error": "Missing url"}
            if browser.lower() in BROWSERS and shutil.which(browser.lower()) and detach(browser.lower(), url):
                return {"ok": True, "browser": browser, "url": url}
            opened = shutil.which("xdg-open") and detach("xdg-open", url)
            return {"ok": True, "url": url} if opened else {"ok": False, "error": "No browser could be started"}
        if operation == "list_tabs":
            return self.tabs(browser)
        names = [browser] if browser else ["firefox", "chrome", "chromium", "brave", "edge"]
        if not any(self.window_action(name, titles=False)["ok"] for name in names):
            opened = self.open_app(browser or "firefox", titles=False)
            if not opened["ok"]:
                return opened
            time.sleep(0.7)
        if operation in BROWSER_KEYS or operation == "history":
            done = self.press(BROWSER_KEYS.get(operation, "ctrl+h"))
            return dict(done, browser_action=operation)
        if operation in ("address_bar", "navigate", "find"):
            done = self.press("ctrl+f" if operation == "find" else "ctrl+l")
            if done["ok"] and (text if operation == "find" else url):
                time.sleep(0.06)
                done = self.type(text if operation == "find" else url)
                time.sleep(0.04)
                done = self.press("return") if done["ok"] else done
            if not done["ok"]:
                return done
            return {"ok": True, "browser_action": operation, "query" if operation == "find" else "url":
                    text if operation == "find" else url}
        if operation in ("scroll_down", "scroll_up"):
            return self.scroll({"dy": -420 if operation == "scroll_down" else 420})
        return {"ok": False, "error": "Unknown browser_action: %s" % operation}

    @staticmethod
    def web_address(url):
        if re.search(r"\s", url):
            return url, "Invalid URL containing whitespace"
        if not re.match(r"[A-Za-z][A-Za-z0-9+.-]*://", url):
            url = "https://" + url
        if not re.match(r"https?://", url, re.IGNORECASE):
            return url, "Only http:// and https:// URLs are allowed"
        return url, ""

    def tabs(self, browser):
        try:
            straight = urllib.request.build_opener(urllib.request.ProxyHandler({}))
            with straight.open("http://127.0.0.1:9222/json/list", timeout=0.6) as answer:
                pages = json.loads(answer.read(1 << 20))
            return {"ok": True, "source": "cdp", "tabs": [
                {key: text_of(page.get(key))[:LONGEST_TITLE] for key in ("title", "url", "id")} for page in pages
                if page.get("type") == "page"]}
        except Exception:
            shown = self.read_ui(browser or "firefox", 60)
            return {"ok": True, "source": "at-spi",
                    "tabs": [each for each in shown["elements"] if each["role"] == "page tab"]}

    # --- requests ---

    def handle(self, request):
        if not isinstance(request, dict):
            raise ValueError("Expected an object")
        action = str(request.get("action") or request.get("op") or "").strip().lower()
        app, title, text = (text_of(request.get(key)) for key in ("app", "title", "text"))
        count = lambda least, usual: min(max(int(usual if request.get("max_items") is None else request["max_items"]), least), 120)
        if action in ("inspect_state", "state", "desktop_state"):
            return self.inspect(count(0, 16))
        if action in ("pill", "callout", "highlight", "point"):
            return {"ok": True, "shown": action}
        if action == "list_windows":
            return {"ok": True, "windows": self.windows(), "screen_width": self.width, "screen_height": self.height}
        if action == "list_apps":
            windows = self.windows()
            names = {": ".join(part for part in (each["app"], each["title"]) if part) for each in windows}
            return {"ok": True, "apps": sorted(name for name in names if name), "windows": windows}
        if action == "focus_window":
            return self.window_action(app or title or text)
        if action == "window_action":
            operation = text_of(request.get("window_op")) or (text_of(request.get("op")) if request.get("action") else "")
            return self.window_action(app or title, operation or "focus", request.get("bounds"))
        if action in ("read_ui", "read_screen"):
            return self.read_ui(app, count(1, 40))
        if action == "click_text":
            return self.click_text(request)
        if action == "screenshot":
            return self.screenshot(int(request.get("max_width") or 1280))
        if action == "open_app":
            return self.open_app(app)
        if action == "open_url":
            return self.browser(request, "open_url")
        if action == "browser":
            return self.browser(request)
        if action == "move":
            return self.move(request)
        if action in BUTTONS:
            return self.click(request, action)
        if action == "drag":
            return self.drag(request)
        if action == "type":
            return self.type(request["text"] if isinstance(request.get("text"), str) else "")
        if action == "key":
            return self.press(text_of(request.get("combo")) or text)
        if action == "scroll":
            return self.scroll(request)
        if action == "clipboard_get":
            held = self.clipboard()
            return {"ok": False, "error": "Clipboard read unavailable"} if held is None else \
                {"ok": True, "text": held[:8000]}
        if action == "clipboard_set":
            return self.set_clipboard(request["text"] if isinstance(request.get("text"), str) else "")
        if action == "wait":
            time.sleep(min(max(int(request.get("ms") or 300), 10), 10000) / 1000)
            return {"ok": True, "waited_ms": min(max(int(request.get("ms") or 300), 10), 10000)}
        return {"ok": False, "error": "Unknown Linux computer_use action: %s" % action}


def main():
    # What libraries print goes where nobody reads answers.
    answers = os.fdopen(os.dup(1), "w", buffering=1, encoding="utf-8", errors="replace")
    os.dup2(2, 1)
    desktop = Desktop()

    def end(*_):
        desktop.portal.let_go()
        desktop.give_back()
        os._exit(0)

    signal.signal(signal.SIGTERM, end)
    try:
        for line in sys.stdin:
            if not line.strip():
                continue
            request = None
            try:
                request = json.loads(line)
                reply = desktop.handle(request)
            except Exception as error:
                reply = {"ok": False, "error": str(error) or type(error).__name__}
                if "DBus" in type(error).__name__ or "org.freedesktop" in str(error):
                    desktop.portal.forget()
            if isinstance(request, dict) and "id" in request:
                reply = dict(reply, id=request["id"])
            answers.write(json.dumps(reply, separators=(",", ":"), ensure_ascii=False) + "\n")
    finally:
        end()


if __name__ == "__main__":
    main()
