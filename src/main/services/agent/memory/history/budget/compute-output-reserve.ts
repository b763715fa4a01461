import type { ClampReason } from "./context-budget.ts";

const OUTPUT_RESERVE_CAP_TOKENS = 32_000;
const OUTPUT_RESERVE_RATIO = 0.25;

export interface OutputNeeds {
  readonly effectiveContextWindow: number;
  readonly modelMaxOutput: number;
  readonly requestedMaxOutputTokens?: number | undefined;
  readonly clampReasons: Set<ClampReason>;
}

/** How many tokens are kept for the model's answer. */
export function computeOutputReserve({
  effectiveContextWindow,
  modelMaxOutput,
  requestedMaxOutputTokens = Number.POSITIVE_INFINITY,
  clampReasons,
}: OutputNeeds): number {
  if (effectiveContextWindow <= 0) return 0;
  const wanted = Math.min(modelMaxOutput, requestedMaxOutputTokens);
  const share = Math.max(1, Math.floor(effectiveContextWindow * OUTPUT_RESERVE_RATIO));
  const reserve = Math.min(wanted, OUTPUT_RESERVE_CAP_TOKENS, share, effectiveContextWindow);
  if (reserve < wanted) clampReasons.add("output-reserve-policy");
  return reserve;
}
