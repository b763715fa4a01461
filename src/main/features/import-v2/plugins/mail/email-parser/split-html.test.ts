/*
 * Checks where huge mails are divided and which ones stay whole.
 */
import { expect, it } from "vitest";
import { splitHtml } from "./split-html.ts";

const ROW = "<tr><td>a</td><td>b";

// A row has four tags, so the limit of 100,000 is passed at the row after the first 25,000, and
// the remaining 15,000 fit into the second part.
it("divides a huge table between its rows", () => {
  const html = `<!--<p>--><table>${ROW.repeat(40_000)}</table><p>end`;
  const parts = splitHtml(html);
  expect(parts).toHaveLength(2);
  expect(parts[1]).toMatch(/^<table><tr><td>a/);
  // The second part opens a table of its own. Without that addition, the parts must add up to the
  // input.
  expect(parts.join("").replace("b<table><tr>", "b<tr>")).toBe(html);
});

it("leaves together what can't be read in parts", () => {
  const lines = "<br>".repeat(120_000);
  for (const html of [`<pre>${lines}</pre>`, `<!--${lines}-->`, "<p>short"]) {
    expect(splitHtml(html)).toEqual([html]);
  }
});
