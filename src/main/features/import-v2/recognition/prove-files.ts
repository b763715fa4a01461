import { extname } from "node:path";
import { type ExportNode, listBelow } from "./export-node.ts";
import { openFileHeads } from "./file-heads.ts";
import { identify, type Proof } from "./identify.ts";
import { isOwnName } from "./is-own-name.ts";

/** So many files of a folder are opened, those on top first. */
const MOST_OPENED = 25;

/** What the content of files says about them, by their paths. Only files whose name leaves a doubt are opened. */
export async function proveFiles(chosen: ExportNode): Promise<Map<string, Proof>> {
  const proofs = new Map<string, Proof>();
  const doubtful = listDoubtful(chosen);
  const { readHead, close } = await openFileHeads(chosen);
  try {
    for (const { path, name } of doubtful) {
      // What can't be read is left to its importer, which says why.
      const head = await readHead(path).catch(() => undefined);
      const proof = head && (await identify(name, head));
      if (proof) proofs.set(path, proof);
    }
  } finally {
    close();
  }
  return proofs;
}

function listDoubtful(chosen: ExportNode): readonly ExportNode[] {
  const { files } = listBelow(chosen);
  if (!chosen.isDirectory) return files;
  const records = files.filter(({ name }) => /\.(?:json|csv)$/i.test(name));
  const ranks = [
    records.filter(({ name }) => isOwnName(name)),
    files.filter(({ name }) => /\.mbox$/i.test(name)),
    records,
  ];
  const withoutEnding = files.filter(({ name }) => extname(name) === "");
  return [...new Set([...ranks.flat().slice(0, MOST_OPENED), ...withoutEnding.slice(0, MOST_OPENED)])];
}
