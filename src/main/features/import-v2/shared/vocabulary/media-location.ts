/** Where the file of an embedded thing lies. */
export interface MediaLocation {
  readonly type: string;
  readonly uri: string;
  readonly path?: string;
  readonly scheme: string | null;
  readonly relative_to: string;
}

export function createMediaLocation(
  path: string,
  type: string,
  scheme: string,
  relativeTo: string,
): MediaLocation {
  return { type, uri: path, path, scheme, relative_to: relativeTo };
}

/** The location of an attachment that is stored with its datastore. */
export function createResourceMediaLocation(resourceUri: string): MediaLocation {
  return { type: "local", uri: resourceUri, scheme: null, relative_to: "datastore-relative" };
}
