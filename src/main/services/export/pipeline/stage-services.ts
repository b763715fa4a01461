/** What the stages of one export share. */
// biome-ignore lint/suspicious/noEmptyInterface: filled with the transformer registry
export interface StageServices {}
