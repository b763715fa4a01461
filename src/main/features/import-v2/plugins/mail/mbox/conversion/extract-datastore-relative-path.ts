/** The path of a file within the folder of its datastore. */
export function extractDatastoreRelativePath(path: string, datastoreFolder: string): string {
  const folder = datastoreFolder.endsWith("/") ? datastoreFolder : `${datastoreFolder}/`;
  if (!path.startsWith(folder)) {
    throw new Error(
      `Path "${path}" is not within datastore "${folder}". Cannot extract relative path from a file outside the datastore.`,
    );
  }
  const rest = path.slice(folder.length);
  const refuse = (reason: string) => new Error(`Extracted path "${rest}" should not ${reason}`);
  if (rest.startsWith("/")) throw refuse("start with /. This indicates an error in path construction.");
  if (rest.includes("vault://")) {
    throw refuse("contain vault:// scheme. This indicates the path was not properly extracted.");
  }
  if (rest.includes("system://")) {
    throw refuse("contain system:// scheme. Cannot extract relative path from a system:// path.");
  }
  return rest;
}
