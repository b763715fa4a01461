import { createHash } from "node:crypto";
import { join } from "node:path";

/** Where the application listens. Each user-data folder has an address of its own. */
export function findBridgeAddress(
  userDataFolder: string,
  applicationName: string,
  platform: NodeJS.Platform = process.platform,
): string {
  if (platform !== "win32") return join(userDataFolder, "bridge.sock");
  const digest = createHash("sha256").update(userDataFolder).digest("hex");
  return `\\\\.\\pipe\\${applicationName.toLowerCase()}-bridge-${digest.slice(0, 8)}`;
}
