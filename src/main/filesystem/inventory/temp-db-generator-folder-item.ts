/*
 * Reads the `item` table back into file items. SQLite has neither booleans nor dates, so flags are
 * made from 0 and 1 and times from milliseconds, undoing what was done when the rows were written.
 */
import type { FileFolderItem } from "../../libs/file-folder-item.ts";
import { TempDbGeneratorBase } from "./temp-db-generator-base.ts";

interface FolderItemRow {
  readonly id: number;
  readonly name: string;
  readonly path: string;
  readonly directoryPath: string;
  readonly isDirectory: number;
  readonly isFile: number;
  readonly isSymbolicLink: number;
  readonly fileSize: number;
  readonly modifiedTime: number;
  readonly createdTime: number;
  readonly birthTime: number;
  readonly accessTime: number;
  readonly mode: number;
  readonly extension: string;
}

export class TempDbGeneratorFolderItem extends TempDbGeneratorBase<FolderItemRow, FileFolderItem> {
  override getDbQuery(): string {
    return "SELECT * FROM item";
  }

  /**
   * A time stored as 0 because its date was out of range comes back as the start of 1970, not as
   * an invalid date.
   */
  override dbRawToOutputCallback(row: FolderItemRow): FileFolderItem {
    return {
      ...row,
      isDirectory: row.isDirectory === 1,
      isFile: row.isFile === 1,
      isSymbolicLink: row.isSymbolicLink === 1,
      modifiedTime: new Date(row.modifiedTime),
      createdTime: new Date(row.createdTime),
      birthTime: new Date(row.birthTime),
      accessTime: new Date(row.accessTime),
    };
  }
}
