import { posix } from "node:path";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { type PlacedFolder, placeFolder } from "../../shared/source-files/place-folder.ts";
import { type ExportFile, toPortablePath } from "../otter/list-export-files.ts";
import { recordingIdOf, recordingUidOf } from "./recording-names.ts";
import type { OtterDocxRecording, OtterDocxScan } from "./scan-otter-docx-folder.ts";

export interface PlacedRecording extends OtterDocxRecording {
  /** By which it tells its folder. */
  readonly sourceFile: string;
}

export interface PlacedRecordings extends Pick<PlacedFolder, "parts"> {
  readonly records: readonly PlacedRecording[];
}

/** Gives recordings their places in the folder of the source, of which a piece may have been chosen. */
export function placeRecordings(
  { rootPath, records }: Pick<OtterDocxScan, "rootPath" | "records">,
  context: PluginContext,
): PlacedRecordings {
  const { locate, parts } = placeFolder(
    rootPath,
    (findPath) => records.map((record) => recordingUidOf(recordingIdOf(moveRecording(record, findPath)))),
    context,
  );
  const placed = records.map((record) => ({
    ...moveRecording(record, (path) => locate(path).path),
    sourceFile: locate(toPortablePath(record.transcript.relativePath)).sourceFile,
  }));
  return { records: placed, parts };
}

function moveRecording(
  record: OtterDocxRecording,
  findPath: (relativePath: string) => string,
): OtterDocxRecording {
  const move = <File extends ExportFile>(file: File): File => {
    const relativePath = findPath(toPortablePath(file.relativePath));
    return { ...file, relativePath, relativeDirectory: folderOf(relativePath) };
  };
  const transcript = move(record.transcript);
  const { relativeDirectory } = transcript;
  return { ...record, transcript, relativeDirectory, sidecars: record.sidecars.map(move) };
}

/** Empty at the top. */
const folderOf = (path: string): string => posix.dirname(path).replace(/^\.$/, "");
