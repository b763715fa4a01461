import { APPLE_CONTACTS_ARCHIVE } from "../../../../../shared/datasources/sources/apple-contacts-archive.ts";
import { CHATGPT } from "../../../../../shared/datasources/sources/chatgpt.ts";
import { CLAUDE } from "../../../../../shared/datasources/sources/claude.ts";
import { IMESSAGE } from "../../../../../shared/datasources/sources/imessage.ts";
import { TELEGRAM } from "../../../../../shared/datasources/sources/telegram.ts";
import { X_TWITTER } from "../../../../../shared/datasources/sources/x-twitter.ts";
import { isInside } from "../../../filesystem/guards/is-inside.ts";
import { type ExportNode, isUnseen, listBelow, listFiles } from "./export-node.ts";
import { type Findings, isProvenFor, isProvenForOther, isRenamed, type Wanted } from "./own-files.ts";

/** Whether an export is known by this file or folder in it. */
export function isMainOf(node: ExportNode, importer: Wanted, findings: Findings, isAllKnown = true): boolean {
  const { mainFile } = importer.guide;
  if (!mainFile) return false;
  const isNamed = mainFile.pattern.test(node.name);
  // In a folder, imports look for the name.
  if (!isNamed && !mainFile.isWhole) return false;
  if (findings.proofs.has(node.path)) return isProvenFor(importer, node, findings);
  if (!isNamed) return false;
  const { folderOf } = mainFile;
  if (folderOf === undefined) return !node.isDirectory;
  // What makes the difference may lie deeper than anybody looked.
  return node.isDirectory && (!isAllKnown || listBelow(node).files.some(({ name }) => folderOf.test(name)));
}

/** What people keep. Whatever else lies beside the main file of an export came with it. */
const OF_PEOPLE =
  /\.(?:pdf|docx?|xlsx?|pptx?|od[tsp]|rtf|txt|md|csv|epub|pages|numbers|key|ics|vcf|mbox|pst|enex|edn|eml|zip|png|jpe?g|webp|gif|heic|avif|tiff?|mp[34]|m4[av]|mov|wav|webm)$/i;

/** What services add to their exports, beside the files by which these are known. */
const COMPANIONS: Readonly<Record<string, RegExp>> = {
  [APPLE_CONTACTS_ARCHIVE.id]: /^(?:Images|Metadata|Sources)$/,
  [CHATGPT.id]: /^(?:file[-_].+|user-.+|[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})$/i,
  [CLAUDE.id]: /^(?:files|attachments|uploads|images)$/,
  // A phone's backup keeps all files under names that it has made of theirs.
  [IMESSAGE.id]: /^(?:Attachments|chat\.db-shm|(?:Info|Status)\.plist|[\da-f]{2}|[\da-f]{40})$/,
  [TELEGRAM.id]:
    /^(?:chats|contacts|files|images|lists|photos|profile_pictures|round_video_messages|stickers|stories|video_files|voice_messages)$/,
  [X_TWITTER.id]: /^(?:assets|README\.txt|[a-z-]+\.js|[a-z_]+_media)$/,
};

export interface ExportFolder {
  /** Whether somebody has unpacked the export among other things. */
  readonly isMixed: boolean;
  readonly isUnmistakable: boolean;
  /** Whether a program goes on writing it. Most that lies beside the files by which it is known is the program's as well. */
  readonly isOfProgram: boolean;
  /** What of the folder belongs to the export. */
  readonly nodes: readonly ExportNode[];
  readonly files: readonly ExportNode[];
  /** The folders deep in it in which other exports of the same kind lie. */
  readonly innerFolders: readonly ExportNode[];
}

/** Tells an export that is a folder from other things that lie in it. */
export function takeExportFolder(folder: ExportNode, importer: Wanted, findings: Findings): ExportFolder {
  const { mainFile } = importer.guide;
  const children = (folder.children ?? []).filter(({ name }) => !isUnseen(name));
  const isUnmistakable = children.some(({ name }) => mainFile?.neighbours?.test(name));
  const isNamed = (node: ExportNode) =>
    [mainFile?.pattern, mainFile?.neighbours, COMPANIONS[importer.id]].some((names) =>
      names?.test(node.name),
    );
  const isOfOther = (file: ExportNode) =>
    isProvenForOther(importer, file, findings) || isRenamed(file, importer, findings);
  const holdsAnother = ({ children: inside = [] }: ExportNode) =>
    inside.some((node) => isMainOf(node, importer, findings));
  const listInner = (node: ExportNode) => (isNamed(node) ? [] : listBelow(node).folders.filter(holdsAnother));
  const isForeign = (node: ExportNode) =>
    !isNamed(node) &&
    (holdsAnother(node) || listFiles(node).some((file) => OF_PEOPLE.test(file.name) || isOfOther(file)));
  const isInUse = isUnmistakable && mainFile?.isInUse === true;
  // Those that are known by a folder keep all else beside it.
  const isOfProgram = isInUse && !mainFile.folderOf;
  const isMixed = isOfProgram ? !children.every(isNamed) : !isInUse && children.some(isForeign);
  const nodes = isMixed ? children.filter(isNamed) : children;
  const innerFolders = isMixed || isInUse ? [] : nodes.flatMap((node) => listInner(node));
  const files = nodes
    .flatMap(listFiles)
    .filter(({ path }) => !innerFolders.some((inner) => isInside(inner.path, path)));
  return { isMixed, isUnmistakable, isOfProgram, nodes, files, innerFolders };
}
