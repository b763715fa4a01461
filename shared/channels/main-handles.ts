/** What the window asks about a single file. */
export const MainHandlesIpcChannel = {
  /** Puts a picture or a text on the clipboard. */
  COPY_FILE_TO_CLIPBOARD: "main-handles:copy-file-to-clipboard",
  /** Lets the user save a copy. */
  SAVE_FILE: "main-handles:save-file",
  GET_FILE_METADATA: "main-handles:get-file-metadata",
} as const;

export const MainHandlesRendererChannel = {
  /** A `ToastUpdate`. */
  TOAST_UPDATE: "toast-update",
} as const;

/** How far the work is that a toast tells of. */
export interface ToastUpdate {
  readonly id: number | string;
  readonly type?: string;
  readonly message?: string;
  readonly showProgressBar?: boolean;
  readonly progress?: number;
}
