// Stored blocks are known by these names. Those from exported tables begin with "readwise_".

export const v2BookUid = (id: number): string => `readwise:book:${id}`;
export const v2HighlightUid = (id: number): string => `readwise:highlight:${id}`;
export const v2NoteUid = (highlightId: number): string => `readwise:note:${highlightId}`;

export const v3DocumentUid = (id: string): string => `readwise-reader:document:${id}`;
export const v3HighlightUid = (id: string): string => `readwise-reader:highlight:${id}`;
export const v3NoteUid = (id: string): string => `readwise-reader:note:${id}`;

const CONTENT = "readwise-reader:content:";

/** Of a part of an article's text. The same text may come up again in it. */
export const v3ContentBlockUid = (documentId: string, hash: string, occurrence: number): string =>
  `${CONTENT}${documentId}:${hash}:${occurrence}`;

export const isContentBlockUid = (uid: string): boolean => uid.startsWith(CONTENT);
