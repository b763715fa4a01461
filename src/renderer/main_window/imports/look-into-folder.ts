import { type FileMetadata, FilesystemIpcChannel } from "../../../../shared/channels/filesystem.ts";
import { V2TestIpcChannel } from "../../../../shared/channels/import.ts";
import type { Recognition } from "../../../../shared/imports/recognition.ts";
import type { FilesystemPickerAnswer } from "../../../main/features/import-v2/orchestration/filesystem-picker-preflight.ts";
import type { PreScanResult } from "../../../main/features/import-v2/plugins/filesystem/pre-scan/pre-scan.ts";
import { ask } from "../bridge/ask.ts";
import type { FoundExport } from "./recognise-export.ts";

export type FolderContents = PreScanResult;

/** What an import of a whole folder would bring, or why there can be none. */
export async function lookIntoFolder(path: string): Promise<Recognition<FoundExport>> {
  const answer = await examine(path);
  if (!answer.ok) return { exports: [], obstacle: answer.message };
  const folderContents = answer.preScan as FolderContents;
  // An import would fail in the same way.
  if (folderContents.walkErrorMessage) return { exports: [], obstacle: folderContents.walkErrorMessage };
  const folder = await ask<FileMetadata>(FilesystemIpcChannel.GET_FILE_METADATA, { path: answer.path });
  return { exports: [{ ...folder, isCertain: true, isUnmistakable: false, isProven: true, folderContents }] };
}

async function examine(path: string): Promise<FilesystemPickerAnswer> {
  const preflight = (request: object) =>
    ask<FilesystemPickerAnswer>(V2TestIpcChannel.FILESYSTEM_PICKER_PREFLIGHT, request);
  const answer = await preflight({ path });
  if (answer.ok || answer.conflict?.kind !== "same") return answer;
  // The source that follows this folder already can be brought up to date.
  return preflight({ path, datastoreId: answer.conflict.datastoreGuid });
}
