/*
 * Builds the splash page as one string with its styles inside, so that it can be loaded from a
 * data address. The progress bar is a span in a track: it starts at a width of 0%, and a
 * transition smooths each later change. Markup and styles take the element ids from the same
 * constant as the progress script, so a renamed id stays in step everywhere.
 */
import { START_WINDOW_FONTS } from "./start-window-fonts.ts";

/** The page's element ids, which the progress script looks for. */
export const SPLASH_ELEMENTS = { bar: "progress-bar", status: "status" } as const;

/**
 * Only constants are inserted, so nothing is escaped.
 */
export function buildSplashPage(): string {
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>Kestrune</title>
<style>
${START_WINDOW_FONTS}
:root { color-scheme: dark; font-size: 14px; line-height: 1.5; }
body { margin: 0; }
main {
  display: grid; grid-template-rows: 1fr auto auto; justify-items: center; box-sizing: border-box;
  height: 100vh; padding: 0 32px 18px; overflow: hidden; border: 1px solid #2b3838; border-radius: 12px;
  color: #eceae2; background: #141c1c; user-select: none; -webkit-app-region: drag;
}
h1 { align-self: center; margin: 0; font-size: 34px; font-weight: 600; letter-spacing: 0.01em; animation: appear 0.5s 0.1s both; }
div { width: 100%; height: 3px; overflow: hidden; border-radius: 2px; background: #2b3838; }
#${SPLASH_ELEMENTS.bar} { display: block; width: 0%; height: 100%; background: #63b8af; transition: width 0.3s ease-out; }
#${SPLASH_ELEMENTS.status} { margin: 10px 0 0; font-size: 12px; color: #b4bbb6; animation: appear 0.5s 0.4s both; }
@keyframes appear { from { opacity: 0; } }
@media (prefers-reduced-motion: reduce) { * { animation: none !important; transition: none !important; } }
</style>
<main>
<h1>Kestrune</h1>
<div><span id="${SPLASH_ELEMENTS.bar}"></span></div>
<p id="${SPLASH_ELEMENTS.status}" role="status">Starting up…</p>
</main>
</html>`;
}
