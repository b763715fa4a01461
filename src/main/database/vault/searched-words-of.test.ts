import { expect, it } from "vitest";
import { searchedWordsOf } from "./searched-words-of.ts";

it.each([
  ['{"text":"Plums"}', null, "Plums\nand pears"],
  ["<div>Pl<b>ums</b></div>", { format: "enml" }, "Plums\nand pears"],
  ["<p>Pl&#117;ms</p>", { processed_data: { datasource: "readwise-reader" } }, "Plums\nand pears"],
  ["Pl&#117;ms https://t.co/div", { processed_data: { datasource: "x-twitter" } }, "Plums\nand pears"],
  ["<text> of a program & its shell", {}, null],
  ["Plums", { processed_data: { datasource: "x-twitter" } }, null],
])("reads %s", (content, metadata, searchedText) => {
  const annotations_text = "\uFFFCPlums\uFFFCand pears";
  const words = searchedWordsOf({ content, annotations_text, metadata: JSON.stringify(metadata) });
  expect(words).toEqual({ propertyText: "", searchedText });
});
