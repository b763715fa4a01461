import { basename, dirname, extname } from "node:path";
import { type ExportNode, listFiles } from "./export-node.ts";
import { openFileHeads } from "./file-heads.ts";
import { identify, LOOKED_AT_BYTES, POSTS, type Proof } from "./identify.ts";
import { isOwnName } from "./is-own-name.ts";

/** Files of a folder that may be anybody's are opened only so often, those on top first. */
const MOST_DOUBTFUL = 25;
const MOST_OPENED = 1_000;
const PATIENCE_MS = 2_000;
/** All others tell by their first lines what they are. */
const FIRST_LINES_BYTES = 64 * 1024;

/** What the content of files says about them, by their paths. Only files whose name leaves a doubt are opened. */
export async function proveFiles(chosen: ExportNode): Promise<Map<string, Proof>> {
  const proofs = new Map<string, Proof>();
  const end = performance.now() + PATIENCE_MS;
  const { readHead, close } = await openFileHeads(chosen);
  try {
    for (const { path, name } of listDoubtful(chosen)) {
      if (performance.now() > end) break;
      // What can't be read is left to its importer, which says why.
      const mostBytes = /\.json$/i.test(name) ? LOOKED_AT_BYTES : FIRST_LINES_BYTES;
      const head = await readHead(path, mostBytes).catch(() => undefined);
      const proof = head && (await identify(name, head));
      if (proof) proofs.set(path, proof);
    }
  } finally {
    close();
  }
  return proofs;
}

function listDoubtful(chosen: ExportNode): readonly ExportNode[] {
  const files = listFiles(chosen);
  if (!chosen.isDirectory) return files;
  const records = files.filter(({ name }) => /\.(?:json|csv)$/i.test(name));
  const ranks = [
    // Where they lie in "data", that folder tells enough.
    files.filter(({ name, path }) => name === POSTS && basename(dirname(path)) !== "data"),
    records.filter(({ name }) => isOwnName(name)),
    files.filter(({ name }) => /\.mbox$/i.test(name)),
    files.filter(({ name }) => extname(name) === ""),
    files.filter(({ name }) => /\.csv$/i.test(name)),
    records.slice(0, MOST_DOUBTFUL),
    files.filter(({ name }) => /\.txt$/i.test(name)),
  ];
  return [...new Set(ranks.flat())].slice(0, MOST_OPENED);
}
