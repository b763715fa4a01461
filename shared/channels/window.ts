/** What a window asks the window manager. */
export const WindowIpcChannel = {
  GET_MAIN_WINDOW_STATE: "window:get-main-window-state",
  GET_ALL_WINDOWS: "window:get-all-windows",
} as const;

/** Told to the main window by the event manager, each on the channel of its own name. */
export const WindowEventType = {
  WINDOW_CREATED: "window:window-created",
  DEEP_LINK_RECEIVED: "window:deep-link-received",
} as const;

/** Sent one-way by any window; every progress dialog that is open listens. */
export const ProgressDialogChannel = {
  /** A `ProgressUpdate`; the dialog's own page hears it under the same name. */
  UPDATE_PROGRESS: "UPDATE_PROGRESS",
  CANCEL_PROGRESS: "CANCEL_PROGRESS",
  COMPLETE_PROGRESS: "COMPLETE_PROGRESS",
} as const;

export interface ProgressUpdate {
  /** From 0 to 100. */
  readonly progress?: number;
  /** An empty one keeps the line that is there. */
  readonly status?: string;
}
