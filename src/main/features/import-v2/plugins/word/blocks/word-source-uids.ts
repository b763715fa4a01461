const PREFIX = "word:";

export type WordNodeKind = "paragraph" | "table" | "row" | "cell" | "note";

export function wordRootSourceUid(documentId: string): string {
  return PREFIX + documentId;
}

/** The opposite of `wordRootSourceUid`. */
export const documentIdIn = (rootUid: string): string => rootUid.slice(PREFIX.length);

/** Ids of documents hold no "#". */
export function wordNodeSourceUid(documentId: string, path: string, kind: WordNodeKind): string {
  return `${wordRootSourceUid(documentId)}#${kind}:${path}`;
}
