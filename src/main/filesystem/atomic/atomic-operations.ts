import { readFile, rename, stat, writeFile } from "node:fs/promises";
import { replaceThroughTemporary } from "./replace-through-temporary.ts";

export interface AtomicWriteOptions {
  /** The permission bits of the new file. */
  readonly mode?: number;
  /** A false answer for the target's path ends the write before anything is written. */
  readonly checkBeforeWrite?: (target: string) => Promise<boolean>;
  readonly verify?: boolean;
  /** Tests the temporary file before it takes the target's place; by default it must not be empty. */
  readonly verifyFn?: (temporary: string) => Promise<boolean>;
}

/** Replaces files so that their old or their new content is there whole, whatever happens meanwhile. */
export const AtomicOperations = {
  async atomicWrite(target: string, text: string, options: AtomicWriteOptions = {}): Promise<void> {
    const verify = options.verify ? (options.verifyFn ?? AtomicOperations.defaultVerify) : undefined;
    await replace(target, text, options, verify);
  },

  /** For bytes, which are written as they are and not verified. */
  async atomicWriteBuffer(
    target: string,
    bytes: Uint8Array,
    options: Pick<AtomicWriteOptions, "mode" | "checkBeforeWrite"> = {},
  ): Promise<void> {
    await replace(target, bytes, options);
  },

  async defaultVerify(path: string): Promise<boolean> {
    try {
      return (await stat(path)).size > 0;
    } catch {
      return false;
    }
  },

  async atomicRename(source: string, target: string): Promise<void> {
    await rename(source, target);
  },

  /** Fails when the file changes while it is read. */
  async atomicRead(path: string): Promise<string> {
    const before = await stat(path);
    const text = await readFile(path, "utf8");
    const after = await stat(path);
    if (before.mtimeMs !== after.mtimeMs || before.size !== after.size) {
      throw new Error("File modified during read (TOCTOU detected)");
    }
    return text;
  },

  async exists(path: string): Promise<boolean> {
    return stat(path).then(
      () => true,
      () => false,
    );
  },
};

async function replace(
  target: string,
  content: string | Uint8Array,
  { mode, checkBeforeWrite }: AtomicWriteOptions,
  verify?: (temporary: string) => Promise<boolean>,
): Promise<void> {
  if (checkBeforeWrite && !(await checkBeforeWrite(target))) throw new Error("Pre-write check failed");
  const create = (temporary: string) => writeFile(temporary, content, { flag: "wx", mode });
  await replaceThroughTemporary(target, { create, mode, verify });
}
