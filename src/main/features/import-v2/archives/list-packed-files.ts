import type { ZipArchive, ZipEntry } from "../shared/zip-archive.ts";

const FILE_TYPE_BITS = 0o170000;
const LINK = 0o120000;
/** What macOS adds to every archive beside the files themselves. */
const SIDE_FILES = /^__MACOSX\//;

/** No folders and no links: what a link leads to was not packed. */
export function listPackedFiles({ entries }: Pick<ZipArchive, "entries">): readonly ZipEntry[] {
  return entries.filter(({ isFolder, path, raw }) => {
    const mode = raw.externalFileAttributes >>> 16;
    return !isFolder && (mode & FILE_TYPE_BITS) !== LINK && !SIDE_FILES.test(path);
  });
}
