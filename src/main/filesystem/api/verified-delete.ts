import { NotFoundError } from "../paths/file-system-errors.ts";
import { formatEventError } from "../paths/format-event-error.ts";
import type { FileSystemServices } from "./context-file-access.ts";

export interface VerifiedDeleteOptions {
  readonly maxRetries?: number;
  /** In milliseconds. */
  readonly retryDelay?: number;
  /** How many entries are named when the folder survives. */
  readonly remainingEntryLimit?: number;
  readonly recursive?: boolean;
  readonly force?: boolean;
  /** Stands in all events instead of the folder's path, which no error text tells then either. */
  readonly eventPath?: string;
}

export interface VerifiedDeleteError {
  readonly stage: "presence-before" | "delete" | "presence-after" | "remaining-target";
  readonly name: string;
  readonly message: string;
}

export interface VerifiedDeleteResult {
  readonly path: string;
  /** Whether the folder is gone, whatever the removal itself reported. */
  readonly success: boolean;
  readonly existedBefore: boolean;
  readonly verifiedAbsent: boolean;
  readonly attempts: number;
  readonly retryPolicy: { readonly maxRetries: number; readonly retryDelay: number };
  readonly remainingEntries?: readonly string[];
  readonly error?: VerifiedDeleteError;
}

const STILL_PRESENT: VerifiedDeleteError = {
  stage: "remaining-target",
  name: "DirectoryStillPresentError",
  message: "Directory still exists after verified delete",
};

/** Removes a folder and makes sure that it is gone. Failures are told in the result. */
export async function deleteVerified(
  { vfs, fai }: Pick<FileSystemServices, "vfs" | "fai">,
  path: string,
  options: VerifiedDeleteOptions,
): Promise<VerifiedDeleteResult> {
  const { maxRetries = 5, retryDelay = 100, remainingEntryLimit = 10, eventPath } = options;
  const { recursive = true, force = true } = options;
  const redactError = eventPath !== undefined;
  const toError = (error: unknown, stage: VerifiedDeleteError["stage"]) =>
    toVerifiedDeleteError(error, stage, redactError);
  const result = (
    outcome: Omit<VerifiedDeleteResult, "path" | "success" | "retryPolicy">,
  ): VerifiedDeleteResult => ({
    path,
    success: outcome.verifiedAbsent,
    ...outcome,
    retryPolicy: { maxRetries, retryDelay },
  });

  const before = await checkVerifiedDeletePresence(vfs, path);
  if (!before.ok) {
    const error = toError(before.error, "presence-before");
    return result({ existedBefore: false, verifiedAbsent: false, attempts: 0, error });
  }
  if (!before.exists) return result({ existedBefore: false, verifiedAbsent: true, attempts: 0 });

  const removalError = await fai
    .rmdir(vfs.resolveProvider(path), path, {
      recursive,
      force,
      maxRetries,
      retryDelay,
      eventPath,
      redactError,
    })
    .then(
      () => undefined,
      (error) => toError(error, "delete"),
    );

  const after = await checkVerifiedDeletePresence(vfs, path);
  const removed = { existedBefore: true, attempts: 1, verifiedAbsent: after.ok && !after.exists };
  if (!after.ok) return result({ ...removed, error: toError(after.error, "presence-after") });
  if (!after.exists) return result(removed);
  const remainingEntries = remainingEntryLimit > 0 ? await vfs.list(path).catch(() => undefined) : undefined;
  return result({
    ...removed,
    ...(remainingEntries && { remainingEntries: remainingEntries.slice(0, remainingEntryLimit) }),
    error: removalError ?? STILL_PRESENT,
  });
}

type Presence =
  { readonly ok: true; readonly exists: boolean } | { readonly ok: false; readonly error: unknown };

// Past the layer that announces file operations, whose events would tell the path.
async function checkVerifiedDeletePresence(vfs: FileSystemServices["vfs"], path: string): Promise<Presence> {
  try {
    await vfs.stat(path);
    return { ok: true, exists: true };
  } catch (error) {
    return error instanceof NotFoundError ? { ok: true, exists: false } : { ok: false, error };
  }
}

function toVerifiedDeleteError(
  error: unknown,
  stage: VerifiedDeleteError["stage"],
  redact: boolean,
): VerifiedDeleteError {
  const name = error instanceof Error ? error.name : "UnknownError";
  return { stage, name, message: formatEventError(error, redact) };
}
