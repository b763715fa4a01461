import { decodeName, type ZipEntry } from "../shared/zip-archive.ts";

const ABSOLUTE = /^(?:\/|[a-z]:)/i;

/** As it was packed, with "/" between folders whatever made the archive. */
export function normalizeEntryName(name: string): string {
  return name.replaceAll("\\", "/").replace(/^(?:\.\/)+/, "");
}

export const nameOfEntry = ({ raw }: ZipEntry): string => normalizeEntryName(decodeName(raw));

/** Whether it stays below the folder into which its archive is unpacked. */
export function isSafeEntryName(name: string): boolean {
  return !ABSOLUTE.test(name) && !name.split("/").includes("..");
}
