const FOCUS_RETURNS_MS = 20;

/** For what a command opens: a menu and the palette give the focus back just after, and only then can a dialog keep it. */
export function onceFocusReturned(open: () => void): void {
  setTimeout(open, FOCUS_RETURNS_MS);
}
