import { existsSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { type Browser, connect } from "puppeteer-core";
import { until } from "./until.ts";

const START_TIMEOUT_MS = 40_000;

/** Connects to the browser of this profile as soon as it listens. */
export async function connectBrowser(profile: string): Promise<Browser> {
  const file = portFile(profile);
  const readPort = () => existsSync(file) && /^\d+(?=\n)/.exec(readFileSync(file, "utf8"))?.[0];
  const port = await until(readPort, START_TIMEOUT_MS);
  return connect({ browserURL: `http://127.0.0.1:${port}`, defaultViewport: null });
}

/** To be called before a start: an earlier browser's port means nothing any more. */
export function forgetPort(profile: string): void {
  if (existsSync(portFile(profile))) rmSync(portFile(profile));
}

function portFile(profile: string): string {
  return join(profile, "DevToolsActivePort");
}
