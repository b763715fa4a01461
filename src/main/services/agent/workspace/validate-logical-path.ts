import { posix } from "node:path";
import { AgentWorkspaceError } from "./agent-workspace-error.ts";

const DRIVE = /^[a-z]:(?:$|[\\/])/i;
// Windows takes what follows a colon for a part of the same file, and drops dots and blanks at the end of a name.
const UNSAFE_NAME = /^$|[\p{Cc}<>:"|?*]|[. ]$/u;
const DEVICE = /^(?:con|prn|aux|nul|conin\$|conout\$|(?:com|lpt)[\d¹²³]) *(?:\.|$)/i;

/** Returns the path of a file below its workspace's folder, unless it could name anything else on any system. */
export function validateLogicalPath(path: string): string {
  const isSafe =
    // Half a character would be stored as another one.
    path.isWellFormed() &&
    !path.includes("\\") &&
    !posix.isAbsolute(path) &&
    !DRIVE.test(path) &&
    path.split("/").every((name) => !UNSAFE_NAME.test(name) && !DEVICE.test(name)) &&
    posix.normalize(path) === path;
  if (!isSafe) throw new AgentWorkspaceError("invalid_logical_path", "Workspace logical path is invalid");
  return path;
}
