import { existsSync } from "node:fs";

export interface BrowserFlagOptions {
  readonly profileFolder: string;
  readonly originPort: number;
  readonly isHeadless: boolean;
  readonly debuggingPort?: string;
}

const DISABLED_FEATURES = [
  "AcceptCHFrame",
  "BackForwardCache",
  "IsolateSandboxedIframes",
  "MediaRouter",
  "OptimizationHints",
  "ProcessPerSiteUpToMainFrameThreshold",
  "SpareRendererForSitePerProcess",
  "Translate",
];

const QUIET = [
  "--disable-background-networking",
  "--disable-breakpad",
  "--disable-client-side-phishing-detection",
  "--disable-component-extensions-with-background-pages",
  "--disable-component-update",
  "--disable-crash-reporter",
  "--disable-default-apps",
  "--disable-infobars",
  "--disable-quic",
  "--disable-search-engine-choice-screen",
  "--disable-sync",
  "--metrics-recording-only",
  "--no-default-browser-check",
  "--no-first-run",
];

// A covered or minimised window goes on showing an import's progress and playing its part in it.
const UNTHROTTLED = [
  "--disable-background-timer-throttling",
  "--disable-backgrounding-occluded-windows",
  "--disable-renderer-backgrounding",
  "--disable-hang-monitor",
];

// The browser keeps no passwords for us, so it need not ask for the system's keyring.
const WITHOUT_KEYRING = ["--password-store=basic", "--use-mock-keychain"];

export function browserFlags(options: BrowserFlagOptions): string[] {
  const flags = [
    "--remote-debugging-pipe",
    "--enable-unsafe-extension-debugging",
    `--user-data-dir=${options.profileFolder}`,
    `--host-resolver-rules=MAP kestrune.localhost 127.0.0.1:${options.originPort}`,
    "--class=Kestrune",
    "--no-startup-window",
    ...QUIET,
    ...UNTHROTTLED,
    ...WITHOUT_KEYRING,
    `--disable-features=${DISABLED_FEATURES.join(",")}`,
    "--enable-features=NetworkServiceInProcess2",
  ];
  if (options.isHeadless) flags.push("--headless=new", "--screen-info={1600x1000}", "--mute-audio");
  if (options.debuggingPort) flags.push(`--remote-debugging-port=${options.debuggingPort}`);
  if (process.platform === "linux") flags.push(...linuxFlags());
  return flags;
}

function linuxFlags(): string[] {
  const flags = ["--disable-dev-shm-usage"];
  // The browser refuses to start its sandbox for root.
  if (process.getuid?.() === 0) flags.push("--no-sandbox");
  if (!existsSync("/dev/dri") && !existsSync("/dev/nvidia0")) flags.push("--disable-gpu");
  // Wayland neither tells nor takes a window's position.
  if (process.env.DISPLAY) flags.push("--ozone-platform=x11");
  return flags;
}
