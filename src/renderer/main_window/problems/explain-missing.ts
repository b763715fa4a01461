import { isAboutMissingPath } from "../../../../shared/missing-path.ts";

/** For a file or folder that could not be opened since it is gone: nothing else needs to be said then. */
export function explainMissing(error: unknown): string | undefined {
  return error instanceof Error && isAboutMissingPath(error.message) ? error.message : undefined;
}
