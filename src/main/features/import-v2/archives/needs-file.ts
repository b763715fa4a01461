import { basename } from "node:path";
import type { ImporterDescriptor } from "../../../../../shared/datasources/datasource-descriptor.ts";
import { RECORD_SET_CANDIDATE_EXTENSIONS } from "../plugins/filesystem/classification/sniff-record-set.ts";
import { isOfType } from "../recognition/is-of-type.ts";

type Reader = Pick<ImporterDescriptor, "supportedTypes" | "supportsDirectory" | "guide">;

/** Mails, contacts and other records stand in files of their own. Notes may need the pictures that lie beside them. */
export const readsSingleFiles = ({ supportedTypes, supportsDirectory }: Reader): boolean =>
  supportsDirectory === false || supportedTypes.some((type) => RECORD_SET_CANDIDATE_EXTENSIONS.has(type));

/** Whether an importer may miss a file of an export. A download can hold a thousand times as much as it reads. */
export function needsFile(name: string, importer: Reader): boolean {
  if (!readsSingleFiles(importer)) return true;
  const { supportedTypes, guide } = importer;
  const fileName = basename(name);
  return isOfType(fileName, supportedTypes) || guide.mainFile?.pattern.test(fileName) === true;
}
