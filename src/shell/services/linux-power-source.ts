import type { PowerNotice, PowerSource } from "./power-source.ts";

const NOTICES: Readonly<Record<string, PowerNotice>> = {
  "PrepareForSleep true": ["suspend", undefined],
  "PrepareForSleep false": ["resume", undefined],
  "PrepareForShutdown true": ["shutdown", undefined],
  "LockedHint true": ["lock", undefined],
  "LockedHint false": ["unlock", undefined],
  "OnBattery true": ["battery", undefined],
  "OnBattery false": ["mains", undefined],
};

const CHANGED_PROPERTIES = "interface='org.freedesktop.DBus.Properties',member='PropertiesChanged'";

/** Follows the login manager and the power daemon on the system's message bus. */
export function linuxPowerSource(sessionId = process.env.XDG_SESSION_ID): PowerSource {
  // Where the session is unknown, any of this machine counts.
  const session = sessionId
    ? `path='/org/freedesktop/login1/session/${busLabel(sessionId)}'`
    : "path_namespace='/org/freedesktop/login1/session'";
  return {
    command: "dbus-monitor",
    args: [
      "--system",
      "type='signal',sender='org.freedesktop.login1',interface='org.freedesktop.login1.Manager',member='PrepareForSleep'",
      "type='signal',sender='org.freedesktop.login1',interface='org.freedesktop.login1.Manager',member='PrepareForShutdown'",
      `type='signal',sender='org.freedesktop.login1',${CHANGED_PROPERTIES},${session}`,
      `type='signal',sender='org.freedesktop.UPower',${CHANGED_PROPERTIES},path='/org/freedesktop/UPower'`,
    ],
    createReader() {
      // A value stands alone in the line below its name.
      let name = "";
      return (line) => {
        name = /; member=(\w+)$/.exec(line)?.[1] ?? /^\s+string "(\w*)"$/.exec(line)?.[1] ?? name;
        const [, value] = /\bboolean (true|false)$/.exec(line) ?? [];
        return value ? NOTICES[`${name} ${value}`] : undefined;
      };
    },
  };
}

/** The bus writes every character but letters and digits, and a leading digit, as its code. */
function busLabel(text: string): string {
  return text.replace(
    /^\d|[^a-z\d]/gi,
    (character) => `_${character.charCodeAt(0).toString(16).padStart(2, "0")}`,
  );
}
