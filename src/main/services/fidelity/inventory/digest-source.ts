import { createHash, hash } from "node:crypto";

export function digestText(text: string | Uint8Array): string {
  return hash("sha256", text);
}

/** Digests several files as one, so that neither a name nor a border between them can change unseen. */
export class FramedDigest {
  readonly #hash = createHash("sha256");

  add(name: string, content: string | Uint8Array): this {
    this.#hash.update(name).update("\0").update(content).update("\0");
    return this;
  }

  /** In hexadecimal digits. Nothing can be added afterwards. */
  finish(): string {
    return this.#hash.digest("hex");
  }
}
