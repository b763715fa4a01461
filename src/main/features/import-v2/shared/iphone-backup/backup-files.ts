import { join } from "node:path";
import { fetchDataStrict, type SqliteFetchQuery } from "../../../../libs/fetch-data-strict.ts";

export interface BackupFile {
  readonly fileID: string;
  readonly relativePath: string;
}

/** The files of one app in the backup of an iPhone, by their paths on the phone, in lower case. */
export type BackupManifestFileMap = ReadonlyMap<string, BackupFile>;

export interface BackupFiles {
  readonly folder: string;
  readonly files: BackupManifestFileMap;
}

/** It becomes a path, so it must be nothing but the hash that it should be. */
const FILE_ID = /^[0-9a-f]{3,}$/i;

/** The files that the query finds in a backup's `Manifest.db`. */
export function listBackupFiles(manifestPath: string, query: SqliteFetchQuery): BackupFile[] {
  return fetchDataStrict<BackupFile>(query, manifestPath).filter(
    ({ fileID, relativePath }) => relativePath && FILE_ID.test(fileID),
  );
}

export const toBackupFileMap = (files: readonly BackupFile[]): BackupManifestFileMap =>
  new Map(files.map((file) => [file.relativePath.toLowerCase(), file]));

/** Where the backup has a file. */
export const pathInBackup = (folder: string, { fileID }: Pick<BackupFile, "fileID">): string =>
  join(folder, fileID.slice(0, 2), fileID);

/** Nothing when the backup has no such file. */
export function findInBackup({ folder, files }: BackupFiles, relativePath: string): string | undefined {
  const file = files.get(relativePath.toLowerCase());
  return file && pathInBackup(folder, file);
}
