/** What a link inside of a source leads to. */
export interface InternalAddress {
  readonly kind: "page" | "block";
  /** The name of the page, or the id that the source gives the block. */
  readonly id: string;
}

/** `kestrune://internal/<datastore>/root/<page>` or `…/block/<id>`; links never leave their datastore. */
export function readInternalAddress(url: string): InternalAddress | undefined {
  const [, kind, id] = /^kestrune:\/\/internal\/[^/]*\/(root|block)\/(.+)$/s.exec(url) ?? [];
  return id ? { kind: kind === "root" ? "page" : "block", id: decode(id) } : undefined;
}

/** The text of a link to a page when the user wants to see the page's name rather than its alias. */
export function withoutAlias(text: string, { kind, id }: InternalAddress): string {
  const isName = text.toLowerCase().replace(/\s+/g, "-") === id;
  return kind === "block" || isName ? text : id;
}

function decode(id: string): string {
  try {
    return decodeURIComponent(id);
  } catch {
    return id;
  }
}
