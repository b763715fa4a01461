import { type FileHandle, open } from "node:fs/promises";
import { parseRecord } from "../../../../../../shared/values.ts";
import { type SourceManifest, SourceManifestContentSchema } from "../../packages/source-manifest.ts";

/** The manifest of a large folder lists half a million entries, which nobody here needs. They come last. */
const HEAD_BYTES = 64 * 1024;
const ENTRIES = '\n    "entries": [';

/** Reads what an archive's manifest says, without the entries of a large folder. */
export async function readManifestText(path: string): Promise<string> {
  const file = await open(path);
  try {
    const { size } = await file.stat();
    return (size > HEAD_BYTES && (await readHeadBeforeEntries(file))) || (await file.readFile("utf8"));
  } finally {
    await file.close();
  }
}

/** Nothing for a text that is no manifest. */
export function parseArchivedManifest(text: string): SourceManifest | undefined {
  return SourceManifestContentSchema.safeParse(parseRecord(text)).data;
}

async function readHeadBeforeEntries(file: FileHandle): Promise<string | undefined> {
  const { buffer } = await file.read(Buffer.alloc(HEAD_BYTES), 0, HEAD_BYTES, 0);
  const head = buffer.toString("utf8");
  const end = head.indexOf(ENTRIES);
  return end < 0 ? undefined : `${head.slice(0, end + ENTRIES.length)}]}}`;
}
