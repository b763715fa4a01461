import type { ChildProcessByStdio } from "node:child_process";
import type { Readable, Writable } from "node:stream";
import spawn from "cross-spawn";
import { guardProcessGroup } from "../../local-models/managed-server/guard-process-group.ts";
import {
  HAS_PROCESS_GROUPS,
  signalProcessGroup,
} from "../../local-models/managed-server/signal-process-group.ts";

export interface RuntimeProcessInput {
  readonly executablePath: string;
  readonly args: readonly string[];
  /** The application's own unless another one is given. */
  readonly cwd?: string | undefined;
  /** All that the program gets: nothing of the application's own is added. */
  readonly env: Readonly<Record<string, string>>;
}

/** What it says on its standard error isn't read. `kill` reaches whatever it has started, too. */
export type RuntimeProcess = ChildProcessByStdio<Writable, Readable, null>;

/** Starts an assistant's program. It ends with the application at the latest, together with whatever it starts itself. */
export function spawnRuntimeProcess({ executablePath, args, cwd, env }: RuntimeProcessInput): RuntimeProcess {
  const child = spawn(executablePath, args, {
    cwd,
    env,
    windowsHide: true,
    detached: HAS_PROCESS_GROUPS,
    stdio: ["pipe", "pipe", "ignore"],
  });
  const { pid } = child;
  if (pid === undefined) return child;
  child.kill = (signal = "SIGTERM") =>
    child.exitCode === null && child.signalCode === null && signalProcessGroup(pid, signal as NodeJS.Signals);
  const guard = guardProcessGroup(pid, () => child.kill("SIGKILL"));
  child.once("exit", guard.release);
  return child;
}
