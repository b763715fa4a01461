const STORED_FILE = /^res:\/\/(?:[^/]*\/)*([0-9a-f]{64}(?:\.[\w-]+)?)$/i;

const STORED_FILE_LINK = /resources\/([0-9a-f]{64}(?:\.[\w-]+)?)/g;

const LINK_FROM_TOP = /(?<![\w./-])resources\/[0-9a-f]{64}/g;

/** The name under which the vault stores the file, if it does. */
export function storedNameIn(source: string): string | undefined {
  return STORED_FILE.exec(source)?.[1];
}

/** Where a file lies, seen from a document: stored ones are put beside it. */
export function toMediaTarget(source: string): string {
  const name = storedNameIn(source);
  return name === undefined ? source : `resources/${name}`;
}

/** For a document that lies in folders. */
export function moveStoredFileLinks(text: string, wayUp: string): string {
  return text.includes("resources/") ? text.replace(LINK_FROM_TOP, `${wayUp}$&`) : text;
}

/** Stands in a note for the MD5 sum of a stored file, which is as long. */
export function toProvisionalHash(storedName: string): string {
  return storedName.slice(0, 32).toLowerCase();
}

/** The places and names of the stored files that a document links to. */
export function findStoredFileLinks(text: string) {
  return text.matchAll(STORED_FILE_LINK);
}
