import type { ShellWindow } from "./window.ts";

export interface FileFilter {
  readonly name: string;
  /** Without the dot; "*" takes every file. */
  readonly extensions: readonly string[];
}

export interface OpenDialogOptions {
  readonly title?: string;
  readonly defaultPath?: string;
  readonly buttonLabel?: string;
  readonly message?: string;
  readonly filters?: readonly FileFilter[];
  readonly properties?: readonly (
    | "openFile"
    | "openDirectory"
    | "multiSelections"
    | "showHiddenFiles"
    | "treatPackageAsDirectory"
    | "createDirectory"
  )[];
}

export interface SaveDialogOptions {
  readonly title?: string;
  readonly defaultPath?: string;
  readonly buttonLabel?: string;
  readonly nameFieldLabel?: string;
  readonly message?: string;
  readonly filters?: readonly FileFilter[];
  readonly properties?: readonly ("createDirectory" | "showOverwriteConfirmation")[];
}

export interface MessageBoxOptions {
  readonly type?: "none" | "info" | "error" | "question" | "warning";
  readonly title?: string;
  readonly message: string;
  readonly detail?: string;
  /** "OK" when none are given. */
  readonly buttons?: readonly string[];
  readonly defaultId?: number;
  readonly cancelId?: number;
  readonly noLink?: boolean;
}

/** Usable before any window exists; the event loop keeps running. */
export interface ShellDialogs {
  open(options: OpenDialogOptions): Promise<{ canceled: boolean; filePaths: string[] }>;
  save(options: SaveDialogOptions): Promise<{ canceled: boolean; filePath?: string }>;
  /**
   * The index of the pressed button. Enter gives `defaultId`; dismissal gives `cancelId`, else the "Cancel"
   * button, else −1.
   */
  messageBox(options: MessageBoxOptions, parent?: ShellWindow): Promise<number>;
}
