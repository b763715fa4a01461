/*
 * Checks how the pieces from compareTexts read and that they add up to both texts. The table
 * writes them as one marked string, the two tests after it also send them through shortenParts,
 * and the last one puts both texts together again from the pieces of random pairs.
 */
import { describe, expect, it } from "vitest";
import { randomFrom, upTo } from "../../../libs/testing/random-from.ts";
import { compareTexts } from "./compare-texts.ts";
import { BRIEF, shortenParts } from "./shorten-parts.ts";

const mark = (old: string, fresh: string): string =>
  compareTexts(old, fresh)
    .map(({ kind, text }) => (kind === "same" ? text : `${kind === "old" ? "-" : "+"}[${text}]`))
    .join("");

describe("compareTexts", () => {
  // In the last row the texts share their first 4 code units, but in the old one the accent at
  // index 4 belongs to the same word. So the border moves back to 0 and the whole word is
  // replaced, not the accent alone.
  it.each([
    ["The cat sat.", "The cat sat.", "The cat sat."],
    ["The cat sat.", "The cats sat.", "The -[cat]+[cats] sat."],
    ["The old cat sat.", "The cat sat down.", "The -[old ]cat sat+[ down]."],
    ["one two three", "uno dos three", "-[one two]+[uno dos] three"],
    ["", "new", "+[new]"],
    ["我喜欢猫。", "我喜欢狗。", "我喜欢-[猫]+[狗]。"],
    ["A 👨‍👩‍👧 walks", "A 👨‍👩‍👦 walks", "A -[👨‍👩‍👧]+[👨‍👩‍👦] walks"],
    ["cafe\u0301 noir", "cafe noir", "-[cafe\u0301]+[cafe] noir"],
  ])("tells %j from %j", (old, fresh, marked) => expect(mark(old, fresh)).toBe(marked));

  it("finds two small changes far apart in a long text", () => {
    // Far more than 30,000 characters lie between the two changes, so this goes sentence by
    // sentence first and then by words within the two sentences that differ.
    const pages = upTo(20_000).map((index) => `This is sentence ${index}.`);
    const changed = pages.with(7, "This was sentence 7.").with(19_990, "This is sentence 19990!");
    const parts = shortenParts(compareTexts(pages.join(" "), changed.join(" ")), BRIEF);
    expect(parts.filter(({ kind }) => kind === "old" || kind === "new")).toEqual([
      { kind: "old", text: "is" },
      { kind: "new", text: "was" },
      { kind: "old", text: "." },
      { kind: "new", text: "!" },
    ]);
    expect(JSON.stringify(parts).length).toBeLessThan(1500);
  });

  it("tells beside a change what is crossed out, unless that is the change", () => {
    const clause = (cats: string) =>
      `${"Be quiet. ".repeat(99)}${cats} cats. ${"Be quiet. ".repeat(99).trim()}`;
    const shorten = (old: string, fresh: string) =>
      shortenParts(compareTexts(old, fresh), BRIEF)
        .map((part) => (part.kind === "gap" ? "…" : `${part.kind === "same" ? "" : part.kind}<${part.text}>`))
        .join("");
    // The real marks stand nearly a thousand characters from the change, so the excerpt has to
    // bring its own pair.
    expect(shorten(`~~${clause("Two")}~~`, `~~${clause("Three")}~~`)).toMatch(
      /^…< ?~~\w[^~]* >old<Two>new<Three>< cats\. [^~]*\S~~ ?>…$/,
    );
    expect(shorten(clause("Two"), `~~${clause("Two")}~~`)).toMatch(/^new<~~><[^~]*>…<[^~]*>new<~~>$/);
  });

  it("loses and invents nothing", () => {
    const random = randomFrom(7);
    // Fragments without a space fuse into longer words when they meet, and the owl takes two code
    // units, which a careless cut would part.
    const words = ["a", "b ", " ", "\n", "é", "漢字", "🦉", ". ", "aa"];
    const write = () =>
      upTo(random(upTo(12)))
        .map(() => random(words))
        .join("");
    for (let round = 0; round < 500; round += 1) {
      const old = write();
      const fresh = write();
      const pieces = compareTexts(old, fresh);
      const textWithout = (left: string) =>
        pieces.flatMap(({ kind, text }) => (kind === left ? [] : text)).join("");
      expect([textWithout("new"), textWithout("old")]).toEqual([old, fresh]);
    }
  });
});
