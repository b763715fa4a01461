import { spawn } from "node:child_process";
import { locateWorkerScript } from "../../../core/workers/locate-worker-script.ts";
import { HAS_PROCESS_GROUPS } from "./signal-process-group.ts";

/**
 * Ends whatever is left of a group with the guard's input: when it is released, or the application is gone. A guard that
 * is lost itself is reported.
 */
export function guardProcessGroup(leaderId: number, onLoss: () => void): { release(): void } {
  const guard = spawn(process.execPath, [locateWorkerScript("process-group-guard.ts"), String(leaderId)], {
    stdio: ["pipe", "ignore", "ignore"],
    windowsHide: true,
    // Of its own group, it doesn't hear what ends the application.
    detached: true,
  });
  guard.on("error", onLoss);
  guard.on("exit", onLoss);
  guard.stdin.on("error", () => {});
  guard.unref();
  // Where the program's end frees its id at once, that may belong to another one by now.
  return { release: () => void (HAS_PROCESS_GROUPS ? guard.stdin.end() : guard.kill()) };
}
