import { join } from "node:path";
import type { BrowserChannel } from "../../../../../../shared/imports/found-sources.ts";
import type { SourceFiles } from "./source-files.ts";

/** A browser that may be installed. */
export interface ChromiumBrowserCandidate {
  readonly id: string;
  readonly label: string;
  readonly family: string;
  readonly channel: BrowserChannel;
  /** Where it keeps the profiles of its users. */
  readonly rootPath: string;
}

type BrowserRow = readonly [
  id: string,
  label: string,
  channel: BrowserChannel,
  mac: string | null,
  windows: string | null,
  linux: string | null,
];

const BROWSERS: readonly BrowserRow[] = [
  ["chrome", "Google Chrome", "stable", "Google/Chrome", "Google/Chrome", "google-chrome"],
  [
    "chrome-beta",
    "Google Chrome Beta",
    "beta",
    "Google/Chrome Beta",
    "Google/Chrome Beta",
    "google-chrome-beta",
  ],
  [
    "chrome-dev",
    "Google Chrome Dev",
    "dev",
    "Google/Chrome Dev",
    "Google/Chrome Dev",
    "google-chrome-unstable",
  ],
  ["chrome-canary", "Google Chrome Canary", "canary", "Google/Chrome Canary", "Google/Chrome SxS", null],
  [
    "chrome-for-testing",
    "Chrome for Testing",
    "testing",
    "Google/Chrome for Testing",
    "Google/Chrome for Testing",
    "chrome-for-testing",
  ],
  ["chromium", "Chromium", "stable", "Chromium", "Chromium", "chromium"],
  ["chromium-browser", "Chromium Browser", "stable", null, null, "chromium-browser"],
  ["edge", "Microsoft Edge", "stable", "Microsoft Edge", "Microsoft/Edge", "microsoft-edge"],
  [
    "edge-beta",
    "Microsoft Edge Beta",
    "beta",
    "Microsoft Edge Beta",
    "Microsoft/Edge Beta",
    "microsoft-edge-beta",
  ],
  ["edge-dev", "Microsoft Edge Dev", "dev", "Microsoft Edge Dev", "Microsoft/Edge Dev", "microsoft-edge-dev"],
  [
    "edge-canary",
    "Microsoft Edge Canary",
    "canary",
    "Microsoft Edge Canary",
    "Microsoft/Edge SxS",
    "microsoft-edge-canary",
  ],
  [
    "brave",
    "Brave",
    "stable",
    "BraveSoftware/Brave-Browser",
    "BraveSoftware/Brave-Browser",
    "BraveSoftware/Brave-Browser",
  ],
  ["vivaldi", "Vivaldi", "stable", "Vivaldi", "Vivaldi", "vivaldi"],
  ["opera", "Opera", "stable", "com.operasoftware.Opera", "Opera Software/Opera Stable", "opera"],
];

const FAMILY = "chromium";
/** On Windows its folder roams with the user. The others have one of their own for it there. */
const ROAMING_BROWSER = "opera";

export function listBrowserCandidates(
  files: Pick<SourceFiles, "getOsAppDataPath" | "getOsHomeUserPath">,
  platform: NodeJS.Platform = process.platform,
  environment: NodeJS.ProcessEnv = process.env,
): ChromiumBrowserCandidate[] {
  const appData = files.getOsAppDataPath();
  const localAppData = environment.LOCALAPPDATA || join(files.getOsHomeUserPath(), "AppData", "Local");
  return BROWSERS.flatMap(([id, label, channel, mac, windows, linux]) => {
    const folder = platform === "darwin" ? mac : platform === "win32" ? windows : linux;
    if (folder === null) return [];
    const rootPath =
      platform === "win32" && id !== ROAMING_BROWSER
        ? join(localAppData, folder, "User Data")
        : join(appData, folder);
    return [{ id, label, family: FAMILY, channel, rootPath }];
  });
}
