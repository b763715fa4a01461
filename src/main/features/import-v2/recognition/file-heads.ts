/*
 * Gives callers the beginning of a file through one interface, whether it lies on disk or in a zip
 * archive. Which reader serves is settled once, by whether the chosen thing is an archive. The
 * packed one holds its archive open across reads, so close belongs after the last of them; on
 * disk, each read opens and closes its own file.
 */
import { closeSync, constants, fstatSync, openSync, readSync } from "node:fs";
import { join } from "node:path";
import { nameOfEntry } from "../archives/entry-name.ts";
import { findArchive } from "../archives/find-archive.ts";
import { ZipArchive } from "../shared/zip-archive.ts";
import type { ExportNode } from "./export-node.ts";
import { LOOKED_AT_BYTES } from "./identify.ts";

/** Reads only how files begin, be they packed or not. */
export interface FileHeads {
  readHead(path: string, mostBytes?: number): Promise<Buffer | undefined>;
  close(): void;
}

const { O_RDONLY, O_NONBLOCK = 0 } = constants;

/** For the files of what was chosen. To be closed. */
export const openFileHeads = async (chosen: Pick<ExportNode, "path" | "isArchive">): Promise<FileHeads> =>
  chosen.isArchive ? openPacked(chosen.path) : FILES;

const FILES: FileHeads = {
  async readHead(path, mostBytes = LOOKED_AT_BYTES) {
    // A pipe would never answer.
    const file = openSync(path, O_RDONLY | O_NONBLOCK);
    try {
      if (!fstatSync(file).isFile()) return undefined;
      const head = Buffer.allocUnsafe(mostBytes);
      // The buffer isn't cleared when allocated, so only the bytes really read are handed out. An
      // empty file gives an empty buffer, not undefined.
      return head.subarray(0, readSync(file, head));
    } finally {
      closeSync(file);
    }
  },
  close() {},
};

async function openPacked(path: string): Promise<FileHeads> {
  const { zipPath } = findArchive(path)!;
  const archive = await ZipArchive.open(zipPath);
  // Keyed by the archive's path joined with the entry's name, as look-at-path.ts builds the paths
  // of its nodes; both have to change together.
  const entries = new Map(archive.entries.map((entry) => [join(zipPath, nameOfEntry(entry)), entry]));
  return {
    async readHead(memberPath, mostBytes = LOOKED_AT_BYTES) {
      const entry = entries.get(memberPath);
      if (!entry) return undefined;
      const chunks: Buffer[] = [];
      let byteCount = 0;
      for await (const chunk of archive.read(entry)) {
        chunks.push(chunk);
        byteCount += chunk.length;
        // Chunks stay whole, so more than was asked for may come back: with a limit of 1,000 and
        // chunks of 600, it is 1,200 bytes.
        if (byteCount >= mostBytes) break;
      }
      return Buffer.concat(chunks);
    },
    close: () => archive.close(),
  };
}
