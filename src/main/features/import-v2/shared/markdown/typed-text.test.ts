import { expect, it } from "vitest";
import { cutTypedText } from "./typed-text.ts";

it("cuts a text at blank lines and around its code, and leaves each line as it is", () => {
  const text = "  1) one\n  * two\n\n\n# three\n```py\nif x:\n\n  y\n```\nfour\n~~~\nfive";
  expect(cutTypedText(text)).toEqual([
    { text: "  1) one\n  * two", language: null, isApart: false },
    { text: "# three", language: null, isApart: true },
    { text: "```py\nif x:\n\n  y\n```", language: "py", isApart: false },
    { text: "four", language: null, isApart: false },
    { text: "~~~\nfive", language: "", isApart: false },
  ]);
});

it("takes the paragraphs of a long text together, cuts endless ones, and loses nothing", () => {
  const log = "12:00 INFO one\n12:01 INFO two\n\n".repeat(50_000) + "12:02 INFO three\n".repeat(50_000);
  const parts = cutTypedText(log);
  expect(parts.length).toBeLessThan(2100);
  expect(Math.max(...parts.map(({ text }) => text.length))).toBeLessThan(21_000);
  const joined = parts.map(({ text, isApart }) => (isApart ? `\n\n${text}` : `\n${text}`)).join("");
  expect(joined.trim()).toBe(log.trim());
});
