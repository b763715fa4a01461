/*
 * Checks which part of a found text takeExcerpt shows, for messages, note properties, tables and
 * texts with long links. The places come from findMatchedPlaces with the same block and terms, so
 * both are tested together.
 */
import { expect, it } from "vitest";
import { findMatchedPlaces } from "./find-matched-places.ts";
import { takeExcerpt } from "./take-excerpt.ts";

const message = {
  content: "Bring a towel. The dentist moved behind the station.",
  property_text: "Ann\n447700900110",
  metadata: JSON.stringify({ entity: { properties: { sender_name: "Ann", sender: "447700900110" } } }),
};

// In the first case "ann" stands only in a property, but "dentist" in the content is enough to
// leave properties out. In the second, the sender's number isn't shown, as it doesn't hold the
// word.
it.each([
  ["the text where that holds a word", ["ann", "dentist"], message.content, 0],
  ["the text’s beginning with the property that matched", ["ann"], `${message.content}\nsender_name: Ann`, 1],
])("takes %s", (_, terms, snippet, snippetColumn) => {
  const places = findMatchedPlaces(message, terms);
  expect(takeExcerpt(message, places, terms)).toMatchObject({ snippet, snippetColumn });
});

it("shows the properties of a note as the note does", () => {
  const parsed = { tags: ["paint", "done"], created: "2025-10-09" };
  const properties = {
    content: "---\ntags: [paint, done]\ncreated: 2025-10-09\n---",
    property_text: "",
    metadata: JSON.stringify({ blockType: "frontmatter", parsed }),
  };
  // The date doesn't hold "paint", so its line is missing from the snippet.
  const places = findMatchedPlaces(properties, ["paint"]);
  expect(takeExcerpt(properties, places, ["paint"]).snippet).toBe("tags: paint, done");
});

it("shows the row of a long table in which the words stand", () => {
  const rows = Array.from({ length: 400 }, (_, index) => `Item ${index}\t${index * 3} euros`);
  const metadata = JSON.stringify({ processed_data: { blockType: "table" } });
  const table = { content: rows.join("\n"), property_text: "", metadata };
  // Every row has "euros", but only the last has 1197, which is 399 * 3.
  const terms = ["1197", "euros"];
  const { snippet } = takeExcerpt(table, findMatchedPlaces(table, terms), terms);
  expect(snippet).toMatch(/\nItem 399 \| 1197 euros$/);
});

it("has room for words rather than for the long addresses among them", () => {
  // Two links of 426 letters exceed the 512 that 64 words allow. Once shortened, the whole text
  // fits without an ellipsis at either end.
  const link = `https://click.example.org/${"x".repeat(400)}`;
  const newsletter = { ...message, content: `Tulips ${link} and roses ${link} for your garden` };
  const { snippet } = takeExcerpt(newsletter, findMatchedPlaces(newsletter, ["garden"]), ["garden"]);
  const site = "https://click.example.org/…";
  expect(snippet).toBe(`Tulips ${site} and roses ${site} for your garden`);
});
