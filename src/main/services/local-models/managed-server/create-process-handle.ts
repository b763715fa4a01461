import type { ManagedRuntimeJournal } from "./managed-runtime-journal.ts";
import type { ManagedRuntimeProcessHandle } from "./managed-runtime-process-handle.ts";
import { HiddenTextFilter } from "./replace-hidden-texts.ts";
import type { ProcessEnd } from "./spawn-sidecar-process.ts";

type FollowedServer = Pick<
  ManagedRuntimeProcessHandle,
  "child" | "baseUrl" | "launchKey" | "input" | "securityPolicy" | "shutdownTimeoutMs"
>;

export interface ProcessEvents {
  onEnd(handle: ManagedRuntimeProcessHandle, end: ProcessEnd): void;
  onError(handle: ManagedRuntimeProcessHandle, error: Error): void;
}

/** Follows a server from its first moment on. */
export function createProcessHandle(
  server: FollowedServer,
  journal: ManagedRuntimeJournal,
  events: ProcessEvents,
): ManagedRuntimeProcessHandle {
  const { child } = server;
  const { hiddenTexts } = journal;
  const exit = Promise.withResolvers<ProcessEnd>();
  const close = Promise.withResolvers<ProcessEnd>();
  const error = Promise.withResolvers<Error>();
  const stdout = new HiddenTextFilter(hiddenTexts, (chunk) => journal.noteOutput("stdout", chunk));
  const stderr = new HiddenTextFilter(hiddenTexts, (chunk) => journal.noteOutput("stderr", chunk));
  const handle: ManagedRuntimeProcessHandle = {
    ...server,
    removeListeners: [],
    exited: false,
    closed: false,
    stopping: false,
    exitPromise: exit.promise,
    closePromise: close.promise,
    errorPromise: error.promise,
  };
  const noteEnd = (end: ProcessEnd) => journal.noteProcess({ exitCode: end.code, signal: end.signal });
  handle.removeListeners.push(
    child.onExit((end) => {
      handle.exited = true;
      handle.exit = end;
      noteEnd(end);
      exit.resolve(end);
      events.onEnd(handle, end);
    }),
    child.onClose((end) => {
      handle.closed = true;
      handle.close = end;
      stdout.flush();
      stderr.flush();
      noteEnd(end);
      close.resolve(end);
      events.onEnd(handle, end);
    }),
    child.onError((failure) => {
      handle.error = failure;
      error.resolve(failure);
      events.onError(handle, failure);
    }),
    child.onStdout(stdout.write),
    child.onStderr(stderr.write),
  );
  return handle;
}
