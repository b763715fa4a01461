import type { BlockifierKey } from "../classification/file-classification.ts";
import type { InlineBlockifier } from "./inline-blockifier.ts";

export type FindBlockifier = (key: BlockifierKey) => Promise<InlineBlockifier | undefined>;

const BLOCKIFIERS: Partial<Record<BlockifierKey, () => Promise<InlineBlockifier>>> = {};

/** What makes blocks of documents of a kind, loaded when the first one is met. */
export const getBlockifier: FindBlockifier = async (key) => BLOCKIFIERS[key]?.();
