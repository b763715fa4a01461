import { closeSync, constants, fstatSync, openSync, readSync } from "node:fs";
import { extname } from "node:path";
import { nameOfEntry } from "../archives/entry-name.ts";
import { findArchive } from "../archives/find-archive.ts";
import { ZipArchive } from "../shared/zip-archive.ts";
import { type ExportNode, listBelow } from "./export-node.ts";
import { identify, LOOKED_AT_BYTES, type Proof } from "./identify.ts";
import { isOwnName } from "./is-own-name.ts";

/** So many files of a folder are opened, those on top first. */
const MOST_OPENED = 25;
const { O_RDONLY, O_NONBLOCK = 0 } = constants;

/** What the content of files says about them, by their paths. Only files whose name leaves a doubt are opened. */
export async function proveFiles(chosen: ExportNode): Promise<Map<string, Proof>> {
  const proofs = new Map<string, Proof>();
  const doubtful = listDoubtful(chosen);
  const { readHead, close } = chosen.isArchive ? await openPacked(chosen.path) : FILES;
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

const FILES = {
  async readHead(path: string): Promise<Buffer | undefined> {
    // A pipe would never answer.
    const file = openSync(path, O_RDONLY | O_NONBLOCK);
    try {
      if (!fstatSync(file).isFile()) return undefined;
      const head = Buffer.allocUnsafe(LOOKED_AT_BYTES);
      return head.subarray(0, readSync(file, head));
    } finally {
      closeSync(file);
    }
  },
  close() {},
};

async function openPacked(path: string) {
  const { zipPath } = findArchive(path)!;
  const archive = await ZipArchive.open(zipPath);
  return {
    async readHead(memberPath: string): Promise<Buffer | undefined> {
      const member = findArchive(memberPath)?.member;
      const entry = archive.entries.find((each) => nameOfEntry(each) === member);
      if (!entry) return undefined;
      const chunks: Buffer[] = [];
      let byteCount = 0;
      for await (const chunk of archive.read(entry)) {
        chunks.push(chunk);
        byteCount += chunk.length;
        if (byteCount >= LOOKED_AT_BYTES) break;
      }
      return Buffer.concat(chunks);
    },
    close: () => archive.close(),
  };
}
