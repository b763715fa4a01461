/**
 * The path of an entry below a folder. Roots are written with a trailing slash and other folders mostly
 * without: there is exactly one between the two in the result.
 */
export function childPath(folder: string, relativePath: string): string {
  const entry = relativePath.replace(/^\/+/, "");
  return folder.endsWith("/") ? folder + entry : `${folder}/${entry}`;
}
