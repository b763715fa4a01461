import { open, realpath, stat } from "node:fs/promises";
import { GgufFileReader } from "./gguf-file-reader.ts";
import { type GgufMetadata, readGgufMetadata } from "./read-gguf-metadata.ts";

/** Tells what model files say of themselves. A file is read again only once it has changed. */
export class GgufMetadataInspector {
  #last: { readonly state: string; readonly metadata: GgufMetadata } | undefined;

  async inspect(modelPath: string): Promise<GgufMetadata> {
    const path = await realpath(modelPath);
    const status = await stat(path);
    // Opening a pipe would wait for its other end.
    if (!status.isFile()) throw new Error("not a regular file");
    const state = JSON.stringify([path, status.size, status.mtimeMs]);
    if (this.#last?.state !== state) {
      await using file = await open(path);
      this.#last = { state, metadata: await readGgufMetadata(new GgufFileReader(file), path) };
    }
    return this.#last.metadata;
  }
}
