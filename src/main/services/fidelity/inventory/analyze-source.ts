import { SOURCE_ANALYZERS } from "./source-analyzers.ts";
import type { SourceInventory } from "./source-inventory.ts";

/** Nothing, when there is no source or nobody can read sources of this kind. An analyzer's failure is passed on. */
export async function analyzeSource(
  datasourceName: string,
  sourcePath: string | null,
  versionInput: unknown,
): Promise<SourceInventory | null> {
  const loadAnalyzer = SOURCE_ANALYZERS.get(datasourceName);
  if (!loadAnalyzer || sourcePath === null) return null;
  const analyze = await loadAnalyzer();
  return analyze(sourcePath, versionInput);
}
