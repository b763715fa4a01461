import { RECORD_SET_CANDIDATE_EXTENSIONS } from "../plugins/filesystem/classification/sniff-record-set.ts";
import type { ExportNode } from "./export-node.ts";
import { type Findings, isPartOfFolder, isProvenFor, type Wanted } from "./own-files.ts";
import { recogniseExport } from "./recognise-export.ts";

/** What speaks for an importer, the most telling first. */
const BY_WEIGHT = ["content", "main file", "kind of records", "kind of file", "resemblance"] as const;
type Evidence = (typeof BY_WEIGHT)[number];

/** The importers for a single file: those for which most speaks, and all that could read it or say what it lacks. */
export interface KindRecognition<Importer extends Wanted = Wanted> {
  readonly likely: readonly Importer[];
  readonly possible: readonly Importer[];
  /** Whether nothing but the kind of its files speaks for any of them. */
  readonly isGuess: boolean;
}

export function recogniseKinds<Importer extends Wanted>(
  file: ExportNode,
  importers: readonly Importer[],
  findings: Findings = { proofs: new Map() },
): KindRecognition<Importer> {
  const weighed = importers.flatMap((importer) => {
    const evidence = weigh(file, importer, findings);
    return evidence ? [{ importer, weight: BY_WEIGHT.indexOf(evidence) }] : [];
  });
  const best = Math.min(...weighed.map(({ weight }) => weight));
  return {
    likely: weighed.filter(({ weight }) => weight === best).map(({ importer }) => importer),
    possible: weighed.map(({ importer }) => importer),
    isGuess: BY_WEIGHT[best] === "resemblance",
  };
}

function weigh(file: ExportNode, importer: Wanted, findings: Findings): Evidence | undefined {
  const { exports } = recogniseExport([file], importer, findings);
  const { guide, supportedTypes } = importer;
  const isProven = isProvenFor(importer, file, findings);
  if (exports.length === 0) {
    if (!isPartOfFolder(file, importer, findings)) return undefined;
    return isProven ? "content" : "main file";
  }
  if (guide.mainFile) {
    if (isProven) return "content";
    return exports.some(({ isCertain }) => isCertain) ? "main file" : "resemblance";
  }
  // Whoever exports records may add documents to them, but not the other way round.
  const isOfRecords = supportedTypes.some((type) => RECORD_SET_CANDIDATE_EXTENSIONS.has(type));
  return isOfRecords ? "kind of records" : "kind of file";
}
