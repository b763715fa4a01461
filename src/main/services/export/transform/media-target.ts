const STORED_FILE = /^res:\/\/(?:[^/]*\/)*([0-9a-f]{64}(?:\.[\w-]+)?)$/i;

/** Where a file lies, seen from a document: stored ones are put beside it. */
export function toMediaTarget(source: string): string {
  const [, name] = STORED_FILE.exec(source) ?? [];
  return name === undefined ? source : `resources/${name}`;
}
