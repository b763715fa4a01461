import {
  fsAtomicWriteRename,
  fsCopyFile,
  fsMoveFile,
  fsReadDirectory,
  fsWriteFile,
  fsWriteFileExclusiveNoFollow,
  fsWriteFileOverwriteNoFollow,
} from "./physical-files.ts";

/** The file operations of importers under short names, for an importer that uses many of them. */
export const FileUtils = {
  writeFile: fsWriteFile,
  writeFileExclusiveNoFollow: fsWriteFileExclusiveNoFollow,
  writeFileOverwriteNoFollow: fsWriteFileOverwriteNoFollow,
  copyFile: fsCopyFile,
  moveFile: fsMoveFile,
  readdir: fsReadDirectory,
  atomicWriteRename: fsAtomicWriteRename,
  /** Whether the system gave the reason for a failure. */
  isErrnoException: (error: unknown): error is NodeJS.ErrnoException =>
    error instanceof Error && "code" in error && typeof error.code === "string",
} as const;
