import { messageOf } from "../../../../libs/message-of.ts";
import { UnusableExportError } from "../../shared/unusable-export-error.ts";

const ADVICE = "Please choose a backup of Roam that ends in .edn or .msgpack, or export the graph again.";

/** Says what is wrong with a backup, unless the computer is to blame. */
export function explainUnusableBackup(failure: string, cause: unknown): Error {
  const message = `${failure}: ${messageOf(cause)}`;
  const code = findSystemCode(cause);
  if (code !== undefined) return Object.assign(new Error(message, { cause }), { code });
  return new UnusableExportError(`${message}. ${ADVICE}`, { cause });
}

/** Such as "ENOSPC", of a call to the system that failed. */
function findSystemCode(error: unknown): unknown {
  if (!(error instanceof Error)) return undefined;
  return "syscall" in error && "code" in error ? error.code : findSystemCode(error.cause);
}
