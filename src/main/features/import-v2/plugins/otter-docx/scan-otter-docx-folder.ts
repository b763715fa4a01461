import { detectMimeType, detectResourceType } from "../../shared/vocabulary/extension-types.ts";
import { type ExportFile, type ListingOptions, listExportFiles } from "../otter/list-export-files.ts";
import { withoutOtterMark } from "./without-otter-mark.ts";

export type SidecarRole = "takeaways" | "audio" | "video" | "image" | "document" | "other";

export interface OtterDocxSidecar extends ExportFile {
  readonly role: SidecarRole;
  readonly mimeType: string | undefined;
}

/** A transcript with the files that belong to it. */
export interface OtterDocxRecording {
  readonly key: string;
  readonly title: string;
  readonly relativeDirectory: string;
  readonly transcript: ExportFile;
  readonly sidecars: readonly OtterDocxSidecar[];
}

export interface OtterDocxSkippedFile {
  readonly name: string;
  readonly relativePath: string;
  readonly reason: "unreadable" | "missing-transcript" | "unsupported-file";
  /** All that lies in it was left out, too. */
  readonly isFolder: boolean;
}

export interface OtterDocxScan {
  readonly rootPath: string;
  readonly records: readonly OtterDocxRecording[];
  readonly skippedFiles: readonly OtterDocxSkippedFile[];
  readonly totalSizeBytes: number;
}

interface Transcript extends ExportFile {
  readonly title: string;
}

/** The transcripts of a folder, longer titles first: a file belongs to the longest that its name begins with. */
type Anchors = ReadonlyMap<string, readonly Transcript[]>;

const TRANSCRIPT_EXTENSION = ".docx";
const TAKEAWAYS_SUFFIX = "takeaways";
const ROLE_ORDER: readonly SidecarRole[] = ["takeaways", "audio", "video", "image", "document", "other"];

const { compare } = new Intl.Collator();

/** Finds the recordings in a folder. Each Word file is a transcript, to which files belong whose names begin with its title. */
export async function scanOtterDocxFolder(
  rootPath: string,
  options: Omit<ListingOptions, "withLinkedFiles"> = {},
): Promise<OtterDocxScan> {
  const { files, unreadable } = await listExportFiles(rootPath, options);
  const transcripts = files
    .filter(({ extension }) => extension === TRANSCRIPT_EXTENSION)
    .map((file) => ({ ...file, title: withoutOtterMark(baseNameOf(file)) }));
  const anchors = groupTranscriptAnchors(transcripts);
  const transcriptPaths = new Set(transcripts.map(({ path }) => path));
  const sidecars = new Map<string, OtterDocxSidecar[]>();
  const skippedFiles: OtterDocxSkippedFile[] = unreadable.map((entry) => ({
    ...entry,
    reason: "unreadable",
  }));

  for (const file of files.filter(({ path }) => !transcriptPaths.has(path))) {
    const transcript = findTranscriptAnchor(file, anchors);
    const role = transcript && classifySidecarRole(file, transcript.title);
    if (role) {
      const key = recordKey(transcript);
      const sidecar = { ...file, role, mimeType: detectMimeType(file.extension) };
      sidecars.set(key, [...(sidecars.get(key) ?? []), sidecar]);
    } else {
      const isLost = !transcript && detectResourceType(file.extension) !== "other";
      const reason = isLost ? "missing-transcript" : "unsupported-file";
      skippedFiles.push({ name: file.name, relativePath: file.relativePath, reason, isFolder: false });
    }
  }

  const records = transcripts.map((transcript) => {
    const key = recordKey(transcript);
    const { title, relativeDirectory } = transcript;
    const own = (sidecars.get(key) ?? []).toSorted(compareSidecars);
    return { key, title, relativeDirectory, transcript, sidecars: own };
  });
  return {
    rootPath,
    records: records.sort((one, other) => comparePaths(one.transcript, other.transcript)),
    skippedFiles: skippedFiles.sort(comparePaths),
    totalSizeBytes: files.reduce((total, { sizeBytes }) => total + sizeBytes, 0),
  };
}

function groupTranscriptAnchors(transcripts: readonly Transcript[]): Anchors {
  const longestFirst = transcripts.toSorted(
    (one, other) => other.title.length - one.title.length || compare(one.title, other.title),
  );
  return Map.groupBy(longestFirst, ({ relativeDirectory }) => relativeDirectory);
}

/** A title ends where a word ends: "Sync" has nothing to do with "Synchrotron.mp3". */
function findTranscriptAnchor(file: ExportFile, anchors: Anchors): Transcript | undefined {
  const baseName = baseNameOf(file);
  return anchors
    .get(file.relativeDirectory)
    ?.find(({ title }) => baseName.startsWith(title) && !/^[\p{L}\p{N}]/u.test(baseName.slice(title.length)));
}

export function classifySidecarRole(file: ExportFile, title: string): SidecarRole | undefined {
  const suffix = baseNameOf(file).slice(title.length).toLowerCase();
  if (file.extension === ".txt" && suffix.replace(/^[\s_.-]+/, "") === TAKEAWAYS_SUFFIX) return "takeaways";
  const type = detectResourceType(file.extension);
  return type === "other" && suffix === "" ? undefined : type;
}

const baseNameOf = ({ name, extension }: ExportFile): string => name.slice(0, name.length - extension.length);

const recordKey = ({ relativeDirectory, title }: Transcript): string =>
  JSON.stringify([relativeDirectory, title]);

const comparePaths = (one: { relativePath: string }, other: { relativePath: string }): number =>
  compare(one.relativePath, other.relativePath);

const compareSidecars = (one: OtterDocxSidecar, other: OtterDocxSidecar): number =>
  ROLE_ORDER.indexOf(one.role) - ROLE_ORDER.indexOf(other.role) || comparePaths(one, other);
