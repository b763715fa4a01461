import { dirname, extname, join, sep } from "node:path";
import type { ImporterDescriptor } from "../../../../../shared/datasources/datasource-descriptor.ts";
import { APPLE_NOTES } from "../../../../../shared/datasources/sources/apple-notes.ts";
import { FILESYSTEM } from "../../../../../shared/datasources/sources/filesystem.ts";
import { MARKDOWN } from "../../../../../shared/datasources/sources/markdown.ts";
import { MBOX } from "../../../../../shared/datasources/sources/mbox.ts";
import { OTTER } from "../../../../../shared/datasources/sources/otter.ts";
import { OTTER_DOCX } from "../../../../../shared/datasources/sources/otter-docx.ts";
import { PDF } from "../../../../../shared/datasources/sources/pdf.ts";
import { WORD } from "../../../../../shared/datasources/sources/word.ts";
import { readsSingleFiles } from "../archives/needs-file.ts";
import { withoutOtterMark } from "../plugins/otter-docx/without-otter-mark.ts";
import type { ExportNode } from "./export-node.ts";
import type { Proof } from "./identify.ts";
import { isOfType } from "./is-of-type.ts";

/** What is to be known of an importer to tell its exports from others. */
export interface Wanted
  extends Pick<
    ImporterDescriptor,
    "supportedTypes" | "supportsDirectory" | "supportsMultipleFiles" | "isInParts" | "guide"
  > {
  /** That of the kind of source. */
  readonly id: string;
  readonly name: string;
}

/** What the content of files has told. */
export interface Findings {
  /** By the paths of the files whose content tells more than their names. */
  readonly proofs: ReadonlyMap<string, Proof>;
  /** The paths of files that notes show or link to. Undefined where nobody has looked. */
  readonly shownInNotes?: ReadonlySet<string> | undefined;
}

/** People write them, and "Files and folders" reads their text as well. All else is an export, or stands for records. */
export const DOCUMENTS: readonly string[] = [WORD.id, PDF.id, MARKDOWN.id, OTTER.id, OTTER_DOCX.id];

export const isOfDocuments = ({ id }: Pick<Wanted, "id">): boolean => DOCUMENTS.includes(id);
export const isOfAnyFiles = ({ id }: Pick<Wanted, "id">): boolean => id === FILESYSTEM.id;

/** Whether its export is the folder in which its main file lies. */
export const isOfFolders = ({ supportsDirectory, guide: { mainFile } }: Wanted): boolean =>
  mainFile !== undefined && !mainFile.isWhole && supportsDirectory !== false;

/** Several importers read files of these kinds, and so do many programs. */
const UNTELLING_TYPES: readonly string[] = ["csv", "json", "txt"];

/** What other files an importer takes along with its own. Without an entry, those that read whole folders take all. */
const BESIDE: Readonly<
  Record<string, (own: readonly ExportNode[], findings: Findings) => (file: ExportNode) => boolean>
> = {
  [WORD.id]: () => () => false,
  [OTTER.id]: () => () => false,
  [MARKDOWN.id]:
    (_own, { shownInNotes }) =>
    ({ name, path }) =>
      shownInNotes?.has(path) ?? MEDIA.test(name),
  // Recordings and takeaways are called like their transcript.
  [OTTER_DOCX.id](own) {
    const titles = Map.groupBy(own.map(titleOf), ({ folder }) => folder);
    return (file) => {
      const { folder, title } = titleOf(file);
      return titles.get(folder)?.some((each) => title.startsWith(each.title)) ?? false;
    };
  },
  // The attachments of a database lie beside it, and its newest entries.
  [APPLE_NOTES.id](own) {
    const places = own.flatMap(({ path }) => [`${path}-`, `${join(dirname(path), "Accounts")}${sep}`]);
    return ({ path }) => places.some((place) => path.startsWith(place));
  },
  // Programs keep a list beside each mailbox.
  [MBOX.id](own) {
    const paths = new Set(own.map(({ path }) => path));
    return ({ path }) => {
      const mailbox = path.replace(/\.msf$/i, "").replace(/(?<=[\\/])table_of_contents$/, "mbox");
      return mailbox !== path && paths.has(mailbox);
    };
  },
};

const MEDIA = /\.(?:png|jpe?g|webp|gif|heic|avif|svg|m4a|mp3|mp4|mov|webm)$/i;

/** Other documents may well be transcripts, too, but nothing says so. */
const isMarkedByOtter = ({ name }: ExportNode): boolean =>
  /\.docx$/i.test(name) && withoutOtterMark(withoutEnding(name)) !== withoutEnding(name);

const titleOf = ({ path, name }: ExportNode) => ({
  folder: dirname(path),
  title: withoutOtterMark(withoutEnding(name)),
});

const withoutEnding = (name: string): string => name.slice(0, -extname(name).length || undefined);

export function isProvenFor({ id }: Pick<Wanted, "id">, { path }: ExportNode, { proofs }: Findings): boolean {
  const proof = proofs.get(path);
  return proof !== undefined && "kind" in proof && proof.kind === id;
}

export function isProvenForOther(
  { id }: Pick<Wanted, "id">,
  { path }: ExportNode,
  { proofs }: Findings,
): boolean {
  const proof = proofs.get(path);
  return proof !== undefined && "kind" in proof && proof.kind !== null && proof.kind !== id;
}

/** Whether a file is an export of its own: in a folder, its import looks for another name. */
export function isRenamed(file: ExportNode, importer: Wanted, findings: Findings): boolean {
  const { supportsDirectory, guide } = importer;
  return (
    isOfFolders(importer) &&
    supportsDirectory === "both" &&
    isProvenFor(importer, file, findings) &&
    !guide.mainFile!.pattern.test(file.name)
  );
}

/** Whether a file belongs to an export that only its whole folder can bring in. */
export function isPartOfFolder(file: ExportNode, importer: Wanted, findings: Findings): boolean {
  if (findings.proofs.has(file.path)) return isProvenFor(importer, file, findings);
  const { mainFile } = importer.guide;
  return mainFile !== undefined && !mainFile.folderOf && mainFile.pattern.test(file.name);
}

/** Whether an importer reads a file by itself, rather than along with another. */
export function isOwnFile(file: ExportNode, importer: Wanted, findings: Findings): boolean {
  if (findings.proofs.has(file.path)) return isProvenFor(importer, file, findings);
  const { supportedTypes, guide } = importer;
  return isOfType(file.name, supportedTypes) || guide.mainFile?.pattern.test(file.name) === true;
}

/** The same, where nobody has said what the file is: some endings tell too little. */
export function isSurelyOwn(file: ExportNode, importer: Wanted, findings: Findings): boolean {
  if (findings.proofs.has(file.path)) return isProvenFor(importer, file, findings);
  if (importer.id === OTTER_DOCX.id) return isMarkedByOtter(file);
  const { mainFile } = importer.guide;
  if (mainFile) return mainFile.pattern.test(file.name);
  return isOfType(
    file.name,
    importer.supportedTypes.filter((type) => !UNTELLING_TYPES.includes(type)),
  );
}

/** Which of the files an import brings in, when it is given all of them. */
export function takeOwnFiles(
  files: readonly ExportNode[],
  importer: Wanted,
  findings: Findings,
  isOwn: (file: ExportNode) => boolean = (file) => isOwnFile(file, importer, findings),
): readonly ExportNode[] {
  if (isOfAnyFiles(importer)) return files;
  const own = files.filter(isOwn);
  const beside = BESIDE[importer.id];
  if (own.length === 0 || (!beside && readsSingleFiles(importer))) return own;
  const isOwnPath = new Set(own);
  const isBeside = beside?.(own, findings) ?? (() => true);
  return files.filter((file) => isOwnPath.has(file) || isBeside(file));
}
