/*
 * Builds a complete HTML document as one string: the caller's markup goes into the body, and the
 * shared colours followed by the layout rules go into a style element. The title is escaped here,
 * but `main` is inserted as it comes, so whoever builds it must first pass foreign text through
 * `escapeHtml`.
 */
import { SMALL_WINDOW_STYLE } from "./small-window-style.ts";

/** A small page in the look of all our questions; its content is one `main`, already escaped. */
export function questionPage(title: string, main: string): string {
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>${escapeHtml(title)}</title>
<style>${STYLE}</style>
${main}
</html>`;
}

/**
 * Turns markup characters into numeric references in a single pass, so `<` becomes `&#60;` and the
 * new ampersand isn't escaped again. Both kinds of quote are covered, so the result also fits
 * inside a quoted attribute.
 */
export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}

/**
 * The shared style has to be included because it defines the variables used below. The `autofocus`
 * attribute also picks the button that gets the accent colour.
 */
const STYLE = `${SMALL_WINDOW_STYLE}
:root { font: 14px/1.5 system-ui, sans-serif; }
main { user-select: none; }
.text { display: flex; gap: 16px; padding: 24px 24px 20px; }
.text > div { min-width: 0; flex: 1; align-self: center; }
svg { flex: none; }
h1 { margin: 0; font-size: 15px; font-weight: 600; line-height: 1.4; }
p { margin: 6px 0 0; max-height: 320px; overflow-y: auto; color: var(--quiet); user-select: text; }
h1, p { white-space: pre-wrap; overflow-wrap: anywhere; }
footer {
  display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; padding: 14px 24px;
  background: var(--footer); border-top: 1px solid var(--border);
}
button {
  min-width: 84px; max-width: 100%; padding: 7px 16px; border-radius: 7px; font: inherit; font-weight: 500;
  color: inherit; background: var(--surface); border: 1px solid var(--border);
}
button:hover { background: var(--hover); }
button[autofocus] { color: var(--on-accent); background: var(--accent); border-color: var(--accent); }
button[autofocus]:hover { filter: brightness(1.1); }
input {
  box-sizing: border-box; width: 100%; margin-top: 14px; padding: 8px 10px; border-radius: 7px; font: inherit;
  color: inherit; background: var(--surface); border: 1px solid var(--border);
}
`;
