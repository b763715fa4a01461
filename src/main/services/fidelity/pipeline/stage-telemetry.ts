/** How one step of an analysis went. */
export interface FidelityStageTelemetry {
  readonly status: "completed" | "skipped" | "failed";
  readonly startedAt: number;
  readonly durationMs: number;
  readonly code?: string;
  readonly message?: string;
  readonly details?: Readonly<Record<string, unknown>>;
}

export type FidelityTelemetry = Record<string, FidelityStageTelemetry>;

/**
 * The caller has to take startedAt from Date.now() before the step begins: a step started at 1000
 * that ends at 1250 gets a durationMs of 250. The facts left out stay absent from the record.
 */
export function endStage(
  status: FidelityStageTelemetry["status"],
  startedAt: number,
  facts: Pick<FidelityStageTelemetry, "code" | "message" | "details"> = {},
): FidelityStageTelemetry {
  return { status, startedAt, durationMs: Date.now() - startedAt, ...facts };
}
