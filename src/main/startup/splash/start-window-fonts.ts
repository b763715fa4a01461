/** The main window's type faces, for the small windows that come before it. */
export const START_WINDOW_FONTS = `:root { font-family: "Inter", ui-sans-serif, system-ui, "Segoe UI", "Noto Sans", sans-serif; }`;
