import type { RaindropBookmark, RaindropSourceMode } from "./raindrop-bookmark.ts";

// Stored blocks are known by these names.

/** The same from both sources: what refers to a bookmark stays when its datastore changes from one to the other. */
export const bookmarkUidFor = ({ id }: Pick<RaindropBookmark, "id">): string => `raindrop:bookmark:${id}`;

export const raindropFolderUid = (mode: RaindropSourceMode, path: readonly string[]): string =>
  `raindrop:${mode}:folder:${JSON.stringify(path)}`;

export const raindropExcerptUid = (bookmarkUid: string): string => `${bookmarkUid}:excerpt`;

/** Of a bookmark or a highlight. */
export const raindropNoteUid = (uid: string): string => `${uid}:note`;

export const raindropHighlightUid = (bookmarkUid: string, id: string): string =>
  `${bookmarkUid}:highlight:${id}`;
