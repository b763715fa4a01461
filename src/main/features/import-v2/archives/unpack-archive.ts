import { basename } from "node:path";
import { IMPORTABLE_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { extractZip } from "./extract-zip.ts";
import { locateExport } from "./locate-export.ts";
import { needsFile } from "./needs-file.ts";
import type { UnpackedSource } from "./unpacked-source.ts";
import { ZipExtractionError } from "./zip-extraction-error.ts";

/** A refusal is an answer: the kind of an error is lost on its way between threads. */
export type Unpacked =
  | { readonly source: UnpackedSource }
  | { readonly refusal: string }
  /** What may be different another time. */
  | { readonly obstacle: string };

export interface UnpackArchiveTask {
  readonly zipPath: string;
  /** The one file or folder of the archive that is wanted. */
  readonly member?: string | undefined;
  /** What is unpacked lies there until the import is over. */
  readonly folder: string;
  readonly plugin: string;
  /** More than that is refused. */
  readonly mostBytes?: number;
  /** Room for two whole numbers: how many files are unpacked, and how many there are. */
  readonly progress?: SharedArrayBuffer;
}

/** Unpacks the export that an importer is to read. */
export function unpackArchive({
  zipPath,
  member,
  folder,
  plugin,
  mostBytes,
  progress,
}: UnpackArchiveTask): Promise<Unpacked> {
  const counts = progress && new Int32Array(progress);
  const importer = IMPORTABLE_DATASOURCES.find(({ id }) => id === plugin)?.importer;
  const isNeeded = (name: string) => !importer || needsFile(name, importer);
  return answerWith(zipPath, async () => {
    const unpacked = await extractZip(zipPath, folder, {
      isWanted: (name) => name === member || (isWithin(name, member) && isNeeded(name)),
      mostBytes,
      tellProgress: (...told) => counts?.set(told),
    });
    return locateExport(unpacked, plugin, member);
  });
}

const isWithin = (name: string, folder = ""): boolean => folder === "" || name.startsWith(`${folder}/`);

export async function answerWith(zipPath: string, unpack: () => Promise<UnpackedSource>): Promise<Unpacked> {
  try {
    return { source: await unpack() };
  } catch (error) {
    if (error instanceof ZipExtractionError) return { refusal: error.message };
    if (hasErrorCode(error, "ENOSPC")) {
      return { obstacle: `There is too little free disk space to unpack "${basename(zipPath)}"` };
    }
    throw error;
  }
}
