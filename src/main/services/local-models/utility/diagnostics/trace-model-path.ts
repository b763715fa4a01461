import { createHash } from "node:crypto";

const HASH_CHARS = 16;

/** Names a model file without telling where on this computer it is. */
export function traceModelPath(path: string): {
  readonly modelPathBasename: string;
  readonly modelPathHash: string;
} {
  return {
    // The path may come from another system.
    modelPathBasename: path.split(/[\\/]/).at(-1)!,
    modelPathHash: createHash("sha256").update(path).digest("hex").slice(0, HASH_CHARS),
  };
}
