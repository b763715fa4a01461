import { expect, it } from "vitest";
import { writeText } from "./document-text.ts";
import { storedRows, THOUGHTS, turn } from "./testing/stored-rows.ts";

it("writes what a reader sees: who says what, without reasoning", () => {
  const rows = storedRows([
    [0, "Bread"],
    [1, "How long?", turn("user")],
    [1, "Hm", THOUGHTS],
    [1, "Six hours.", turn("assistant")],
    [2, "Six hours.", { blockType: "paragraph", gapBefore: false }],
    [2, "- at 19 °C", { blockType: "listItem", gapBefore: true, depth: 0 }],
    [2, "- or less", { blockType: "listItem", gapBefore: false, depth: 1 }],
    [
      2,
      "Wait.\nThen bake.",
      { blockType: "blockquote", gapBefore: true, rawContent: "> Wait.\n> Then bake." },
    ],
    [2, 'More in \uE200entity\uE202["book","Bread",1]\uE201.\uE200cite\uE202turn0search1\uE201', {}],
  ]);
  expect(writeText(rows, "markdown")).toBe(
    "Bread\n\n**You:**\n\nHow long?\n\n**Assistant:**\n\nSix hours.\n\n- at 19 °C\n   - or less\n\n> Wait.\n> Then bake.\n\nMore in Bread.",
  );
  expect(writeText(rows.slice(3), "markdown")).toMatch(/^Six hours\.\n\n- at/);
  expect(writeText(rows.slice(3, 7), "text")).toBe("Six hours.\n\n- at 19 °C\n  - or less");
});
