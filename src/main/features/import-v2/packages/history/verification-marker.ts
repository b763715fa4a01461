import { z } from "zod";

export const VERDICTS = ["v2-invertibility", "legacy-consistency"] as const;
/**
 * "v2-invertibility": the state can be rebuilt from the later events, so that its snapshot may go. "legacy-consistency":
 * the snapshot can only be read.
 */
export type Verdict = (typeof VERDICTS)[number];

/** Changes whenever the hash of a state does. Verdicts of another version count as none. */
export const VERIFIER_VERSION = "1";

const DiffHashSchema = z.object({
  sequence: z.int(),
  /** SHA-256 of the whole `blocks_diff.csv`, in lower-case hex. */
  hash: z.string(),
});
export type DiffHash = Readonly<z.infer<typeof DiffHashSchema>>;

/** What the event's row in the vault and its `metadata.json` tell of a verified snapshot. */
export const VerificationMarkerSchema = z.object({
  snapshotHash: z.string(),
  blockCount: z.int(),
  /** Milliseconds since the epoch. */
  verifiedAt: z.number(),
  verifierVersion: z.string(),
  verdict: z.enum(VERDICTS),
  /** The files without which the state can't be rebuilt, the oldest first. */
  verifiedDiffHashes: z.array(DiffHashSchema).readonly(),
});
export type VerificationMarker = Readonly<z.infer<typeof VerificationMarkerSchema>>;

export interface LinkVerification extends VerificationMarker {
  readonly match: boolean;
}
