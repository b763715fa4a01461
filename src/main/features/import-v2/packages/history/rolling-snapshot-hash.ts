import { createHash } from "node:crypto";

export interface StateHash {
  /** SHA-256, in lower-case hex. */
  readonly hash: string;
  readonly blockCount: number;
}

/** Hashes the digests of a datastore's blocks, which are to be added in the order of their `source_uid`. */
export class RollingSnapshotHash {
  readonly #hash = createHash("sha256");
  #blockCount = 0;

  add(digests: Uint8Array, blockCount: number): void {
    this.#hash.update(digests);
    this.#blockCount += blockCount;
  }

  /** To be called once, at the end. */
  finish(): StateHash {
    return { hash: this.#hash.digest("hex"), blockCount: this.#blockCount };
  }
}
