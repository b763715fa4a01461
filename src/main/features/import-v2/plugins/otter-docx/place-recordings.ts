import { posix } from "node:path";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { placeFolder } from "../../shared/source-files/place-folder.ts";
import { type ExportFile, toPortablePath } from "../otter/list-export-files.ts";
import { recordingIdOf, recordingUidOf } from "./recording-names.ts";
import type { OtterDocxRecording, OtterDocxScan } from "./scan-otter-docx-folder.ts";

export interface PlacedRecording extends OtterDocxRecording {
  /** By which it tells its folder. */
  readonly sourceFile: string;
}

/** Gives recordings their places in the folder of the source, of which a piece may have been chosen. */
export function placeRecordings(
  { rootPath, records }: Pick<OtterDocxScan, "rootPath" | "records">,
  context: PluginContext,
): readonly PlacedRecording[] {
  const { locate } = placeFolder(
    rootPath,
    (findPath) => records.map((record) => recordingUidOf(recordingIdOf(moveRecording(record, findPath)))),
    context,
  );
  return records.map((record) => ({
    ...moveRecording(record, (path) => locate(path).path),
    sourceFile: locate(toPortablePath(record.transcript.relativePath)).sourceFile,
  }));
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
