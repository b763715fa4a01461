import type { ShellTarget } from "../../../../main/services/shell/shell-target.ts";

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
}
