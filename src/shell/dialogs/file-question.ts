import type { FileFilter } from "../api/dialogs.ts";

/** What a file dialog asks, in the terms that all systems share. */
export interface FileQuestion {
  readonly kind: "file" | "folder" | "save";
  readonly title: string;
  readonly message?: string;
  readonly buttonLabel?: string;
  /** A folder, a file in one, or for saving only a name. */
  readonly defaultPath?: string;
  readonly filters: readonly FileFilter[];
  readonly allowsMany: boolean;
  readonly showsHidden: boolean;
}

/** A program that shows the system's own file dialog. It ends with 0 when something was chosen. */
export interface FileDialogProgram {
  readonly program: string;
  readonly args: readonly string[];
  readonly environment?: Readonly<Record<string, string>>;
  readonly cancelExitCode: number;
  readPaths(output: string): string[];
}
