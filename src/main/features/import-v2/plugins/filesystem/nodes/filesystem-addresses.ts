import { sep } from "node:path";

const withSlashes = (path: string): string => (sep === "/" ? path : path.replaceAll(sep, "/"));

/** What the node of a file or folder is called. A folder is found again by it. */
export const buildFilesystemSourceUid = (absolutePath: string): string =>
  `filesystem:${withSlashes(absolutePath)}`;

/** What the node of a file or folder is called by its path, with "/" between the names, from another folder down. */
export function uidBelow(folderUid: string, path: string): string {
  if (path === "") return folderUid;
  return folderUid.endsWith("/") ? folderUid + path : `${folderUid}/${path}`;
}

/** Where the window and the assistant find the file: "system:///srv/a.txt", "system:///C:/a.txt", "system://server/a.txt". */
export function buildSystemUri(absolutePath: string): string {
  const path = withSlashes(absolutePath);
  if (path.startsWith("//")) return `system:${path}`;
  return path.startsWith("/") ? `system://${path}` : `system:///${path}`;
}
