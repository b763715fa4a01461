const STORED_FILE = /^res:\/\/(?:[^/]*\/)*([0-9a-f]{64}(?:\.[\w-]+)?)$/i;

const STORED_FILE_LINK = /resources\/([0-9a-f]{64}(?:\.[\w-]+)?)/g;

const LINK_FROM_TOP = /(?<![\w./-])resources\/[0-9a-f]{64}/g;

/** Where a file lies, seen from a document: stored ones are put beside it. */
export function toMediaTarget(source: string): string {
  const [, name] = STORED_FILE.exec(source) ?? [];
  return name === undefined ? source : `resources/${name}`;
}

/** For a document that lies in folders. */
export function moveStoredFileLinks(text: string, wayUp: string): string {
  return text.includes("resources/") ? text.replace(LINK_FROM_TOP, `${wayUp}$&`) : text;
}

/** The places and names of the stored files that a document links to. */
export function findStoredFileLinks(text: string) {
  return text.matchAll(STORED_FILE_LINK);
}
