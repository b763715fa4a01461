/** The wanted state of a datastore can't be rebuilt at all. */
export class BlockStateReconstructionError extends Error {
  override readonly name = "BlockStateReconstructionError";
}

/** A recorded change of a block can't be undone. */
export class BackwardDeltaError extends Error {
  override readonly name = "BackwardDeltaError";
}
