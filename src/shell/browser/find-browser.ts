/*
 * Finds the program file of a Chromium-based browser. A name in `KESTRUNE_BROWSER` decides alone,
 * even when it is wrong; without one, `usualPlaces` lists the candidates for the platform and the
 * first that exists wins. Both failures end in a `BrowserStartError` whose message tells the user
 * what to do.
 */
import { existsSync } from "node:fs";
import { posix, win32 } from "node:path";
import { BrowserStartError } from "./browser-start-error.ts";

type Environment = Readonly<Record<string, string | undefined>>;

const LINUX_PROGRAMS = [
  "chromium",
  "chromium-browser",
  "google-chrome",
  "google-chrome-stable",
  "microsoft-edge",
  "microsoft-edge-stable",
  "brave-browser",
  "vivaldi",
];
const LINUX_FOLDERS = ["/usr/bin", "/usr/local/bin", "/snap/bin"];

const MAC_APPLICATIONS = ["Google Chrome", "Chromium", "Microsoft Edge", "Brave Browser", "Vivaldi"];

const WINDOWS_PROGRAMS = [
  "Google\\Chrome\\Application\\chrome.exe",
  "Chromium\\Application\\chrome.exe",
  "Microsoft\\Edge\\Application\\msedge.exe",
  "BraveSoftware\\Brave-Browser\\Application\\brave.exe",
  "Vivaldi\\Application\\vivaldi.exe",
];

/** The browser that shows our windows: the one that the user named, else the first that is installed. */
export function findBrowser(
  environment: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
  exists: (path: string) => boolean = existsSync,
): string {
  const named = environment.KESTRUNE_BROWSER;
  // An empty value counts as none.
  if (named) {
    if (exists(named)) return named;
    throw new BrowserStartError(
      "browser-not-found",
      `KESTRUNE_BROWSER names "${named}", but there is no such file.`,
    );
  }
  const found = usualPlaces(environment, platform).find(exists);
  if (found) return found;
  throw new BrowserStartError(
    "browser-not-found",
    "Kestrune shows its window with a Chromium-based browser, and none was found. " +
      "Install Chromium or Google Chrome, or name another one in KESTRUNE_BROWSER.",
  );
}

function usualPlaces(environment: Environment, platform: NodeJS.Platform): string[] {
  if (platform === "darwin") {
    // Without HOME the second folder is "/Applications" again, which merely repeats the checks.
    const folders = ["/Applications", posix.join(environment.HOME ?? "/", "Applications")];
    return MAC_APPLICATIONS.flatMap((name) =>
      folders.map((folder) => `${folder}/${name}.app/Contents/MacOS/${name}`),
    );
  }
  if (platform === "win32") {
    const folders = [environment.ProgramFiles, environment["ProgramFiles(x86)"], environment.LOCALAPPDATA];
    // A variable that is not set has to go first, since `win32.join` throws on undefined.
    return WINDOWS_PROGRAMS.flatMap((program) =>
      folders.filter((folder) => folder !== undefined).map((folder) => win32.join(folder, program)),
    );
  }
  // An empty part would turn into the relative path "chromium", looked up in the current folder.
  const onPath = (environment.PATH ?? "").split(":").filter((folder) => folder !== "");
  // The set keeps the first of equal folders, so the order of PATH stands.
  const folders = [...new Set([...onPath, ...LINUX_FOLDERS])];
  // The program counts before the folder: "chromium" in the last folder wins over "google-chrome"
  // in the first.
  return LINUX_PROGRAMS.flatMap((program) => folders.map((folder) => posix.join(folder, program)));
}
