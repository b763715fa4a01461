import { type ChainOfDatastore, ChainVerificationError, ChainWalk } from "./chain-walk.ts";
import { findReconstructableTip } from "./find-reconstructable-tip.ts";
import type { LinkVerification } from "./verification-marker.ts";

/**
 * Verifies the stored snapshot of one event, for whoever doubts just that one. For several of a datastore, let a
 * `ChainWalk` go from one to the other, as the regular verification does.
 */
export async function verifyLink({
  sequence,
  ...chain
}: ChainOfDatastore & { readonly sequence: number }): Promise<LinkVerification> {
  const { datastoreGuid, vaultDb } = chain;
  const tip = findReconstructableTip(vaultDb, datastoreGuid);
  const link = `Cannot verify link ${sequence} of '${datastoreGuid}'`;
  if (tip === null) {
    throw new ChainVerificationError(`${link}: no reconstructable tip (no event with an on-disk package).`);
  }
  if (sequence > tip) throw new ChainVerificationError(`${link}: sequence exceeds tip ${tip}.`);
  const walk = new ChainWalk(chain, tip);
  try {
    return await walk.verify(sequence);
  } finally {
    await walk.close();
  }
}
