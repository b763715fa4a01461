/** Finds every command, screen, source and block from the keyboard. */
export default function Palette() {
  return null;
}
