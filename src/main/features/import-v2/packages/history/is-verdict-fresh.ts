import { VERIFIER_VERSION } from "./verification-marker.ts";

export interface StampedVerdict {
  readonly verdict: string | null;
  readonly verifierVersion: string | null;
  readonly verifiedAt: number | null;
  /** When the newest event of the datastore began. */
  readonly maxEventCtime: number | null;
}

/** Whether a verdict was given by the current rules and nothing has happened to the datastore since. */
export function isVerdictFresh(stamp: StampedVerdict): boolean {
  const { verdict, verifierVersion, verifiedAt, maxEventCtime } = stamp;
  return (
    verdict !== null &&
    verifierVersion === VERIFIER_VERSION &&
    verifiedAt !== null &&
    maxEventCtime !== null &&
    verifiedAt > maxEventCtime
  );
}
