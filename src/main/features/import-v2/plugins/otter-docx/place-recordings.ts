import { posix } from "node:path";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { findCopies, placeFolder } from "../../shared/source-files/place-folder.ts";
import { type ExportFile, toPortablePath } from "../otter/list-export-files.ts";
import { recordingIdOf, recordingUidOf } from "./recording-names.ts";
import type { OtterDocxRecording, OtterDocxScan } from "./scan-otter-docx-folder.ts";

export interface PlacedRecording extends OtterDocxRecording {
  /** By which it tells its folder. */
  readonly sourceFile: string;
}

/** Gives recordings their places in the folder of the source, of which a piece may have been chosen. */
export async function placeRecordings(
  { rootPath, records }: Pick<OtterDocxScan, "rootPath" | "records">,
  context: PluginContext,
): Promise<readonly PlacedRecording[]> {
  const paths = records.map(({ transcript }) => toPortablePath(transcript.relativePath));
  const { locate } = placeFolder(
    rootPath,
    (findPath) => records.map((record) => recordingUidOf(recordingIdOf(moveRecording(record, findPath)))),
    context,
    await findCopies(rootPath, paths, context),
  );
  return records.map((record) => ({
    ...moveRecording(record, (path) => locate(path).path),
    sourceFile: locate(toPortablePath(record.transcript.relativePath)).sourceFile,
  }));
}

/** What belongs to a transcript lies beside it. */
function moveRecording(
  record: OtterDocxRecording,
  findPath: (relativePath: string) => string,
): OtterDocxRecording {
  const relativeDirectory = folderOf(findPath(toPortablePath(record.transcript.relativePath)));
  const move = <File extends ExportFile>(file: File): File => {
    return { ...file, relativePath: posix.join(relativeDirectory, file.name), relativeDirectory };
  };
  const { transcript, sidecars } = record;
  return { ...record, relativeDirectory, transcript: move(transcript), sidecars: sidecars.map(move) };
}

/** Empty at the top. */
const folderOf = (path: string): string => posix.dirname(path).replace(/^\.$/, "");
