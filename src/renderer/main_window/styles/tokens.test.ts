/*
 * Checks that text colours stand out enough from the surfaces they are used on, in both themes.
 * The stylesheet is read as plain text and cut in two at the dark theme's selector; each half
 * yields a map of tokens, from which the contrast of every listed pair is worked out.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";

/** Where people read, and in which colours. */
const TEXTS_ON = {
  "surface-0": ["text-primary", "text-secondary", "text-tertiary", "text-link", "error-foreground"],
  "surface-1": ["text-primary", "text-secondary", "text-tertiary", "text-link", "error-foreground"],
  "surface-2": ["text-primary", "text-secondary", "text-tertiary", "text-link"],
  "theme-sidebar-bg": ["text-primary", "text-secondary", "text-tertiary"],
  "sidebar-accent": ["text-primary", "text-secondary", "text-tertiary", "theme-sidebar-text-active"],
  "accent-primary": ["text-inverse"],
  highlight: ["text-primary"],
  success: ["success-foreground"],
  warning: ["warning-foreground"],
};
/**
 * The least ratio of contrast that WCAG asks for text of normal size at level AA.
 */
const READABLE = 4.5;

/**
 * What precedes the selector counts as light, what follows as dark. The selector must appear once
 * and in exactly this spelling for the halves to be right.
 */
const [light = "", dark = ""] = readFileSync(join(import.meta.dirname, "tokens.css"), "utf8").split(
  '[data-kb-theme="dark"]',
);

it.each([
  ["light", light],
  ["dark", dark],
])("text can be read on every surface of the %s theme", (_theme, css) => {
  // Only colours written with six digits are found. A listed token in another notation, or one the
  // dark half doesn't set again, is missing from the map, and the lookup then throws instead of
  // passing unnoticed.
  const tokens = new Map([...css.matchAll(/--([\w-]+): #(\w{6});/g)].map(([, name, hex]) => [name, hex]));
  const contrast = (one: string, other: string) => {
    // Sorted by luminance, so it doesn't matter which of the two is the text. White and black give
    // 1.05 / 0.05, which is 21, the highest ratio there is.
    const [darker, brighter] = [one, other].map((name) => luminance(tokens.get(name)!)).sort((a, b) => a - b);
    return (brighter! + 0.05) / (darker! + 0.05);
  };
  // Gathers every pair that falls short, so a failing run names them all and not just the first.
  const faint = Object.entries(TEXTS_ON).flatMap(([surface, texts]) =>
    texts.filter((text) => contrast(text, surface) < READABLE).map((text) => `${text} on ${surface}`),
  );
  expect(faint).toEqual([]);
});

/** As the guidelines for accessible web content define it. */
function luminance(hex: string): number {
  // Cuts the colour into red, green and blue: "ff8000" gives 255, 128 and 0, each then scaled to
  // between 0 and 1 and made linear.
  const [red, green, blue] = [0, 2, 4].map((at) => {
    const share = Number.parseInt(hex.slice(at, at + 2), 16) / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!;
}
