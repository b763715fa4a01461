/** The wanted state of a datastore can't be rebuilt at all. */
export class BlockStateReconstructionError extends Error {
  override readonly name = "BlockStateReconstructionError";
}

/** The changes of an event are missing, without which no earlier state can be rebuilt. */
export function chainHole(eventSequence: number, reason: string): BlockStateReconstructionError {
  return new BlockStateReconstructionError(
    `Chain hole: cannot apply backward delta for event ${eventSequence} (diff package not found: ${reason}). ` +
      "Reconstruction requires every event in the N+1..T range to have an on-disk package.",
  );
}

/** A recorded change of a block can't be undone. */
export class BackwardDeltaError extends Error {
  override readonly name = "BackwardDeltaError";
}
