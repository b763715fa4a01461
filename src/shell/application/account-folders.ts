import { execFileSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { posix, win32 } from "node:path";
import type { ShellPathName } from "../api/application.ts";

/** The folders that belong to the user's account, before the application adds its own. */
export type AccountFolder = Exclude<
  ShellPathName,
  "userData" | "sessionData" | "logs" | "crashDumps" | "exe" | "module"
>;

type Environment = Readonly<Record<string, string | undefined>>;

interface UsersFolder {
  readonly english: string;
  readonly xdg: string;
  readonly windows: string;
}

const USERS_FOLDERS = {
  desktop: { english: "Desktop", xdg: "XDG_DESKTOP_DIR", windows: "Desktop" },
  documents: { english: "Documents", xdg: "XDG_DOCUMENTS_DIR", windows: "Personal" },
  downloads: {
    english: "Downloads",
    xdg: "XDG_DOWNLOAD_DIR",
    windows: "{374DE290-123F-4565-9164-39C4925E467B}",
  },
  music: { english: "Music", xdg: "XDG_MUSIC_DIR", windows: "My Music" },
  pictures: { english: "Pictures", xdg: "XDG_PICTURES_DIR", windows: "My Pictures" },
  videos: { english: "Videos", xdg: "XDG_VIDEOS_DIR", windows: "My Video" },
} satisfies Partial<Record<AccountFolder, UsersFolder>>;

type UsersFolderName = keyof typeof USERS_FOLDERS;

export interface AccountFoldersSource {
  readonly platform: NodeJS.Platform;
  readonly environment: Environment;
  readonly home: string;
  readonly temp: string;
  /** Where the account's programs keep their settings and data. */
  readonly appData: string;
}

/** Where this account keeps its documents, downloads and settings, however the user has moved them. */
export function accountFolders(source: AccountFoldersSource): Record<AccountFolder, string> {
  const { join } = source.platform === "win32" ? win32 : posix;
  const moved = movedFolders(source);
  const usersFolder = (name: UsersFolderName) =>
    moved.get(name) ??
    join(
      source.home,
      source.platform === "darwin" && name === "videos" ? "Movies" : USERS_FOLDERS[name].english,
    );
  return {
    home: source.home,
    appData: source.appData,
    temp: source.temp,
    desktop: usersFolder("desktop"),
    documents: usersFolder("documents"),
    downloads: usersFolder("downloads"),
    music: usersFolder("music"),
    pictures: usersFolder("pictures"),
    videos: usersFolder("videos"),
  };
}

function movedFolders(source: AccountFoldersSource): Map<UsersFolderName, string> {
  if (source.platform === "darwin") return new Map();
  return source.platform === "win32" ? foldersOfRegistry(source) : foldersOfXdgFile(source);
}

function foldersOfXdgFile(source: AccountFoldersSource): Map<UsersFolderName, string> {
  const file = posix.join(source.appData, "user-dirs.dirs");
  const text = existsSync(file) ? readFileSync(file, "utf8") : "";
  const found = new Map<UsersFolderName, string>();
  for (const name of Object.keys(USERS_FOLDERS) as UsersFolderName[]) {
    const value = new RegExp(`^\\s*${USERS_FOLDERS[name].xdg}="(.*)"`, "m").exec(text)?.[1];
    const path = value?.replace(/^\$HOME(?=\/|$)/, source.home).replace(/\\(.)/g, "$1");
    if (path && posix.isAbsolute(path)) found.set(name, posix.resolve(path));
  }
  return found;
}

const REGISTRY_KEY = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders";

function foldersOfRegistry({ environment }: AccountFoldersSource): Map<UsersFolderName, string> {
  const found = new Map<UsersFolderName, string>();
  const text = queryRegistry(environment);
  for (const name of Object.keys(USERS_FOLDERS) as UsersFolderName[]) {
    const line = text
      .split(/\r?\n/)
      .find((each) => each.trim().startsWith(`${USERS_FOLDERS[name].windows}  `));
    const value = line?.split(/\s{2,}REG_(?:EXPAND_)?SZ\s{2,}/)[1];
    const path = value?.trim().replace(/%([^%]+)%/g, (whole, variable) => environment[variable] ?? whole);
    // The program writes in an old code page: a name that it garbled is no folder.
    if (path && existsSync(path)) found.set(name, path);
  }
  return found;
}

function queryRegistry(environment: Environment): string {
  const program = win32.join(environment.SystemRoot ?? "C:\\Windows", "System32\\reg.exe");
  try {
    return execFileSync(program, ["query", REGISTRY_KEY], { encoding: "utf8", windowsHide: true });
  } catch {
    // Without an answer the folders are at their usual places.
    return "";
  }
}
