import { realpathSync } from "node:fs";
import { homedir } from "node:os";
import { win32 } from "node:path";
import { SecurityError } from "../paths/security-error.ts";

export interface BlacklistRule {
  /** As refusals name it. */
  readonly entry: string;
  /** As paths are compared with it. */
  readonly prepared: string;
}

const BLACKLISTS = {
  darwin: ["/System", "/Library/System", "/private/var/db", "/usr/bin", "/usr/sbin", "/bin", "/sbin"],
  linux: ["/etc", "/usr/bin", "/usr/sbin", "/bin", "/sbin", "/boot", "/sys", "/proc"],
  win32: ["C:\\Windows", "C:\\Program Files", "C:\\Program Files (x86)", "C:\\ProgramData"],
  common: ["/.ssh", "/.gnupg", "/AppData/Roaming", "/Library/Keychains"],
} as const;

/** Credentials lie in folders of these names in every home folder, so they are closed wherever they stand. */
const CLOSED_ANYWHERE: readonly string[] = ["/.ssh", "/.gnupg"];

let rules: readonly BlacklistRule[] | undefined;
let homeFolders: readonly string[] | undefined;

/** Keeps the operating system's own folders and the users' credentials closed to changes. Reading is free. */
export const PathBlacklist = {
  BLACKLISTS,

  /** Throws a `SecurityError` when the change would touch a closed folder. */
  validate(physicalPath: string, operation: "read" | "write" | "delete"): void {
    if (operation === "read") return;
    const refusing = spellings(physicalPath)
      .map((path) => findRefusing(path.toLowerCase(), operation))
      .find((entry) => entry !== undefined);
    if (refusing === undefined) return;
    throw new SecurityError(
      `SECURITY VIOLATION: ${operation} operation blocked on critical system path: ${refusing}`,
      physicalPath,
      operation,
    );
  },

  /** Slashes only, "." and ".." resolved, and a leading slash unless the path names a drive. */
  normalizePath(path: string): string {
    const [, drive, rest = path] = /^([a-z]:)([\\/].*)$/is.exec(path) ?? [];
    const segments: string[] = [];
    for (const segment of rest.split(/[\\/]/)) {
      if (segment === "..") segments.pop();
      else if (segment !== "" && segment !== ".") segments.push(segment);
    }
    return drive ? [drive, ...segments].join("/") : `/${segments.join("/")}`;
  },

  compilePatterns(): readonly BlacklistRule[] {
    rules ??= orderedEntries().map((entry) => ({ entry, prepared: prepare(entry) }));
    return rules;
  },
};

function orderedEntries(): string[] {
  const { common, ...ofPlatforms } = BLACKLISTS;
  const own = Object.entries(ofPlatforms).find(([platform]) => platform === process.platform)?.[1] ?? [];
  return [...new Set<string>([...own, ...common, ...Object.values(ofPlatforms).flat()])];
}

function prepare(entry: string): string {
  return entry.replace(/[\\/]+/g, "/").replace(/\/$/, "");
}

function findRefusing(path: string, operation: "write" | "delete"): string | undefined {
  const rule = PathBlacklist.compilePatterns().find(({ prepared }) => {
    const closed = prepared.toLowerCase();
    if (isAtOrBelow(path, closed)) return true;
    if (CLOSED_ANYWHERE.includes(closed) && `${path}/`.includes(`${closed}/`)) return true;
    return operation === "delete" && isAtOrBelow(closed, path);
  });
  if (rule || operation !== "delete") return rule?.entry;
  homeFolders ??= findHomeFolders();
  return homeFolders.find((home) => isAtOrBelow(PathBlacklist.normalizePath(home).toLowerCase(), path));
}

function isAtOrBelow(path: string, folder: string): boolean {
  return path === folder || path.startsWith(folder.endsWith("/") ? folder : `${folder}/`);
}

function findHomeFolders(): string[] {
  const home = homedir();
  try {
    return [home, realpathSync.native(home)];
  } catch {
    return [home];
  }
}

// "\\?\C:\", "\\.\C:\" and "\\localhost\C$\" all stand for "C:\".
const OTHER_DRIVE_NAMES = /^[\\/]{2}(?:[^\\/]+[\\/]+){1,3}?([a-z])[:$](?=[\\/]|$)/i;

/** The ways in which the system may read a path. */
function spellings(path: string): string[] {
  const withDrive = path.replace(OTHER_DRIVE_NAMES, "$1:");
  const absolute = process.platform === "win32" ? win32.resolve(withDrive) : withDrive;
  const plain = PathBlacklist.normalizePath(path);
  return /^[a-z]:(?:[\\/]|$)/i.test(absolute) ? [plain, asWindowsReads(absolute)] : [plain];
}

// Windows drops dots and blanks at the end of a name, and what follows a colon names a part of the same file.
function asWindowsReads(path: string): string {
  const [drive, ...names] = PathBlacklist.normalizePath(path).replace(/^\//, "").split("/");
  return [drive, ...names.map((name) => name.replace(/:.*$/, "").replace(/[. ]+$/, ""))].join("/");
}
