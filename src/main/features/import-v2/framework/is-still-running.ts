import { uptime } from "node:os";
import { hasErrorCode } from "../../../libs/has-error-code.ts";

/** The same in all threads, whatever happens to the clock later. */
export const PROCESS_START_MS = Math.floor(performance.timeOrigin);

/** Whether the process that had this number at that time still runs. Later, another program or this one can have it. */
export function isStillRunning(pid: number, atMs: number): boolean {
  if (pid === process.pid) return !(atMs < PROCESS_START_MS);
  const machineStart = Date.now() - uptime() * 1000;
  return !(atMs < machineStart) && isProcessAlive(pid);
}

function isProcessAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return !hasErrorCode(error, "ESRCH");
  }
}
