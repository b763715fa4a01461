import type { SortedExport, SortedExports } from "../../../../../shared/imports/recognition.ts";
import type { ExportNode } from "./export-node.ts";
import { type Proofs, recogniseExport, type Wanted } from "./recognise-export.ts";
import { explainRefusal, type KindRecognition, recogniseKinds } from "./recognise-kinds.ts";

/** Services hand them out together: a download of all one's data holds the mail beside the calendar. */
const HANDED_OUT_TOGETHER = ["mbox", "ics-calendar", "vcf-contacts"];

/** Makes single imports of whatever was chosen together. */
export function sortExports(
  chosen: readonly ExportNode[],
  importers: readonly Wanted[],
  proofs: Proofs = new Map(),
): SortedExports {
  const exports: SortedExport[] = [];
  const refused: SortedExports["refused"][number][] = [];
  /** Single files go together by what they are. */
  const filesByKind = new Map<string, SortedExport>();
  for (const node of chosen) {
    const recognition = recogniseKinds(node, importers, proofs);
    const { likely, possible, isGuess } = recognition;
    const { name, path, isDirectory } = node;
    if (likely.length === 0) {
      refused.push({ name, reason: explainRefusal(node, proofs) });
      continue;
    }
    const parts = isDirectory ? splitByKind(node, recognition, importers, proofs) : [];
    if (parts.length > 1) {
      exports.push(...parts);
      continue;
    }
    const kinds = likely.map(({ id }) => id);
    const single = { paths: [path], name, kinds, possibleKinds: possible.map(({ id }) => id), isGuess };
    const key = kinds.join();
    const others = filesByKind.get(key);
    const isJoinable = !isDirectory && likely.every((each) => each.supportsMultipleFiles);
    if (!isJoinable) exports.push(single);
    else if (others) filesByKind.set(key, { ...others, paths: [...others.paths, path] });
    else filesByKind.set(key, single);
  }
  return { exports: [...exports, ...filesByKind.values()], refused };
}

/** Of records of several kinds, each kind is an import; and each file of those that can only be imported one by one. */
function splitByKind(
  node: ExportNode,
  { likely, possible, isCertain }: KindRecognition,
  importers: readonly Wanted[],
  proofs: Proofs,
): SortedExport[] {
  // People keep a calendar and some contacts among their documents, too.
  const isDownload =
    node.isArchive ||
    isCertain ||
    possible.every(({ id, supportedTypes }) => isHandedOut(id) || supportedTypes.length === 0);
  const isTogether = isDownload && likely.every(({ id }) => isHandedOut(id));
  // Unlike an archive, a folder may hold what was exported again and again.
  if (!isTogether && (!node.isArchive || likely.length > 1)) return [];
  return (isTogether ? importers.filter(({ id }) => isHandedOut(id)) : likely).flatMap((importer) => {
    const { id } = importer;
    return recogniseExport([node], importer, proofs).exports.map(({ path, name, files }) => ({
      paths: files?.map((file) => file.path) ?? [path],
      name,
      isGuess: false,
      kinds: [id],
      possibleKinds: [id],
    }));
  });
}

const isHandedOut = (kind: string): boolean => HANDED_OUT_TOGETHER.includes(kind);
