export const MAX_PREVIEW_BLOCKS = 10;
/** Of all blocks together. */
export const MAX_PREVIEW_CHARS = 12_000;
/** Of each block. Its beginning tells what it is about. */
export const MAX_BLOCK_CHARS = 4000;
export const PREVIEW_OUTPUT_TOKENS = 400;
/** More than the model may take: when that runs out of time, it is the model that tells. */
export const PREVIEW_TIMEOUT_MS = 130_000;
