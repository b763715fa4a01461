/** What may be imported of the folder in which Windows keeps settings and passwords, with our agents' own files. */
const IMPORTABLE = [
  "Roam Research",
  "Apple Computer/MobileSync/Backup",
  "Kestrune/config/agent-workspaces",
] as const;

const WAYS_TO_IMPORTABLE = new RegExp(`AppData/Roaming(?=/(?:${IMPORTABLE.join("|")})(?:/|$))`, "gi");

/** A path with slashes, without the name of that folder if it leads to what may be imported. */
export const withoutImportableAppData = (path: string): string => path.replaceAll(WAYS_TO_IMPORTABLE, "");
