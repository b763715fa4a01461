import { createHash } from "node:crypto";
import { toPortablePath } from "../otter/list-export-files.ts";
import type { OtterDocxRecording } from "./scan-otter-docx-folder.ts";

const RECORDING = "otter-docx-recording-";
const DIGEST_LENGTH = 20;

/** The same for the same texts, and safe in names. It begins with the first text, so that those of a folder do, too. */
export function stableId(first: string, ...others: readonly string[]): string {
  const digest = createHash("sha256").update(JSON.stringify(others)).digest("hex").slice(0, DIGEST_LENGTH);
  return `${encode(first)}:${digest}`;
}

export function recordingIdOf({ relativeDirectory, transcript }: OtterDocxRecording): string {
  const { name, extension, relativePath } = transcript;
  // Not its title: vaults have those of numbered downloads with all of "_otter_ai (1)".
  const ownName = name.slice(0, name.length - extension.length).replace(/[\s_.-]+otter[_.]ai$/i, "");
  return stableId(toPortablePath(relativeDirectory), ownName, toPortablePath(relativePath));
}

export const recordingUidOf = (recordingId: string): string => RECORDING + recordingId;

export const sidecarUidOf = (recordingId: string, relativePath: string): string =>
  `otter-docx-sidecar-${stableId("", recordingId, toPortablePath(relativePath))}`;

/** With these begin the names of the recordings in a folder, and with the second those of the folders in it. */
export function recordingsIn(relativeDirectory: string): readonly [direct: string, below: string] {
  const folder = toPortablePath(relativeDirectory);
  return [`${RECORDING}${encode(folder)}:`, `${RECORDING}${encode(`${folder}/`)}`];
}

const encode = (text: string): string => encodeURIComponent(text.toWellFormed());
