import {
  closeSync,
  constants,
  createReadStream,
  fstatSync,
  lstatSync,
  openSync,
  readFileSync,
} from "node:fs";
import { toSystemPath } from "../../../filesystem/worker/system-path.ts";

/** Reads files of a scan's folders, and no others. */
export interface ScanGrantReader {
  stat(path: string): { readonly size: number; readonly mtimeMs: number };
  createReadStream(path: string): AsyncIterable<Uint8Array>;
}

/** What was a file a moment ago may be a link by now. Windows doesn't know the flag. */
const FLAGS = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0);
const CHUNK_BYTES = 1024 * 1024;
/** Some drives keep smaller files without giving them a block. */
const LEAST_STORED_BYTES = 4096;

/** Once the scan is cancelled, nobody waits for the end of a large file. */
export function createScanGrantReader(
  roots: readonly string[],
  cancelToken: { readonly cancelled: boolean } = { cancelled: false },
): ScanGrantReader {
  const folders = roots.map((root) => toSystemPath(root).replace(/\/+$/, ""));
  const admit = (path: string) => {
    const wanted = toSystemPath(path);
    const isGranted = folders.some((folder) => wanted === folder || wanted.startsWith(`${folder}/`));
    if (!isGranted || wanted.includes("/../")) throw new Error("The file lies outside the scanned folders");
  };
  return {
    stat(path) {
      admit(path);
      const { size, mtimeMs, blocks } = lstatSync(path);
      // To read it, a cloud service would have to download it first.
      if (blocks === 0 && size > LEAST_STORED_BYTES)
        throw new Error("The file's content is not on this computer");
      return { size, mtimeMs };
    },
    async *createReadStream(path) {
      admit(path);
      const fd = openSync(path, FLAGS);
      if (fstatSync(fd).size <= CHUNK_BYTES) {
        yield readAtOnce(fd);
        return;
      }
      for await (const chunk of createReadStream(path, { fd, highWaterMark: CHUNK_BYTES })) {
        if (cancelToken.cancelled) throw new Error("The scan was cancelled");
        yield chunk;
      }
    },
  };
}

/** For small files, a stream takes several times as long. */
function readAtOnce(fd: number): Uint8Array {
  try {
    return readFileSync(fd);
  } finally {
    closeSync(fd);
  }
}
