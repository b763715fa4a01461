/** Signals of the application's life, heard in the main part and, under the same names, by the main window. */
export const AppGlobalEvent = {
  INITIALIZE_CORE: "app-global:initialize-core",
  APP_ACTIVATED: "app-global:app-activated",
  WINDOWS_CLOSED: "app-global:windows-closed",
  CLEANUP_START: "app-global:cleanup-start",
  APP_QUITTING: "app-global:app-quitting",
  APP_QUIT: "app-global:app-quit",
} as const;

export type AppGlobalEvent = (typeof AppGlobalEvent)[keyof typeof AppGlobalEvent];
