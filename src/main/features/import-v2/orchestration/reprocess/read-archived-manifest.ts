import { open, readFile, stat } from "node:fs/promises";
import { type SourceManifest, SourceManifestContentSchema } from "../../packages/source-manifest.ts";

/** The manifest of a large folder lists half a million entries, which nobody here needs. They come last. */
const HEAD_BYTES = 64 * 1024;
const ENTRIES = '\n    "entries": [';

/** Reads what an archive holds. Fails for a file that is none of ours. */
export async function readArchivedManifest(path: string): Promise<SourceManifest> {
  const text = (await readHeadBeforeEntries(path)) ?? (await readFile(path, "utf8"));
  return SourceManifestContentSchema.parse(JSON.parse(text));
}

async function readHeadBeforeEntries(path: string): Promise<string | undefined> {
  const { size } = await stat(path);
  if (size <= HEAD_BYTES) return undefined;
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(HEAD_BYTES), 0, HEAD_BYTES, 0);
    const head = buffer.toString("utf8", 0, bytesRead);
    const end = head.indexOf(ENTRIES);
    return end < 0 ? undefined : `${head.slice(0, end + ENTRIES.length)}]}}`;
  } finally {
    await file.close();
  }
}
