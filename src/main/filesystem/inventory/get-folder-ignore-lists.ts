export interface FolderIgnoreLists {
  /** Skipped only where exactly this path is met. */
  readonly FOLDER_PATHS_TO_IGNORE: readonly string[];
  /** Skipped wherever they are. */
  readonly FOLDER_NAMES_TO_IGNORE: readonly string[];
}

const TOOL_FOLDERS = ["node_modules", ".git"];
const UNIX_FOLDERS = ["/bin", "/sbin", "/usr", "/etc", "/var", "/tmp", "/cores"];

/** The folders of the system and of tools, which nobody means to inventory. All in lower case. */
export function getFolderIgnoreLists(rootPath: string): FolderIgnoreLists {
  const isMac = process.platform === "darwin";
  return {
    FOLDER_PATHS_TO_IGNORE: systemFolders(rootPath).map((path) => path.toLowerCase()),
    FOLDER_NAMES_TO_IGNORE: isMac ? [...TOOL_FOLDERS, ".ds_store"] : TOOL_FOLDERS,
  };
}

function systemFolders(rootPath: string): string[] {
  switch (process.platform) {
    case "win32":
      return [`${rootPath.charAt(0)}:\\windows`, `${rootPath.charAt(0)}:\\$recycle.bin`];
    case "darwin":
      return ["/System", "/Library", ...UNIX_FOLDERS];
    case "linux":
      return UNIX_FOLDERS;
    default:
      return [];
  }
}
