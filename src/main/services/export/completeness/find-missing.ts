import { existsSync } from "node:fs";
import { join } from "node:path";
import type { ExportStatistics } from "../../../../../shared/exports/export-statistics.ts";
import { outputFolderIsGone } from "../output-folder.ts";
import { ArrivedFiles } from "./arrived-files.ts";
import { countAttachedFiles } from "./count-attached-files.ts";

/** From the exported folder down. Nothing for what has found no place. */
export type Place = string | null | undefined;

/** Notes for Evernote hold their files within them. */
export interface AttachedFiles {
  readonly document: Place;
  /** How many there should be. */
  readonly count: number;
}

export type MissingParts = Pick<ExportStatistics, "missingDocuments" | "missingFiles">;

/** All that an export has to bring, as the vault tells it. */
export interface Belongings {
  /** Where each chosen entry should be read. Several can be in one document. */
  readonly documents: Iterable<Place>;
  /** Where each file should lie. One can have several places. */
  readonly files: Iterable<readonly Place[]>;
  readonly attached?: Iterable<AttachedFiles>;
}

/** To be asked at the end of every export: whoever has written its files can't know what was never written. */
export function findMissing(folder: string, { documents, files, attached = [] }: Belongings): MissingParts {
  // Its drive may have been pulled out right after the last file.
  if (!existsSync(folder)) throw outputFolderIsGone(folder);
  const arrived = new ArrivedFiles(folder);
  const isThere = (place: Place): place is string => typeof place === "string" && arrived.has(place);
  let missingDocuments = 0;
  for (const document of documents) if (!isThere(document)) missingDocuments += 1;
  let missingFiles = 0;
  for (const places of files) if (places.length === 0 || !places.every(isThere)) missingFiles += 1;
  for (const { document, count } of attached) {
    const found = isThere(document) ? countAttachedFiles(join(folder, document)) : 0;
    missingFiles += Math.max(0, count - found);
  }
  return { missingDocuments, missingFiles };
}
