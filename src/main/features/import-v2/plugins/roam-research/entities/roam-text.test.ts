/*
 * Holds readRoamText and isRoamDailyNoteTitle to their results with small samples, and the former
 * also to its speed.
 */
import { expect, it } from "vitest";
import { isRoamDailyNoteTitle } from "./is-roam-daily-note-title.ts";
import { readRoamText } from "./roam-text.ts";

it("finds links, references, tags, pictures and components", () => {
  // The second "[[Page]]" must not be listed again, "#[[wide tag]]" is a tag but no page link, and
  // "#no" within an address is no tag.
  const text =
    "#[[wide tag]] [[Page]] [[Page]] ((uid)) #soon. https://a.example/#no ![](a b.png) ![x](y.png)";
  expect(readRoamText(`${text}\n{{[[TODO]]}} {{[[video]]: https://v.example}} {{pdf: f.pdf}}`)).toMatchObject(
    {
      pageLinks: ["Page", "TODO", "video"],
      blockRefs: ["uid"],
      tags: ["wide tag", "soon"],
      images: [
        { alt: "", uri: "a b.png" },
        { alt: "x", uri: "y.png" },
      ],
      components: [
        { kind: "todo", value: null },
        { kind: "video", value: "https://v.example" },
        { kind: "pdf", value: "f.pdf" },
      ],
      hasLink: true,
    },
  );
});

it("reads a long text with open signs in a time that grows with it", () => {
  // None of the signs is ever closed. A reader that searched the rest of the text anew for each of
  // them would take time that grows with the square of the length.
  const text = "![ [[ (( {{ #[[ ".repeat(100_000);
  expect(readRoamText(text)).toMatchObject({ pageLinks: [], images: [], wordCount: 500_000 });
});

it.each([
  ["January 2nd, 2021", true],
  ["2-January-2021", true],
  ["2021-01-02", true],
  ["01/02/2021", true],
  ["Jan 2nd, 2021", false],
  ["2021-1-2", false],
  ["About January 2nd, 2021", false],
])("knows the titles of daily notes: %s", (title, isDailyNote) => {
  expect(isRoamDailyNoteTitle(title)).toBe(isDailyNote);
});
