/** What a link inside of a source leads to. */
export interface InternalAddress {
  readonly kind: "page" | "block" | "around";
  /** The name of the page, the id that the source gives the block, or the number of a text in the note that is meant. */
  readonly id: string;
  /** Of a note: the heading to which the link leads, as the link calls it. */
  readonly heading?: string;
}

const KINDS = { root: "page", block: "block", around: "around" } as const;

/**
 * `kestrune://internal/<datastore>/root/<page>`, `…/block/<id>` or `…/around/<number>`, with `#<heading>` behind it where
 * one is meant; links never leave their datastore.
 */
export function readInternalAddress(url: string): InternalAddress | undefined {
  const [, kind, id, heading] =
    /^kestrune:\/\/internal\/[^/]*\/(root|block|around)\/([^#]+)(?:#(.+))?$/s.exec(url) ?? [];
  if (!id) return undefined;
  const target = { kind: KINDS[kind as keyof typeof KINDS], id: decode(id) };
  return heading ? { ...target, heading: decode(heading) } : target;
}

/** Leads to a heading of the note that holds a text. */
export const addressAround = (blockId: number, heading: string): string =>
  `kestrune://internal/0/around/${blockId}#${encodeURIComponent(decode(heading))}`;

/** The text of a link to a page when the user wants to see the page's name rather than its alias. */
export function withoutAlias(text: string, { kind, id }: InternalAddress): string {
  const isName = text.toLowerCase().replace(/\s+/g, "-") === id;
  return kind !== "page" || isName ? text : id;
}

function decode(id: string): string {
  try {
    return decodeURIComponent(id);
  } catch {
    return id;
  }
}
