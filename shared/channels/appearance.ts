/** Sent one-way by the main window. */
export const AppearanceIpcChannel = {
  /** With the colour mode that the window shows: "light", "dark" or "system". */
  SET_NATIVE_THEME: "appearance:set-native-theme",
} as const;
