import { execFile } from "node:child_process";
import { promisify } from "node:util";

const TIMEOUT_MS = 15_000;

/** Has the platform's own program open a path. No command shell reads the path, except where Windows has no other. */
export async function openWithOsCommand(path: string): Promise<void> {
  const { program, args } = openingCommand(path, process.platform);
  await promisify(execFile)(program, args, { timeout: TIMEOUT_MS, windowsVerbatimArguments: true });
}

export function openingCommand(path: string, platform: NodeJS.Platform): { program: string; args: string[] } {
  if (platform === "darwin") return { program: "open", args: [path] };
  if (platform !== "win32") return { program: "xdg-open", args: [path] };
  // Between quotes, "cmd" takes everything as it is but the names of variables.
  if (path.includes("%")) throw new Error(`The command that opens files can't be given a "%": ${path}`);
  return { program: "cmd", args: ["/c", "start", '""', `"${path.replaceAll('"', '""')}"`] };
}
