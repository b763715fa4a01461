import {
  CORE_DIMENSION_IDS,
  type CoreDimensionId,
  type DimensionMap,
  type DimensionResult,
  OPTIONAL_DIMENSION_IDS,
  type OptionalDimensionId,
} from "../../../../../shared/fidelity/dimension-result.ts";

type GatedDimension = CoreDimensionId | OptionalDimensionId;

/** The lowest score that passes, or a lowest and a highest. Null lets every score pass. */
export type Gate = number | readonly [minimum: number, maximum: number] | null;
export type DimensionGates = Readonly<Partial<Record<GatedDimension, Gate>>>;

export interface GateFailure {
  readonly dimension: GatedDimension;
  readonly score: number;
  readonly gate: Gate;
}

export interface GateEvaluation {
  readonly passed: boolean;
  readonly failures: readonly GateFailure[];
}

const GATED_DIMENSIONS: readonly GatedDimension[] = [...CORE_DIMENSION_IDS, ...OPTIONAL_DIMENSION_IDS];

export const FIDELITY_GATES: DimensionGates = {
  recordMatching: 1,
  textPreservation: 0.95,
  structuralElements: 0.95,
  timestamps: 1,
  tags: 1,
  resourceExtraction: 0.95,
  propertyFlags: 0.95,
  attributes: 0.9,
};

export function evaluateGates(dimensions: DimensionMap, gates: DimensionGates): GateEvaluation {
  const failures = GATED_DIMENSIONS.flatMap((dimension): GateFailure[] => {
    const result = dimensions[dimension];
    const gate = gates[dimension] ?? null;
    if (!result || gate === null) return [];
    const isPassed =
      passesGate(result.score, gate) && !(dimension === "textPreservation" && hasGraveIssue(result));
    return isPassed ? [] : [{ dimension, score: result.score, gate }];
  });
  return { passed: failures.length === 0, failures };
}

/** What has no gate of its own keeps its verdict. */
export function applyGates(dimensions: DimensionMap, gates: DimensionGates): DimensionMap {
  const gated = GATED_DIMENSIONS.flatMap((dimension) => {
    const result = dimensions[dimension];
    return result
      ? [[dimension, { ...result, passed: passesGate(result.score, gates[dimension] ?? null) }]]
      : [];
  });
  return { ...dimensions, ...Object.fromEntries(gated) };
}

/** One text that is gone hardly lowers the average of thousands. */
const hasGraveIssue = ({ issues }: DimensionResult): boolean =>
  issues.some(({ severity }) => severity === "high");

function passesGate(score: number, gate: Gate): boolean {
  if (gate === null) return true;
  if (typeof gate === "number") return score >= gate;
  const [minimum, maximum] = gate;
  return minimum <= score && score <= maximum;
}
