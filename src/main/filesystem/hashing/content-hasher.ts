import { createHash } from "node:crypto";
import { mapConcurrently } from "../../libs/map-concurrently.ts";
import type { VFS } from "../registry/vfs.ts";

const FILES_AT_ONCE = 16;

/** SHA-256 digests of files, in hexadecimal, by which a caller notices that a file has changed. */
export class ContentHasher {
  readonly #vfs: Pick<VFS, "read" | "createReadStream">;

  constructor(vfs: Pick<VFS, "read" | "createReadStream">) {
    this.#vfs = vfs;
  }

  /** The digest of the file's text. It equals that of its bytes only if these are valid UTF-8. */
  async computeHash(path: string): Promise<string> {
    return createHash("sha256")
      .update(await this.#vfs.read(path), "utf8")
      .digest("hex");
  }

  /** The digest of the file's bytes, for large files too. */
  async computeHashStream(path: string): Promise<string> {
    const hash = createHash("sha256");
    for await (const chunk of await this.#vfs.createReadStream(path)) hash.update(chunk);
    return hash.digest("hex");
  }

  async hasContentChanged(path: string, previousHash: string): Promise<boolean> {
    return (await this.computeHash(path)) !== previousHash;
  }

  /** The digest of every file that can be read, in the order in which they are done. */
  async computeHashesBatch(paths: readonly string[]): Promise<Map<string, string>> {
    const hashes = new Map<string, string>();
    await mapConcurrently(paths, FILES_AT_ONCE, async (path) => {
      try {
        hashes.set(path, await this.computeHash(path));
      } catch (error) {
        console.error(`Failed to hash ${path}:`, error);
      }
    });
    return hashes;
  }
}
