/*
 * Decides whether a folder may become the root of a datastore. The folder is made absolute and
 * then resolved to one comparable spelling, which is held first against places that are too broad
 * and then against the roots already followed. The first finding ends the check, so "too-broad"
 * wins over "overlap", and of several overlaps the one earliest in the list is told. The verdict
 * carries the absolute path, while the resolved spelling serves for comparison alone.
 */
import { realpath } from "node:fs/promises";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { fromSystemPath } from "../../../filesystem/worker/system-path.ts";
import { UserPathValidator } from "./user-path-validator.ts";

/** A folder that a datastore follows. */
export interface ImportedRoot {
  readonly datastoreGuid: string;
  readonly datastoreName: string;
  readonly rootPath: string;
}

export interface RootConflict extends ImportedRoot {
  /** How the new folder stands to the one that is already followed. */
  readonly kind: "same" | "candidate-child" | "candidate-parent";
}

export type RootValidation =
  | { readonly verdict: "ok"; readonly path: string }
  | { readonly verdict: "too-broad"; readonly path: string; readonly message: string }
  | {
      readonly verdict: "overlap";
      readonly path: string;
      readonly message: string;
      readonly conflict: RootConflict;
    };

const TOO_BROAD = {
  "filesystem-root": "Choose a subfolder instead of the filesystem root.",
  "drive-root": "Choose a subfolder instead of a whole drive.",
  "network-share-root": "Choose a subfolder instead of a whole network share.",
  "home-directory": "Choose a subfolder instead of your whole home folder.",
  "desktop-directory": "Choose a subfolder instead of your whole Desktop.",
} as const;

/**
 * Where this holds, two spellings that differ only in case count as one folder.
 */
const IGNORES_CASE = process.platform === "win32" || process.platform === "darwin";

/** Whether a datastore may follow the folder. `ownGuid` names the datastore that is to get it, if there is one. */
export async function validateFilesystemRoot(
  folder: string,
  existingRoots: readonly ImportedRoot[],
  ownGuid?: string,
): Promise<RootValidation> {
  const path = normalizeFolder(folder);
  const candidate = await identify(path);
  const breadth = await findBreadth(path, candidate);
  if (breadth) return { verdict: "too-broad", path, message: TOO_BROAD[breadth] };

  for (const root of existingRoots) {
    const kind = compare(candidate, await identify(normalizeFolder(root.rootPath)));
    // Without `ownGuid` the right side is undefined, which no guid equals, so no root then counts
    // as the datastore's own.
    const isOwn = root.datastoreGuid.toLowerCase() === ownGuid?.toLowerCase();
    // A datastore may be given its own folder again, but not one above or below it. If its root is
    // /a/b, then /a/b passes while /a/b/c ends as "candidate-child".
    if (!kind || (kind === "same" && isOwn)) continue;
    const conflict = { ...root, kind };
    return { verdict: "overlap", path, message: describeConflict(conflict), conflict };
  }
  return { verdict: "ok", path };
}

async function findBreadth(path: string, candidate: string): Promise<keyof typeof TOO_BROAD | undefined> {
  const slashed = path.replaceAll("\\", "/");
  if (slashed === "/") return "filesystem-root";
  if (/^[a-z]:\/?$/i.test(slashed)) return "drive-root";
  // Fits //server and //server/share, with or without a slash at the end. In //server/share/docs
  // the third part remains unmatched, so that folder is not too broad.
  if (/^\/\/[^/]+(?:\/[^/]+)?\/?$/.test(slashed)) return "network-share-root";
  if (candidate === (await identify(homedir()))) return "home-directory";
  if (candidate === (await identify(join(homedir(), "Desktop")))) return "desktop-directory";
  return undefined;
}

/** The absolute path, without "~", ".." and a slash at its end. */
function normalizeFolder(folder: string): string {
  const path = folder.startsWith("system://") ? fromSystemPath(folder) : folder.trim();
  // On other systems these would be taken for names in the current folder.
  if (/^(?:[a-z]:|\\\\)/i.test(path) && process.platform !== "win32") return path;
  // "~" counts only as a whole first part: "~/Docs" leads into the home folder, "~x/Docs" stays an
  // ordinary name.
  return resolve(path.replace(/^~(?=$|[/\\])/, homedir()));
}

/** The same for all ways in which a folder can be written, links included. */
async function identify(path: string): Promise<string> {
  // A path that cannot be resolved, such as that of a missing folder, stands for itself. Unicode
  // normalization makes an accented letter equal whether it is stored as one character or two.
  const location = (await realpath(path).catch(() => path)).replaceAll("\\", "/").normalize();
  return IGNORES_CASE ? location.toLowerCase() : location;
}

function compare(candidate: string, root: string): RootConflict["kind"] | undefined {
  if (candidate === root) return "same";
  if (UserPathValidator.isPathWithinScope(candidate, root, true)) return "candidate-child";
  if (UserPathValidator.isPathWithinScope(root, candidate, true)) return "candidate-parent";
  return undefined;
}

function describeConflict({ kind, datastoreName, rootPath }: RootConflict): string {
  const name = datastoreName ? `"${datastoreName}"` : "an existing filesystem datastore";
  switch (kind) {
    case "same":
      return `This folder is already tracked by ${name}.`;
    case "candidate-child":
      return `This folder is inside ${name} (${rootPath}). Pick a non-overlapping folder.`;
    case "candidate-parent":
      return `This folder contains ${name} (${rootPath}). Pick a more specific non-overlapping folder.`;
  }
}
