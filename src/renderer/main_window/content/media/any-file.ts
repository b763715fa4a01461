import type { ShellTarget } from "../../../../main/services/shell/shell-target.ts";
import type { StoredFile } from "./stored-file.ts";

/** A file that the vault holds, or that an import has left where it lies. */
export interface AnyFile {
  /** What a copy of it is called. */
  readonly name: string;
  /** With its ending. */
  readonly fileName: string;
  /** What the main part opens, or shows in its folder. */
  readonly findTarget: () => Promise<ShellTarget>;
  /** Where it lies on this computer. */
  readonly findPath: () => Promise<string>;
  /** Leads to the entry that shows it, from a list of files alone. */
  readonly onShowUse?: (() => void) | undefined;
  /** Imports the records that it holds, such as those of a calendar. */
  readonly onImport?: (() => void) | undefined;
}

/** Several files with which somebody wants to do something. */
export interface ChosenFiles {
  readonly read: () => Promise<readonly AnyFile[]>;
}

/** For whoever knows already where it is. */
export const fileAt = ({ path, target }: Pick<StoredFile, "path" | "target">, name: string): AnyFile => ({
  name,
  fileName: path,
  findTarget: async () => target,
  findPath: async () => path,
});

/** For a file outside of the vault's own folders. */
export const fileOutside = (name: string, findPath: () => Promise<string>): AnyFile => ({
  name,
  fileName: name,
  findPath,
  findTarget: async () => ({ type: "physical", path: await findPath() }),
});
