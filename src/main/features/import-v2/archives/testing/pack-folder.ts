import { createWriteStream } from "node:fs";
import { finished } from "node:stream/promises";
import { ZipArchive } from "archiver";

/** Puts what is in a folder into an archive beside it, with the dates of its files. */
export async function packFolder(folder: string): Promise<string> {
  const path = `${folder}.zip`;
  const archive = new ZipArchive({ forceLocalTime: true });
  const output = archive.pipe(createWriteStream(path));
  archive.directory(folder, false);
  await archive.finalize();
  await finished(output);
  return path;
}
