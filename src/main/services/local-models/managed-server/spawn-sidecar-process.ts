import { spawn } from "node:child_process";
import { guardProcessGroup } from "./guard-process-group.ts";
import { HAS_PROCESS_GROUPS, signalProcessGroup } from "./signal-process-group.ts";

export interface ProcessEnd {
  readonly code: number | null;
  readonly signal: NodeJS.Signals | null;
}

/** A program that was started. Each `on…` answers how to stop listening. */
export interface SidecarProcess {
  readonly pid: number | undefined;
  /** False when there is nothing left to signal. */
  kill(signal?: NodeJS.Signals): boolean;
  onExit(listener: (end: ProcessEnd) => void): () => void;
  /** Once its output has ended too. */
  onClose(listener: (end: ProcessEnd) => void): () => void;
  onError(listener: (error: Error) => void): () => void;
  onStdout(listener: (chunk: string) => void): () => void;
  onStderr(listener: (chunk: string) => void): () => void;
}

export interface SidecarProcessInput {
  readonly executablePath: string;
  readonly args: readonly string[];
  /** Beside the application's own. Unlike arguments, other users can't read it. */
  readonly environment?: NodeJS.ProcessEnv;
}

/** Starts a program that ends with the application, together with whatever it starts itself. */
export function spawnSidecarProcess({
  executablePath,
  args,
  environment,
}: SidecarProcessInput): SidecarProcess {
  const child = spawn(executablePath, args, {
    stdio: ["ignore", "pipe", "pipe"],
    env: { ...process.env, ...environment },
    windowsHide: true,
    detached: HAS_PROCESS_GROUPS,
  });
  const { pid } = child;
  const kill = (signal: NodeJS.Signals = "SIGTERM") =>
    pid !== undefined &&
    child.exitCode === null &&
    child.signalCode === null &&
    signalProcessGroup(pid, signal);
  if (pid !== undefined) {
    const guard = guardProcessGroup(pid, () => kill("SIGKILL"));
    child.once("exit", guard.release);
  }
  // Nobody may be listening any more.
  child.on("error", () => {});
  child.stdout.setEncoding("utf8");
  child.stderr.setEncoding("utf8");

  const listen =
    <Args extends unknown[]>(source: NodeJS.EventEmitter, event: string) =>
    (listener: (...args: Args) => void) => {
      source.on(event, listener as (...args: unknown[]) => void);
      return () => void source.off(event, listener as (...args: unknown[]) => void);
    };
  const onEnd = (event: "exit" | "close") => {
    const subscribe = listen<[number | null, NodeJS.Signals | null]>(child, event);
    return (listener: (end: ProcessEnd) => void) => subscribe((code, signal) => listener({ code, signal }));
  };
  return {
    pid,
    kill,
    onExit: onEnd("exit"),
    onClose: onEnd("close"),
    onError: listen<[Error]>(child, "error"),
    onStdout: listen<[string]>(child.stdout, "data"),
    onStderr: listen<[string]>(child.stderr, "data"),
  };
}
