/** What a link inside of a source leads to. */
export interface InternalAddress {
  readonly kind: "page" | "block";
  /** The name of the page, or the id that the source gives the block. */
  readonly id: string;
}

/** `kestrune://internal/<datastore>/root/<page>` or `…/block/<id>`; no other program can open them. */
export function parseInternalAddress(address: unknown): InternalAddress | undefined {
  const [, kind, id] = /^kestrune:\/\/internal\/[^/]*\/(root|block)\/([^#]+)/s.exec(String(address)) ?? [];
  return id === undefined ? undefined : { kind: kind === "root" ? "page" : "block", id: decode(id) };
}

function decode(id: string): string {
  try {
    return decodeURIComponent(id);
  } catch {
    return id;
  }
}
