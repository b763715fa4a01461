/*
 * Builds notes and attachments for tests directly as nodes, so no export has to be read first.
 */
import type { EnexAttachment, EnexNote, EnexNoteData } from "../enex/enex-note.ts";

/** A note as it stands in an export, before its body is parsed. */
export function createNote(
  body: string,
  data: Partial<EnexNoteData> = {},
  attachments: readonly EnexAttachment[] = [],
): EnexNote {
  // An empty body stays an empty text without the `en-note` around it, which processEnexNote takes
  // for a note without a body. Given data override the defaults.
  return {
    type: "enexNote",
    data: { title: "Note", tags: [], created: "20240131T120000Z", ...data },
    children: [
      { type: "enexContent", rawContent: body && `<en-note>${body}</en-note>`, children: [] },
      ...attachments,
    ],
  };
}

export function createAttachment(hash: string, mime: string, fileName?: string): EnexAttachment {
  return {
    type: "enexResourceRef",
    data: {
      hash,
      mime,
      sha256: hash.repeat(32),
      filePath: `/spool/${hash}`,
      size: 3,
      ...(fileName && { fileName }),
    },
  };
}
