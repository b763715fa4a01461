import type {
  EvidenceProvenance,
  NativeCaveat,
  NativeEvaluationResult,
  NativeRequirement,
} from "../../../../../shared/fidelity/native-evaluation.ts";
import type { PlainRecord } from "../../../../../shared/values.ts";
import type { NormalizedCountKey } from "../counters/normalized-counts.ts";
import type { NativeEvaluationEvidence } from "./native-evaluation-evidence.ts";

/** One kind of element that is counted in the source and again in the vault. */
export interface NativeCategoryDefinition {
  readonly id: string;
  readonly label: string;
  /** What it is in the source. */
  readonly nativeFeature: string;
  /** What becomes of it in the vault. */
  readonly normalizedRepresentation: string;
  /** The counter of the vault that it is compared with. */
  readonly normalizedKey: NormalizedCountKey;
  /** Where the importer's analysis tells how many there were. */
  readonly sourcePaths: readonly string[];
  /** "required" when missing. */
  readonly requirement?: NativeRequirement;
  readonly rationale: string;
  readonly sourceCount: (analysis: PlainRecord) => number | null;
}

/** An importer's counts, and how far they are trusted. */
export interface NativeSource {
  readonly analysis: PlainRecord;
  readonly provenance: EvidenceProvenance;
}

/** How the imports of one datasource are graded. */
export interface NativeEvaluatorDefinition {
  readonly datasourceName: string;
  readonly evaluatorId: string;
  readonly evaluatorVersion: string;
  readonly summary: string;
  /** Told when the importer has counted nothing. The `SourceInventory`, which is made without it, is not asked. */
  readonly sourceInventoryUnavailableCode: string;
  readonly sourceInventoryUnavailableMessage: string;
  readonly categories: readonly NativeCategoryDefinition[];
  readonly graduationChecklist: readonly string[];
  readonly caveats?: (analysis: PlainRecord) => NativeCaveat[];
  /** Whether the source held something of which nothing was imported, though no category has a loss. */
  readonly isNothingImported?: (analysis: PlainRecord) => boolean;
  /** What sentences call the source, such as "PST"; the datasource's name when missing. */
  readonly displayName?: string;
  /** What the ids of the categories begin with; the datasource's name when missing. */
  readonly categoryPrefix?: string;
  /**
   * Finds the counts in what the importer reported, or nothing when they can't be had.
   * Without it the source analysis is taken, if it counts any of the categories.
   */
  readonly findSource?: (reported: PlainRecord) => NativeSource | null;
}

export interface NativeContractCategory {
  readonly categoryId: string;
  readonly label: string;
  readonly nativeFeature: string;
  readonly normalizedRepresentation: string;
  readonly requirement: NativeRequirement;
  readonly sourceEvidence: {
    readonly provenance: "plugin_source_analysis";
    readonly paths: readonly string[];
  };
  readonly normalizedEvidence: { readonly provenance: "normalized_output"; readonly key: NormalizedCountKey };
  readonly gradeCap: null;
  readonly rationale: string;
}

/** The part of a definition that is data: what is compared with what. */
export interface NativeEvaluatorContract {
  readonly schemaVersion: "native-evaluator-contract/v1";
  readonly datasourceName: string;
  readonly evaluatorId: string;
  readonly evaluatorVersion: string;
  readonly activation: "graduated";
  readonly summary: string;
  readonly categories: readonly NativeContractCategory[];
  readonly graduationChecklist: readonly string[];
}

export interface NativeEvaluatorRegistryEntry {
  readonly datasourceName: string;
  readonly evaluatorId: string;
  readonly evaluatorVersion: string;
  readonly activation: "graduated";
  readonly contract: NativeEvaluatorContract;
  readonly evaluate: (evidence: NativeEvaluationEvidence) => NativeEvaluationResult;
}
