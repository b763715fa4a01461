/*
 * Chooses the program and arguments that open a path or an address, or show a file in its folder.
 * Nothing is started here: the result is a description for `handOver` to run. Platforms other than
 * macOS and Windows get the freedesktop programs.
 */
import { pathToFileURL } from "node:url";
import type { SystemCommand } from "./hand-over.ts";

// A Windows path can't hold a quote, so the quotes around it hold whatever it is.
const explorer = (args: string): SystemCommand => ({
  program: "explorer.exe",
  args: [args],
  isVerbatim: true,
  ignoresExitCode: true,
});

/**
 * The path should be absolute, since one that starts with a dash could be read as an option.
 */
export function commandToOpenPath(path: string, platform: NodeJS.Platform): SystemCommand {
  if (platform === "darwin") return { program: "open", args: [path] };
  if (platform === "win32") return explorer(`"${path}"`);
  return { program: "xdg-open", args: [path] };
}

export function commandToOpenAddress(url: string, platform: NodeJS.Platform): SystemCommand {
  if (platform === "darwin") return { program: "open", args: [url] };
  if (platform === "win32") return { program: "rundll32.exe", args: ["url.dll,FileProtocolHandler", url] };
  return { program: "xdg-open", args: [url] };
}

export function commandToShowInFolder(path: string, platform: NodeJS.Platform): SystemCommand {
  if (platform === "darwin") return { program: "open", args: ["-R", path] };
  if (platform === "win32") return explorer(`/select,"${path}"`);
  // A comma would end this address within the list.
  const address = pathToFileURL(path).href.replaceAll(",", "%2C");
  return {
    program: "dbus-send",
    args: [
      "--session",
      "--print-reply",
      "--dest=org.freedesktop.FileManager1",
      "/org/freedesktop/FileManager1",
      "org.freedesktop.FileManager1.ShowItems",
      `array:string:${address}`,
      "string:",
    ],
  };
}
