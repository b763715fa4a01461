import type { ManagedRuntimeSecurityPolicy } from "./create-managed-runtime-security-policy.ts";
import type { ManagedRuntimeLaunchInput } from "./managed-runtime-launch-input.ts";
import type { ProcessEnd, SidecarProcess } from "./spawn-sidecar-process.ts";

/** A server that was started, and what has become of it. */
export interface ManagedRuntimeProcessHandle {
  readonly child: SidecarProcess;
  readonly baseUrl: string;
  readonly launchKey: string;
  readonly input: ManagedRuntimeLaunchInput;
  readonly securityPolicy: ManagedRuntimeSecurityPolicy;
  readonly shutdownTimeoutMs: number;
  readonly removeListeners: (() => void)[];
  exited: boolean;
  closed: boolean;
  /** Set before it is told to stop, so that its end is no failure. */
  stopping: boolean;
  exit?: ProcessEnd;
  close?: ProcessEnd;
  error?: Error;
  /** The attempt to stop it that is under way. */
  stop?: Promise<void> | undefined;
  readonly exitPromise: Promise<ProcessEnd>;
  readonly closePromise: Promise<ProcessEnd>;
  /** Never settles for a process without an error. */
  readonly errorPromise: Promise<Error>;
}

export function hasEnded({ exited, closed }: ManagedRuntimeProcessHandle): boolean {
  return exited || closed;
}

export function disposeProcess({ removeListeners }: ManagedRuntimeProcessHandle): void {
  for (const remove of removeListeners.splice(0)) remove();
}
