import { join } from "node:path";

/** Where Roam keeps the files that were added to the graphs of this machine; null when that can't be told. */
export function getRoamLocalAssetsBasePath(
  platform: NodeJS.Platform = process.platform,
  environment: NodeJS.ProcessEnv = process.env,
): string | null {
  const applicationData = findApplicationData(platform, environment);
  return applicationData ? join(applicationData, "Roam Research", "local-graph-uploads") : null;
}

function findApplicationData(
  platform: NodeJS.Platform,
  { HOME, USERPROFILE, APPDATA }: NodeJS.ProcessEnv,
): string | undefined {
  const home = HOME || USERPROFILE;
  if (platform === "win32") return APPDATA;
  if (platform === "darwin") return home && join(home, "Library", "Application Support");
  return platform === "linux" && home ? join(home, ".config") : undefined;
}
