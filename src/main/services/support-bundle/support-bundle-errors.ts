import type { SupportBundleStage } from "../../../../shared/support-bundle/support-bundle.ts";

export class SupportBundleCancelledError extends Error {
  override readonly name = "SupportBundleCancelledError";
}

export class SupportBundleTimeoutError extends Error {
  override readonly name = "SupportBundleTimeoutError";
  readonly stage: SupportBundleStage;

  constructor(stage: SupportBundleStage, timeoutMs: number) {
    super(`Support bundle stage "${stage}" took longer than ${timeoutMs / 1000} seconds`);
    this.stage = stage;
  }
}
