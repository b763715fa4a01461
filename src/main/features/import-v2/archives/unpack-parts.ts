import { constants } from "node:fs";
import { cp, mkdir, rename } from "node:fs/promises";
import { basename, join } from "node:path";
import { CLAUDE } from "../../../../../shared/datasources/sources/claude.ts";
import { extractZip } from "./extract-zip.ts";
import { findArchive } from "./find-archive.ts";
import { answerWith, type UnpackArchiveTask, type Unpacked } from "./unpack-archive.ts";

interface UnpackPartsTask extends Pick<UnpackArchiveTask, "folder" | "plugin" | "progress"> {
  /** Archives, and folders and files that somebody has unpacked already. */
  readonly paths: readonly string[];
}

/** Puts the parts of one export side by side into a folder, as its importer expects them. */
export async function unpackParts({ paths, folder, plugin, progress }: UnpackPartsTask): Promise<Unpacked> {
  const counts = progress && new Int32Array(progress);
  const together = join(folder, "export");
  await mkdir(together, { recursive: true });
  for (const [index, path] of paths.entries()) {
    counts?.set([index, paths.length]);
    const place = join(together, basename(path));
    const unpacked = await answerWith(path, async () => {
      // Only Claude hands out parts. Of all others, an archive is an attachment.
      const isPart = plugin === CLAUDE.id && findArchive(path);
      if (isPart) await rename(await extractZip(path, join(folder, "next")), place);
      // Where the disk can do so, a copy takes no room.
      else await cp(path, place, { recursive: true, mode: constants.COPYFILE_FICLONE });
      return { type: "directory", path: place };
    });
    if (!("source" in unpacked)) return unpacked;
  }
  return { source: { type: "directory", path: together } };
}
