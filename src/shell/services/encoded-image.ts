import { readFileSync } from "node:fs";
import type { ShellImage } from "../api/shell.ts";
import { type ImageSize, imageSizeOf } from "./image-size.ts";

/** An image as its file holds it. */
export class EncodedImage implements ShellImage {
  readonly bytes: Uint8Array;
  readonly #size: ImageSize | undefined;

  /** From bytes, a file's path or a data address. What can't be read gives an empty image. */
  constructor(source: Uint8Array | string) {
    this.bytes = typeof source === "string" ? readSource(source) : source;
    this.#size = imageSizeOf(this.bytes);
  }

  isEmpty(): boolean {
    return this.#size === undefined;
  }

  size(): ImageSize {
    return this.#size ?? { width: 0, height: 0 };
  }
}

function readSource(source: string): Uint8Array {
  try {
    const [, encoding, data] = /^data:[^,]*?(;base64)?,(.*)$/s.exec(source) ?? [];
    if (data === undefined) return readFileSync(source);
    return Buffer.from(decodeURIComponent(data), encoding ? "base64" : "latin1");
  } catch {
    return new Uint8Array();
  }
}
