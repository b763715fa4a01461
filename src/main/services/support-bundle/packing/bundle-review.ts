import { open, stat } from "node:fs/promises";
import type {
  BundleContents,
  BundleFileContent,
  MissingBundleFile,
} from "../../../../../shared/support-bundle/support-bundle.ts";
import type { BundleEntry } from "./list-entries.ts";

const MAX_SHOWN_BYTES = 512 * 1024;

/** Shows a packed bundle to the person before it is saved. */
export class BundleReview {
  readonly contents: BundleContents;
  /** The names of the files that are to be left out, once the person has seen enough. */
  readonly decision: Promise<readonly string[]>;
  /** Goes on without these files. */
  readonly approve: (leftOut: readonly string[]) => void;
  readonly #entries: readonly BundleEntry[];

  private constructor(entries: readonly BundleEntry[], contents: BundleContents) {
    this.#entries = entries;
    this.contents = contents;
    const { promise, resolve } = Promise.withResolvers<readonly string[]>();
    this.decision = promise;
    this.approve = resolve;
  }

  static async of(
    entries: readonly BundleEntry[],
    missing: readonly MissingBundleFile[],
  ): Promise<BundleReview> {
    const files = entries.map(async (entry) => ({
      name: entry.entryData.name,
      sizeBytes: entry.type === "file" ? (await stat(entry.path)).size : Buffer.byteLength(entry.data),
    }));
    return new BundleReview(entries, { files: await Promise.all(files), missing });
  }

  /** The beginning of a text, or a whole picture. */
  async read(name: string): Promise<BundleFileContent> {
    const entry = this.#entries.find(({ entryData }) => entryData.name === name);
    if (!entry) throw new Error("The support bundle has no such file");
    if (entry.type === "buffer") {
      const content = `data:image/png;base64,${entry.data.toString("base64")}`;
      return { kind: "picture", content, isCut: false };
    }
    const bytes = entry.type === "file" ? await readStart(entry.path) : Buffer.from(entry.data);
    const isCut = bytes.length > MAX_SHOWN_BYTES;
    return { kind: "text", content: bytes.toString("utf8", 0, MAX_SHOWN_BYTES), isCut };
  }
}

async function readStart(path: string): Promise<Buffer> {
  await using file = await open(path);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(MAX_SHOWN_BYTES + 1), 0, MAX_SHOWN_BYTES + 1, 0);
  return buffer.subarray(0, bytesRead);
}
