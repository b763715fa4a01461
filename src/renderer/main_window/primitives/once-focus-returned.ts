const FOCUS_RETURNS_MS = 20;

/** For what a command opens: menus, dialogs and the palette give the focus back just after, and only then is it kept. */
export function onceFocusReturned(open: () => void): void {
  setTimeout(open, FOCUS_RETURNS_MS);
}
