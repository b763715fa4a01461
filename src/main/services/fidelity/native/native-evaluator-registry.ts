import type { NativeEvaluatorRegistryEntry } from "./native-evaluator-definition.ts";

/** The datasources whose imports are graded by what their importers counted. */
export const NATIVE_EVALUATOR_REGISTRY: readonly NativeEvaluatorRegistryEntry[] = [];

export const findNativeEvaluator = (datasourceName: string): NativeEvaluatorRegistryEntry | undefined =>
  NATIVE_EVALUATOR_REGISTRY.find((entry) => entry.datasourceName === datasourceName);
