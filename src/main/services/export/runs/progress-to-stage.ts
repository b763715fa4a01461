const STAGES_BELOW_PERCENT = [
  [10, "initializing"],
  [20, "source-selection"],
  [35, "transformation-planning"],
  [45, "rules-analysis"],
  [55, "reference-resolution"],
  [65, "content-assembly"],
  [80, "format-rendering"],
  [90, "validation"],
  [95, "finalization"],
  [100, "packaging"],
] as const;

/** What an export is told to be doing, whichever of its stages reported. */
export function progressToStage(percent: number): string {
  return STAGES_BELOW_PERCENT.find(([bound]) => percent < bound)?.[1] ?? "completed";
}
