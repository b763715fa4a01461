import { FilesystemIpcChannel } from "../../../../shared/channels/filesystem.ts";
import { V2TestIpcChannel } from "../../../../shared/channels/import.ts";
import { FILESYSTEM } from "../../../../shared/datasources/sources/filesystem.ts";
import type { Recognition } from "../../../../shared/imports/recognition.ts";
import { advise, type Refusal } from "../../../../shared/imports/refusal.ts";
import type {
  FilesystemPickerAnswer,
  FilesystemPickerRequest,
} from "../../../main/features/import-v2/orchestration/filesystem-picker-preflight.ts";
import type { PreScanResult } from "../../../main/features/import-v2/plugins/filesystem/pre-scan/pre-scan.ts";
import { ask } from "../bridge/ask.ts";
import type { FoundExport } from "./recognise-export.ts";

export type FolderContents = PreScanResult;

/** What an import of a whole folder would bring, or why there can be none. */
export async function lookIntoFolder(path: string): Promise<Recognition<FoundExport>> {
  const answer = await examine(path);
  if (!answer.ok) return { exports: [], obstacle: await explain(path, answer) };
  const folderContents = answer.preScan as FolderContents;
  const { walkErrorMessage, fileCount } = folderContents;
  const refusal = walkErrorMessage || fileCount === 0 ? await findObstacle(path) : undefined;
  // A folder that is still empty can be followed.
  if (refusal && refusal.nextStep.type !== "advice") return { exports: [], obstacle: refusal };
  // An import would fail in the same way.
  if (walkErrorMessage) return { exports: [], obstacle: advise(walkErrorMessage, "Choose another folder.") };
  const folder = await ask(FilesystemIpcChannel.GET_FILE_METADATA, { path: answer.path });
  if (!folder) {
    return { exports: [], obstacle: advise("This folder could not be read.", "Choose another folder.") };
  }
  return { exports: [{ ...folder, isCertain: true, isUnmistakable: false, isProven: true, folderContents }] };
}

async function explain(path: string, answer: FilesystemPickerAnswer & { ok: false }): Promise<Refusal> {
  const { code, message, conflict } = answer;
  if (code === "PATH_TOO_BROAD") return advise("This is too much for one source.", message);
  if (conflict) {
    const source = `“${conflict.datastoreName}”`;
    if (conflict.kind === "candidate-parent") {
      return advise(
        `${source} is a source already, and lies in this folder.`,
        "Choose another folder in it.",
      );
    }
    // Its own folder brings it up to date.
    const nextStep = { type: "take-folder", path: conflict.rootPath } as const;
    return { reason: `${source} brings this already.`, nextStep };
  }
  return (await findObstacle(path)) ?? advise(message, "Choose another folder.");
}

/** For what is no folder, or isn't shown by the system yet. */
async function findObstacle(path: string): Promise<Refusal | undefined> {
  return (await ask(V2TestIpcChannel.RECOGNISE_EXPORT, { paths: [path], kind: FILESYSTEM.id })).obstacle;
}

async function examine(path: string): Promise<FilesystemPickerAnswer> {
  const preflight = (request: FilesystemPickerRequest) =>
    ask(V2TestIpcChannel.FILESYSTEM_PICKER_PREFLIGHT, request);
  const answer = await preflight({ path });
  if (answer.ok || answer.conflict?.kind !== "same") return answer;
  // The source that follows this folder already can be brought up to date.
  return preflight({ path, datastoreId: answer.conflict.datastoreGuid });
}
