export const MAX_PREVIEW_BLOCKS = 10;
/** Of all blocks together. */
export const MAX_PREVIEW_CHARS = 12_000;
export const PREVIEW_OUTPUT_TOKENS = 400;
/** From its turn on. Before, the model may have to end what others have asked it for. */
export const PREVIEW_TIMEOUT_MS = 120_000;
