import { spawnSync } from "node:child_process";

/** Whether a program can lead a group of its own, with which all that it starts is reached. */
export const HAS_PROCESS_GROUPS = process.platform !== "win32";

/** Signals a program and whatever it has started. False when none of it runs any more. */
export function signalProcessGroup(leaderId: number, signal: NodeJS.Signals): boolean {
  if (!HAS_PROCESS_GROUPS) {
    const { status } = spawnSync("taskkill", ["/pid", String(leaderId), "/t", "/f"], { windowsHide: true });
    return status === 0;
  }
  try {
    return process.kill(-leaderId, signal);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ESRCH") return false;
    throw error;
  }
}
