import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { open } from "node:fs/promises";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { pathExists } from "../../../../libs/path-exists.ts";
import { BLOCKS_DIFF_CSV_SCHEMA_COMMENT } from "../diff-predecessor.ts";
import { eventPackageDir } from "../event-folders.ts";
import { BLOCKS_DIFF_CSV_FILENAME } from "../event-package.ts";
import type { DiffHash } from "./verification-marker.ts";

const CURRENT_FORM = Buffer.from(BLOCKS_DIFF_CSV_SCHEMA_COMMENT.split(" v")[0]!);

/** What a verified state's proof rests on: whoever relies on it later compares this with what the file gives then. */
export async function hashDiff(datastoreDir: string, sequence: number): Promise<DiffHash> {
  const hash = createHash("sha256");
  await pipeline(createReadStream(diffPath(datastoreDir, sequence)), hash);
  return { sequence, hash: hash.digest("hex") };
}

/** Whether an event's changes are told in the first form, which lacks what it takes to undo them. */
export async function hasLegacyDiff(datastoreDir: string, sequence: number): Promise<boolean> {
  const path = diffPath(datastoreDir, sequence);
  if (!(await pathExists(path))) return false;
  const file = await open(path, "r");
  try {
    const { buffer } = await file.read(Buffer.alloc(CURRENT_FORM.length));
    return !buffer.equals(CURRENT_FORM);
  } finally {
    await file.close();
  }
}

function diffPath(datastoreDir: string, sequence: number): string {
  return join(eventPackageDir(datastoreDir, sequence), BLOCKS_DIFF_CSV_FILENAME);
}
