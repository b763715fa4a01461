/*
 * Checks which part of a text an excerpt shows, where it is cut and what is marked in it. The
 * tests build texts whose places can be counted, pass them through `write` and look at the
 * resulting string, which shows cuts and matches together. `FILLER` keeps the searched words apart
 * and makes texts longer than the excerpt.
 */
import { expect, it } from "vitest";
import { cutExcerpt, type ExcerptSize } from "./cut-excerpt.ts";

/**
 * Matches stand in square brackets, `<` and `>` tell that text is left out before or after.
 */
const write = (text: string, terms: readonly string[], size: ExcerptSize = { length: 120, lead: 30 }) => {
  const { pieces, isCutBefore, isCutAfter } = cutExcerpt(text, terms, size);
  const shown = pieces.map((piece) => (piece.isMatch ? `[${piece.text}]` : piece.text)).join("");
  return `${isCutBefore ? "<" : ""}${shown}${isCutAfter ? ">" : ""}`;
};

const FILLER = "Nothing is told here that anybody looks for. ".repeat(20);

it("shows the rarest word, however often the others stand elsewhere", () => {
  const rows = Array.from({ length: 400 }, (_, index) => `Item ${index} | ${index * 3} euros`);
  expect(write(rows.join("\n"), ["1197", "euros"])).toContain("\nItem 399 | [1197] [euros]");
  const ferries = "The ferry leaves at noon. ".repeat(60);
  expect(write(`${ferries}We go to Hiddensee.${ferries}`, ["ferry", "Hiddensee"])).toContain("[Hiddensee]");
});

it("shows as many of the others as there is room for", () => {
  const text = `A lighthouse. ${FILLER}The lighthouse, ${"a long way ".repeat(6)}and the harbour. ${FILLER}A harbour, boats.`;
  expect(write(text, ["lighthouse", "harbour"])).toMatch(
    /^<.*The \[lighthouse\], a long.* the \[harbour\].*>$/,
  );
  // `boats` stands once and the others twice, so it decides now, and the excerpt moves to the end
  // of the text.
  expect(write(text, ["lighthouse", "harbour", "boats"])).toMatch(/\[harbour\], \[boats\]\.$/);
});

it("keeps the rarest word in sight where a row shows less", () => {
  const text = `${FILLER}The ferry leaves at noon, ${"and then ".repeat(6)}we see Hiddensee and a ferry. ${FILLER}ferry`;
  // From the first ferry to the end of Hiddensee it is 92 characters, more than the 50 in sight.
  // So the excerpt has to take the ferry behind Hiddensee instead.
  const size = { length: 160, lead: 30, inSight: 50 };
  const shown = write(text, ["ferry", "Hiddensee"], size);
  expect(shown.slice(0, 50)).toContain("[Hiddensee]");
  expect(shown).toContain("a [ferry]. Nothing");
});

it("never cuts off what was found", () => {
  const phrase = "between the old lighthouse and the new harbour";
  const text = `${FILLER}It lies ${phrase}. ${FILLER}`;
  expect(write(text, [phrase], { length: 8, lead: 2 })).toBe(`<[${phrase}]>`);
  // From ferry to inn it is 117 of 120 characters, which leaves room for hardly anything around
  // them.
  const apart = `${FILLER}ferry ${"x".repeat(107)} inn ${FILLER}`;
  expect(write(apart, ["ferry", "inn"])).toMatch(/^<\[ferry\] x+ \[inn\]>$/);
});

it("shows all of a word that begins where little more of the row is in sight", () => {
  // The word ends at 88, beyond the 80 in sight, so the front is cut although all 189 characters
  // would fit into the length of 240.
  const text = `${"x ".repeat(39)}lighthouse ${"y ".repeat(50)}`;
  expect(write(text, ["lighthouse"], { length: 240, lead: 48, inSight: 80 })).toMatch(/^<(x ){0,24}\[lighth/);
});

it("cuts texts without blanks, but no character", () => {
  expect(write(`${"文".repeat(500)}港口边${"字".repeat(500)}`, ["港口边"])).toMatch(
    /^<文{30}\[港口边\]字+>$/,
  );
  for (const character of ["🌊", "👩‍👩‍👦", "x\u0302"]) {
    const text = `${character.repeat(100)}pier${character.repeat(100)}`;
    // The characters take two or eight places, so these leads put the cut both between and inside
    // them. Half a character would remain after `replaceAll`.
    for (const lead of [30, 31, 32, 33]) {
      const [before, after] = write(text, ["pier"], { length: 80, lead }).slice(1, -1).split("[pier]");
      for (const shown of [before, after]) expect(shown?.replaceAll(character, "")).toBe("");
    }
  }
});

it("tells of crossed-out words where they begin or end outside", () => {
  const clause = `~~${FILLER}The tenant may keep elephants. ${FILLER.trim()}~~`;
  const text = `The ~~old~~new contract. ${clause} The rent is 850 euros. ${FILLER}`;
  // Both ends lie within the crossed-out clause, so both signs are added by the excerpt. Below,
  // only the end that lies inside gets one.
  expect(write(text, ["elephants"])).toMatch(/^<~~\S.* \[elephants\]\. .*\S~~>$/);
  expect(write(text, ["rent"])).toMatch(/^<~~.*for\.~~ The \[rent\] is 850 euros\. .*[^~]>$/);
  expect(write(text, ["contract"])).toMatch(/^The ~~old~~new \[contract\]\. ~~.*\S~~>$/);
});

it.each([
  ["The rent is ~~900~~850 euros", "900850", "The rent is ~~[900~~850] euros"],
  [
    "Now € 12^99, see [your ticket](https://example.org/a) now",
    "1299",
    "Now € [12^99], see [your ticket](https://example.org/a) now",
  ],
  [
    "See [your ticket](https://example.org/a) now",
    "ticket now",
    "See [your [ticket](https://example.org/a) now]",
  ],
  ["The **rent** is **fair**", "rent is fair", "The **[rent** is **fair]**"],
  ["Our long\u2011term\r\n plan", "long-term plan", "Our [long\u2011term\r\n plan]"],
  ["Das Bundes\u00adverfassungs\u00adgericht", "verfassung", "Das Bundes\u00ad[verfassung]s\u00adgericht"],
  ["500[^1] euros, or 500 euros", "500 euros", "500[^1] euros, or [500 euros]"],
])("finds in %j what was found without its signs", (text, term, shown) => {
  // Each text is shorter than the default length of 120, so nothing is cut. In the last row the
  // plain find wins, and the one with a footnote in it stays unmarked.
  expect(write(text, [term])).toBe(shown);
});
