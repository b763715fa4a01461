import { spawn } from "node:child_process";
import { once } from "node:events";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { FaultLabel } from "../fault-labels.ts";

/** Has a process of its own work on a datastore's folder and be killed at a point. Gives the process's id. */
export async function runDoomedWriter(
  task: "commit" | "reconcile" | "compact",
  datastoreDir: string,
  killAt: FaultLabel,
): Promise<number> {
  const script = join(import.meta.dirname, "doomed-writer.ts");
  const child = spawn(process.execPath, [script, task, datastoreDir, killAt], {
    // Most of its time goes into compiling what the application has compiled before.
    env: { ...process.env, NODE_COMPILE_CACHE: join(tmpdir(), "node-compile-cache") },
    stdio: ["ignore", "ignore", "inherit"],
  });
  const [code, signal] = await once(child, "exit");
  if (signal !== "SIGKILL") throw new Error(`${task} never came to ${killAt}, and ended with ${code}`);
  return child.pid ?? 0;
}
