import type { FileSystemInterface } from "../../../../window/files/file-system-interface.ts";

/** What the search for sources needs of the files of this computer. */
export type SourceFiles = Pick<
  FileSystemInterface,
  | "getApplicationDataLocation"
  | "checkIfFileOrFolderExists"
  | "getContentsOfFolder"
  | "getOsAppDataPath"
  | "getOsHomeUserPath"
>;
