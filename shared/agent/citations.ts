/** How answers cite: "[S1]", and in one pair of brackets several: "[S1, S2]". */
export const CITATIONS = /\[\s*((?:(?:[SBN]|src_)\d+)(?:\s*[,;]\s*(?:[SBN]|src_)\d+)*)\s*\]/g;
const HANDLE = /(?:[SBN]|src_)\d+/g;
/** An entry that the text names by itself. */
export const BLOCK_TOKEN = /\{\{block:(\d+)\}\}/g;

export const handlesIn = (citation: string): readonly string[] => citation.match(HANDLE) ?? [];

/** The handles in the order in which a reader meets them: the first one is source 1. */
export const listCitedHandles = (text: string): readonly string[] => [
  ...new Set([...text.matchAll(CITATIONS)].flatMap(([, citation = ""]) => handlesIn(citation))),
];
