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
