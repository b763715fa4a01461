/*
 * Reports that a rename between two folders failed because they lie on different volumes, and
 * keeps both paths as fields for callers.
 */
import { messageOf } from "../../../libs/message-of.ts";

export class PreflightCrossVolumeError extends Error {
  override readonly name = "PreflightCrossVolumeError";
  readonly from: string;
  readonly to: string;

  constructor(from: string, to: string, cause: unknown) {
    const advice = "move the vault to a single-volume location with write access and retry.";
    // The underlying message is in the text and the error itself in cause.
    super(
      `Preflight cross-volume probe failed: rename from "${from}" to "${to}" returned EXDEV. ` +
        `Cross-volume vaults are unsupported; ${advice} (underlying: ${messageOf(cause)})`,
      { cause },
    );
    this.from = from;
    this.to = to;
  }
}
