export const VERDICTS = ["v2-invertibility", "legacy-consistency"] as const;
/**
 * "v2-invertibility": the state can be rebuilt from the later events, so that its snapshot may go. "legacy-consistency":
 * the snapshot can only be read.
 */
export type Verdict = (typeof VERDICTS)[number];

/** Changes whenever the hash of a state does. Verdicts of another version count as none. */
export const VERIFIER_VERSION = "1";

export interface DiffHash {
  readonly sequence: number;
  /** SHA-256 of the whole `blocks_diff.csv`, in lower-case hex. */
  readonly hash: string;
}

/** What the event's row in the vault and its `metadata.json` tell of a verified snapshot. */
export interface VerificationMarker {
  readonly snapshotHash: string;
  readonly blockCount: number;
  /** Milliseconds since the epoch. */
  readonly verifiedAt: number;
  readonly verifierVersion: string;
  readonly verdict: Verdict;
  /** The files without which the state can't be rebuilt. */
  readonly verifiedDiffHashes: readonly DiffHash[];
}

export interface LinkVerification extends VerificationMarker {
  readonly match: boolean;
}
