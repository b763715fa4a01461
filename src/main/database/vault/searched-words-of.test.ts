import { expect, it } from "vitest";
import { searchedWordsOf } from "./searched-words-of.ts";

const ofX = { processed_data: { datasource: "x-twitter" } };
const ofChatgpt = { processed_data: { datasource: "chatgpt" } };

it.each([
  ['{"text":"Plums"}', null, "Plums\nand pears"],
  ["<div>Pl<b>ums</b></div>", { format: "enml" }, "Plums\nand pears"],
  ["<p>Pl&#117;ms</p>", { processed_data: { datasource: "readwise-reader" } }, "Plums\nand pears"],
  ["Pl&#117;ms https://t.co/div", ofX, "Plums\nand pears"],
  ["<text> of a program & its shell", {}, null],
  ["Plums", ofX, null],
  [
    '\uE200entity\uE202["people","Marie Curie",0]\uE201 was **born** in Warsaw.\uE200cite\uE202turn0search1\uE202turn0search4\uE201',
    ofChatgpt,
    "Marie Curie was **born** in Warsaw.[2, 5]",
  ],
  ["As in 【4:0†report.pdf】 and 【13†source】", ofChatgpt, "As in [report.pdf] and [13]"],
  [
    "\uE203See \uE200url\uE202A site\uE202https://a.org\uE201\uE204 and \uE200cite\uE202turn",
    ofChatgpt,
    "See A site and ",
  ],
  [
    "---\ntags: [paint, done]\nyear: 2024\npublish: true\n---",
    { blockType: "frontmatter", parsed: { tags: ["paint", "done"], year: 2024, publish: true } },
    "paint\ndone\n2024",
  ],
])("reads %s", (content, metadata, searchedText) => {
  const annotations_text = "\uFFFCPlums\uFFFCand pears";
  const words = searchedWordsOf({ content, annotations_text, metadata: JSON.stringify(metadata) });
  expect(words).toEqual({ propertyText: "", searchedText });
});

it("finds callouts by all their titles, and an event by when it comes again and what differs on single dates", () => {
  const propertyTextOf = (metadata: object) =>
    searchedWordsOf({ content: "", annotations_text: "", metadata: JSON.stringify(metadata) }).propertyText;
  const rawContent =
    "> [!question] Can *they* be nested?\n> > [!todo]- Yes, they can\n> > > [!example] Even in layers\n> like this";
  expect(propertyTextOf({ blockType: "callout", title: "Can they be nested?", rawContent })).toBe(
    "Can they be nested?\nYes, they can\nEven in layers",
  );
  expect(
    propertyTextOf({
      entity: { type: "Event", properties: { start_datetime: "2024-01-02T18:00:00.000Z" } },
      original: {
        rrule: { FREQ: "WEEKLY", BYDAY: "TU", UNTIL: "20250301T000000Z" },
        recurrences: {
          a: { summary: "Choir with guests", location: "Townhall", description: "The boat is sold" },
          b: { summary: "Choir in spring", status: "CANCELLED" },
        },
      },
    }),
  ).toBe("Every week on Tuesday\nChoir with guests\nTownhall\nThe boat is sold");
});

it.each([
  ["Message", "metadata", "statutes.pdf"],
  ["Note", "below", ""],
  ["DocumentBlock", "content", ""],
])("finds a %s by the names of its files from “%s”: %s", (type, source, propertyText) => {
  const metadata = {
    entity: { type, properties: {} },
    component_entities: [{ entity_type: "File", source, entity_properties: { file_name: "statutes.pdf" } }],
  };
  const words = searchedWordsOf({ content: "", annotations_text: "", metadata: JSON.stringify(metadata) });
  expect(words.propertyText).toBe(propertyText);
});
