const DEFAULT_DATASTORE_ID = "unknown";

/** The address of a page, by its name, or of a block, by the id that its source gives it. */
export function buildInternalUri(datastoreId: unknown, kind: "root" | "block", id: string): string {
  const name = encodeURIComponent(id.toWellFormed());
  return `kestrune://internal/${datastoreId || DEFAULT_DATASTORE_ID}/${kind}/${name}`;
}
