import { RECORD_SET_CANDIDATE_EXTENSIONS } from "../plugins/filesystem/classification/sniff-record-set.ts";
import { type ExportNode, listBelow } from "./export-node.ts";
import {
  explainPacked,
  findRefusal,
  isPackedOtherwise,
  type Proofs,
  recogniseExport,
  type Wanted,
} from "./recognise-export.ts";

/** What speaks for an importer, the most telling first. */
const BY_WEIGHT = [
  "content",
  "whole export",
  "main file",
  "kind of records",
  "kind of file",
  "any file",
  "resemblance",
] as const;
type Evidence = (typeof BY_WEIGHT)[number];
const KINDS_OF_FILES: readonly Evidence[] = ["kind of records", "kind of file"];

/** The importers for what was chosen: those for which most speaks, and all that could read it or say what it lacks. */
export interface KindRecognition<Importer extends Wanted = Wanted> {
  readonly likely: readonly Importer[];
  readonly possible: readonly Importer[];
  /** Whether nothing but the kind of its files speaks for any of them. */
  readonly isGuess: boolean;
  /** Whether more speaks for them than the kind of their files. */
  readonly isCertain: boolean;
}

export function recogniseKinds<Importer extends Wanted>(
  chosen: ExportNode,
  importers: readonly Importer[],
  proofs: Proofs = new Map(),
): KindRecognition<Importer> {
  const weighed = importers.flatMap((importer) => {
    const evidence = weigh(chosen, importer, proofs);
    return evidence ? [{ importer, weight: BY_WEIGHT.indexOf(evidence) }] : [];
  });
  const best = Math.min(...weighed.map(({ weight }) => weight));
  const listOf = (wanted: number) =>
    weighed.filter(({ weight }) => weight === wanted).map(({ importer }) => importer);
  const likely = listOf(best);
  const isOfOneKind = !KINDS_OF_FILES.includes(BY_WEIGHT[best]!) || isMadeFor(chosen, likely, proofs);
  return {
    likely: isOfOneKind ? likely : [...likely, ...listOf(BY_WEIGHT.indexOf("any file"))],
    possible: weighed.map(({ importer }) => importer),
    isGuess: BY_WEIGHT[best] === "resemblance",
    isCertain: best <= BY_WEIGHT.indexOf("main file"),
  };
}

/** People keep a calendar among their photos, too: only what most files of their folder are tells what it is. */
function isMadeFor(chosen: ExportNode, importers: readonly Wanted[], proofs: Proofs): boolean {
  if (!chosen.isDirectory || chosen.isArchive) return true;
  const isInSight = ({ path }: ExportNode) => !/[\\/]\./.test(path.slice(chosen.path.length));
  const fileCount = listBelow(chosen).files.filter(isInSight).length;
  // An importer that reads nothing but folders can't be told by the kind of their files.
  const telling = importers.filter(({ supportsDirectory }) => supportsDirectory !== true);
  const taken = telling.flatMap((importer) => recogniseExport([chosen], importer, proofs).exports);
  const takenCount = taken.reduce((sum, { files }) => sum + (files?.length ?? 1), 0);
  return taken.some(({ path }) => path === chosen.path) || takenCount * 2 > fileCount;
}

function weigh(chosen: ExportNode, importer: Wanted, proofs: Proofs): Evidence | undefined {
  const { exports } = recogniseExport([chosen], importer, proofs);
  const { guide, id, supportedTypes } = importer;
  if (exports.length === 0) {
    if (!isPartOf(chosen, importer, proofs)) return undefined;
    return proofs.has(chosen.path) ? "content" : "main file";
  }
  if (guide.mainFile) {
    const files = listBelow(chosen).files.map(({ path }) => proofs.get(path));
    if (files.some((proof) => proof && "kind" in proof && proof.kind === id)) return "content";
    if (exports.some(({ isUnmistakable }) => isUnmistakable)) return "whole export";
    return exports.some(({ isCertain }) => isCertain) ? "main file" : "resemblance";
  }
  // Whoever exports records may add documents to them, but not the other way round.
  if (supportedTypes.some((type) => RECORD_SET_CANDIDATE_EXTENSIONS.has(type))) return "kind of records";
  return supportedTypes.length > 0 ? "kind of file" : "any file";
}

/** Whether it is the main file of an export that only its whole folder can bring in. */
function isPartOf({ name, path, isDirectory }: ExportNode, { guide, id }: Wanted, proofs: Proofs): boolean {
  const { mainFile } = guide;
  if (isDirectory || !mainFile || mainFile.folderOf) return false;
  const proof = proofs.get(path);
  return proof ? "kind" in proof && proof.kind === id : mainFile.pattern.test(name);
}

/** Why nothing can be done with something, and what would help. */
export function explainRefusal(chosen: ExportNode, proofs: Proofs = new Map()): string {
  const { name, isArchive, isDirectory, children } = chosen;
  const known = findRefusal([chosen], proofs);
  if (known) return known;
  if (isPackedOtherwise(name)) return explainPacked(name);
  const packed = children?.find((each) => isPackedOtherwise(each.name, isArchive));
  if (packed) return explainPacked(packed.name);
  if (isDirectory && !children?.length) {
    return `The ${isArchive ? "archive" : "folder"} “${name}” is empty, or Kestrune may not read it.`;
  }
  return `There is nothing in “${name}” that Kestrune can import.`;
}
