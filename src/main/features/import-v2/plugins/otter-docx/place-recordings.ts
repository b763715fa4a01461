import { posix } from "node:path";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { readTextsOfFile } from "../../shared/documents/inline/read-texts-of-file.ts";
import { findCopies, placeFolder } from "../../shared/source-files/place-folder.ts";
import { type ExportFile, toPortablePath } from "../otter/list-export-files.ts";
import { recordingIdOf, recordingUidOf } from "./recording-names.ts";
import type { OtterDocxRecording, OtterDocxScan } from "./scan-otter-docx-folder.ts";
import { readSidecar } from "./sidecar-block.ts";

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
  const nameEntries = (findPath: (path: string) => string) =>
    records.map((record) => recordingUidOf(recordingIdOf(moveRecording(record, findPath))));
  const readTexts = async (path: string) => {
    const record = records.find(({ transcript }) => toPortablePath(transcript.relativePath) === path)!;
    const texts = await readTextsOfFile(record.transcript.path, "word", context);
    const others = record.sidecars.map((sidecar) => readSidecar(sidecar, context));
    return [...texts, ...(await Promise.all(others))];
  };
  await context.earlierSource?.recognise(rootPath, () => ({ paths, nameEntries, readTexts }), context);
  const copies = await findCopies(rootPath, paths, context);
  const { locate } = placeFolder(rootPath, nameEntries, context, copies);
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
